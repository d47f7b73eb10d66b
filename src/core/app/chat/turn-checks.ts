/** What a turn is charged for. */
export interface TurnBilling {
  /** Fails when the account has no balance. */
  startInteraction(
    conversationId: string,
    query: string,
    turn: { interactionId: string; requestFrom: 'pelvoDevu' | 'openzarn'; traceId?: string },
  ): Promise<unknown>;
  /** Ends the turn with this id, or the open one when the end names none. */
  endInteraction(conversationId: string, status: 'FINISH' | 'FAILED', interactionId?: string): Promise<void>;
}

/** What a turn may ask and answer. */
export interface TurnModeration {
  /** Fails when the question is rejected. */
  checkQuery(question: {
    conversationId: string;
    mode: 'local' | 'cloud';
    query: string;
    interactionId: string;
  }): Promise<void>;
  beginRun(run: { conversationId: string; runId: string; mode: 'local' | 'cloud' }): void;
  observeStreamText(conversationId: string, text: string): void;
  isRejected(conversationId: string): boolean;
  /** True: the end of the turn may be shown now; else `release` tells later. */
  gateTerminalEvent(conversationId: string, release: (allowForward: boolean) => void): boolean;
  endRun(conversationId: string): void;
}

export const withoutModeration: TurnModeration = {
  checkQuery: async () => {},
  beginRun: () => {},
  observeStreamText: () => {},
  isRejected: () => false,
  gateTerminalEvent: () => true,
  endRun: () => {},
};
