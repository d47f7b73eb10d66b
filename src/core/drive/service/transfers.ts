/** The running transfers of one direction. One can be cancelled from its start, even while it waits for a token. */
export class Transfers {
  readonly #running = new Map<string, AbortController>();
  readonly #ended: AbortSignal | undefined;

  /** `ended` cancels all transfers. */
  constructor(ended?: AbortSignal) {
    this.#ended = ended;
  }

  /** `signal` cancels only this transfer. */
  async run<T>(
    transferId: string | undefined,
    transfer: (signal: AbortSignal) => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    const controller = new AbortController();
    const id = transferId?.trim() ?? '';
    if (id) this.#running.set(id, controller);
    try {
      const signals = [controller.signal, this.#ended, signal].filter((each) => each !== undefined);
      return await transfer(AbortSignal.any(signals));
    } finally {
      if (this.#running.get(id) === controller) this.#running.delete(id);
    }
  }

  cancel(transferId: string): boolean {
    const controller = this.#running.get(transferId.trim());
    controller?.abort();
    return controller !== undefined;
  }
}
