import type { ReferenceItem } from '#shared/chat/chat';
import type { Fields } from '#shared/lib/fields';
import type { ReportAskUserAnswer } from '../topics/types.ts';

export interface ReportQueryAttachment {
  fileId: string;
  fileName: string;
  fileUrl: string;
  /** An extension without the dot. */
  fileType: string;
}

export type ReportReference = ReferenceItem;

/** Names a turn of this computer. */
export interface ReportedTurn {
  conversationId: string;
  runId: string;
}

export interface ReportTurnInput extends ReportedTurn {
  query: string;
  title?: string;
  sandboxType: 'local' | 'cloud';
  type?: 'scheduled';
  workspace?: string;
  workspaceName?: string;
  /** The topic to report under, if it is not the one derived from the conversation id. */
  reportConvId?: string;
  syncInteractionId?: string;
  /** Defaults to now. */
  localCreatedAt?: number;
  attachments?: Partial<ReportQueryAttachment>[];
}

export interface ReportArtifactInput {
  kind: 'image' | 'file';
  name: string;
  url: string;
  /** An artifact replaces the one with the same id. */
  taskId?: string;
  fileType?: string;
  fileSize?: number;
}

export interface ReportFinalTurnInput extends ReportTurnInput {
  ok: boolean;
  /** The user has stopped the turn. */
  aborted?: boolean;
  text?: string;
  thinking?: string;
  references?: ReportReference[];
  artifacts?: ReportArtifactInput[];
}

export interface ReportStreamInput extends ReportedTurn {
  text: string;
  /** The text is the whole text so far. Otherwise it is appended. */
  replace: boolean;
}

export interface ReportAskUserQuestion {
  question_id: string;
  header?: string;
  question: string;
  multi_select: boolean;
  options: { label: string; description?: string; recommended?: true }[];
  tool?: { tool_name: string; tool_args?: Fields };
  text_input?: { enabled: boolean; placeholder?: string; required?: boolean };
}

export interface AskUserCardInput {
  interruptId: string;
  source: string;
  questions: ReportAskUserQuestion[];
  askUserId?: string;
  /** In seconds since the epoch. */
  expiresAt?: number;
}

export interface AskUserResponseInput {
  interruptId: string;
  userCancel: boolean;
  answers: ReportAskUserAnswer[];
  askUserId?: string;
}

type OfTurn<T> = T & ReportedTurn;

/** Brings both sides up to date after an outage. */
export interface ReportCatchUp {
  /** Reports the turns that ended during the outage. Call it when the connection is back. */
  reportMissedEnds(): void;
  /** Returns the running turns with an open card, which may have been answered on another device. */
  listWaitingTurns(): { convId: string; syncInteractionId: string }[];
  /** Reports a running turn as it is, because another device's answer to its card wasn't accepted. */
  reportAgain(syncInteractionId: string): void;
}

/**
 * Receives the turns that the frameworks run. Every operation returns at once and never throws. A call for a turn that
 * was never begun, or whose end has been reported, is ignored.
 */
export interface ConversationReportSink {
  /** Returns the turn's sync interaction id. */
  beginTurn(input: ReportTurnInput): string | undefined;
  onThinking(input: ReportStreamInput): void;
  onDelta(input: ReportStreamInput): void;
  onArtifact(input: OfTurn<ReportArtifactInput>): void;
  onReference(input: OfTurn<{ items: ReportReference[] }>): void;
  onAskUser(input: OfTurn<AskUserCardInput>): void;
  clearAskUser(input: OfTurn<{ interruptId: string }>): void;
  onAskUserResponse(input: OfTurn<AskUserResponseInput>): void;
  updateTitle(input: { conversationId: string; title: string }): void;
  /** Whether the title was replaced just now. The cloud repeats what is reported, so it may still name the old one. */
  isFormerTitle(conversationId: string, title: string): boolean;
  /** Its final frame waits until the turn's files are reported. */
  endTurn(input: OfTurn<{ ok: boolean; aborted?: boolean; files?: Promise<unknown> }>): void;
  /**
   * Keeps a turn that `reportFinalTurn` will report, with its outcome if it has one. If the application ends before that,
   * the next start reports it.
   */
  expectFinalTurn(input: ReportTurnInput & Partial<Pick<ReportFinalTurnInput, 'ok' | 'aborted' | 'text'>>): void;
  /** Forgets a turn that `expectFinalTurn` has kept. */
  forgetFinalTurn(turn: ReportedTurn): void;
  /** Reports a turn that has already ended, in one message. A later report of the same turn replaces the earlier one. */
  reportFinalTurn(input: ReportFinalTurnInput): void;
  /** The topics with an unfinished report, which the cloud may not list yet. */
  activeReportConvIds(): string[];
  latestInteractionId(conversationId: string): string | undefined;
  rememberLatestInteractionId(input: OfTurn<{ syncInteractionId: string }>): void;
  /** Returns the run id of one of the latest turns that ran on this computer. */
  runIdOf(conversationId: string, syncInteractionId: string): string | undefined;
}
