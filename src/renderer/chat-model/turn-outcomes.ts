import type { TerminalRunStatus } from './run.ts';

/** Key of the page storage; belongs to the signed-in user. */
export const SESSION_RUN_OUTCOME_KEY = 'zarn.turn-outcomes';

/** What stays of a turn for which the agent stores no answer. */
export interface ChatRunOutcome {
  conversationId: string;
  userMessageId: string;
  userCreatedAt: number;
  userText: string;
  status: TerminalRunStatus;
  startedAt: number;
  endedAt: number;
  error?: string;
  /** The turn completed without any answer. */
  noResponse?: true;
  riskRejected?: true;
}

export interface OutcomeTurn {
  userId?: string;
  userCreatedAt?: number;
  userText: string;
  hasResponse: boolean;
}

export type OutcomeStorage = Pick<Storage, 'getItem' | 'setItem'>;

export interface TurnOutcomeLedger {
  recordTurnRunOutcome(outcome: ChatRunOutcome): void;
  clearTurnRunOutcome(outcome: Pick<ChatRunOutcome, 'conversationId' | 'userMessageId' | 'userText' | 'startedAt'>): void;
  /** The same array as long as nothing changed. */
  readConversationRunOutcomes(conversationId: string): readonly ChatRunOutcome[];
  clearConversationRunOutcomes(conversationId: string): void;
}

export declare function createTurnOutcomeLedger(storage: OutcomeStorage): TurnOutcomeLedger;
/** For each turn its row or nothing. */
export declare function assignTurnRunOutcomes(
  rows: readonly ChatRunOutcome[],
  turns: readonly OutcomeTurn[],
): (ChatRunOutcome | undefined)[];
