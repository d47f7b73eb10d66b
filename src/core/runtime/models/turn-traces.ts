/** Tracks the billing trace id for the model calls of each running turn. */
export class TurnTraces {
  /** Ordered by start time, most recent last. */
  readonly #traces = new Map<string, string>();

  set(conversationId: string, traceId: string): void {
    this.#traces.delete(conversationId);
    this.#traces.set(conversationId, traceId);
  }

  /** Given a `traceId`, a turn that ends late doesn't clear the trace of the next turn. */
  clear(conversationId: string, traceId = this.#traces.get(conversationId)): void {
    if (this.#traces.get(conversationId) === traceId) this.#traces.delete(conversationId);
  }

  /** Falls back to the most recently started turn if the conversation is unknown. */
  find(conversationId?: string): string | undefined {
    return this.#traces.get(conversationId ?? '') ?? [...this.#traces.values()].at(-1);
  }
}
