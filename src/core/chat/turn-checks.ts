import type { Turn } from '#core/turns';

/** Reports the start and end of turns to billing. */
export interface TurnBilling {
  /** Rejects when the account has no balance. */
  startInteraction(
    conversationId: string,
    query: string,
    turn: { interactionId: string; requestFrom: 'pelvoDevu' | 'openzarn'; traceId?: string },
  ): Promise<unknown>;
  endInteraction(
    conversationId: string,
    status: 'FINISH' | 'FAILED',
    interactionId: string,
    syncInteractionId?: string,
  ): Promise<void>;
}

/** Content moderation of a turn's question and answer. */
export interface TurnModeration {
  /** Rejects when the question is blocked. */
  checkQuery(question: {
    conversationId: string;
    /** The topic id of a cloud conversation. */
    sessionId?: string;
    mode: 'local' | 'cloud';
    query: string;
    interactionId: string;
  }): Promise<void>;
  /** The number of questions in the conversation since the start. */
  currentSeq(conversationId: string): number;
  beginRun(run: { turn: Turn; conversationId: string; sessionId?: string; mode: 'local' | 'cloud' }): void;
  observeStreamText(runId: string, text: string): void;
  isRejected(runId: string): boolean;
  /** Returns true if the terminal event may be forwarded now. Otherwise calls `release` later with the verdict. */
  gateTerminalEvent(runId: string, release: (allowForward: boolean) => void): boolean;
  endRun(runId: string): void;
}
