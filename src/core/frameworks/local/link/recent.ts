/** A map that forgets its oldest entry when it is full. */
export class Recent<T> extends Map<string, T> {
  readonly #limit: number;

  constructor(limit = 256) {
    super();
    this.#limit = limit;
  }

  override set(key: string, value: T): this {
    this.delete(key);
    super.set(key, value);
    if (this.size > this.#limit) this.delete(this.keys().next().value!);
    return this;
  }
}
