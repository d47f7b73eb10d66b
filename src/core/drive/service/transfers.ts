/** The running transfers of one direction. One can be cancelled from its start, even while it waits for a token. */
export class Transfers {
  readonly #running = new Map<string, AbortController>();
  readonly #ended: AbortSignal | undefined;

  /** `ended` cancels all transfers. */
  constructor(ended?: AbortSignal) {
    this.#ended = ended;
  }

  async run<T>(transferId: string | undefined, transfer: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const controller = new AbortController();
    const id = transferId?.trim() ?? '';
    if (id) this.#running.set(id, controller);
    try {
      return await transfer(this.#ended ? AbortSignal.any([controller.signal, this.#ended]) : controller.signal);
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
