/** Tells when this computer has the changes that other devices made while it was offline. */
export class CatchUp {
  /** Undefined while there is no connection. */
  #reading: Promise<unknown> | undefined;
  #isDone = false;
  readonly #waiting: (() => void)[] = [];

  /** The steps must not reject. */
  begin(steps: Promise<void>[]): void {
    const reading = Promise.all(steps);
    this.#reading = reading;
    void reading.then(() => {
      // The connection was lost meanwhile, so there is more to read.
      if (this.#reading !== reading) return;
      this.#isDone = true;
      for (const resolve of this.#waiting.splice(0)) resolve();
    });
  }

  interrupt(): void {
    this.#reading = undefined;
    this.#isDone = false;
  }

  async whenDone(): Promise<void> {
    if (!this.#isDone) await new Promise<void>((resolve) => this.#waiting.push(resolve));
  }
}
