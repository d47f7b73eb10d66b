/** Which billing trace the model calls of each running turn carry. */
export class TurnTraces {
  /** The turn started last stands last. */
  readonly #traces = new Map<string, string>();

  set(conversationId: string, traceId: string): void {
    this.#traces.delete(conversationId);
    this.#traces.set(conversationId, traceId);
  }

  /** A turn that ends late leaves the trace of the next one alone. */
  clear(conversationId: string, traceId = this.#traces.get(conversationId)): void {
    if (this.#traces.get(conversationId) === traceId) this.#traces.delete(conversationId);
  }

  /** A call that doesn't say which conversation it belongs to counts for the turn started last. */
  find(conversationId?: string): string | undefined {
    return this.#traces.get(conversationId ?? '') ?? [...this.#traces.values()].at(-1);
  }
}
