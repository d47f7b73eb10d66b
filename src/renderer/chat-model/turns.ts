import type { ChatMessage } from '#shared/chat';
import type { ChatRun, ChatRunTool, RunStatus } from './run.ts';
import type { ChatRunOutcome } from './turn-outcomes.ts';

export interface ChatTurn {
  id: string;
  /** Missing for answers that precede every question. */
  user?: ChatMessage;
  responses: ChatMessage[];
}

export interface TurnRunState {
  status: RunStatus;
  startedAt: number;
  endedAt?: number;
  error?: string;
}

export interface TurnHeadline {
  text: string;
  failed: boolean;
}

export interface TurnTraceSummary {
  count: number;
  friendly: string;
  rawDetails: string;
  riskRejected?: true;
}

/** Turns that did not change since `previous` keep their identity, so that their rows are not drawn again. */
export declare function groupConversationTurns(
  messages: readonly ChatMessage[],
  previous?: readonly ChatTurn[],
): ChatTurn[];
export declare function findTurnByMessageId(
  turns: readonly ChatTurn[],
  messageId: string | undefined,
): ChatTurn | undefined;
export declare function hasCommittedFinalReply(turn: ChatTurn, run: ChatRun): boolean;
/** Only the last turn can show the live run. */
export declare function liveRunForTurn(
  turn: ChatTurn,
  run: ChatRun | undefined,
  isLastTurn: boolean,
): ChatRun | undefined;
/** `rows` are what the ledger holds for the conversation. */
export declare function assignPersistedTurnRuns(
  rows: readonly ChatRunOutcome[],
  turns: readonly ChatTurn[],
): (ChatRunOutcome | undefined)[];
export declare function resolveTurnRun(
  turn: ChatTurn,
  liveRun: ChatRun | undefined,
  persisted: ChatRunOutcome | undefined,
): TurnRunState | undefined;
export declare function turnRunHeadline(
  run: ChatRun | undefined,
  tools: readonly ChatRunTool[],
  turn: ChatTurn,
  persisted?: ChatRunOutcome,
  now?: number,
  statusText?: string,
): TurnHeadline;
export declare function aggregateTurnWarnings(turn: ChatTurn): TurnTraceSummary | undefined;
export declare function aggregateTurnErrorTrace(turn: ChatTurn): TurnTraceSummary | undefined;
export declare function turnAnswer(turn: ChatTurn): string;
export declare function formatMessageStamp(time: number, now?: number): string;
export declare function formatTurnDuration(milliseconds: number): string;
