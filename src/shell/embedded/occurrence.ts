/** Something that can happen repeatedly, and whose next time can be awaited. */
export class Occurrence {
  #resolve = () => {};
  #next: Promise<void> | undefined;

  next(): Promise<void> {
    return (this.#next ??= new Promise((resolve) => (this.#resolve = resolve)));
  }

  happen(): void {
    this.#next = undefined;
    this.#resolve();
  }
}
