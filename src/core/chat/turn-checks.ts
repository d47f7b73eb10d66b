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

/** A turn as its events name it. */
export interface TurnRef {
  conversationId: string;
  runId?: string;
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
  /** Names the turn for other devices. */
  attachRunSyncId(turn: TurnRef, syncInteractionId: string): void;
  observeStreamText(turn: TurnRef, text: string): void;
  isRejected(turn: TurnRef): boolean;
  /** True: the end of the turn may be shown now; else `release` tells later. */
  gateTerminalEvent(turn: TurnRef, release: (allowForward: boolean) => void): boolean;
  endRun(turn: TurnRef): void;
}
