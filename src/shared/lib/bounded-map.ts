/** A map that drops its oldest entry once it is full. Setting a key makes it the newest. */
export class BoundedMap<V> extends Map<string, V> {
  readonly #limit: number;

  constructor(limit = 256) {
    super();
    this.#limit = limit;
  }

  override set(key: string, value: V): this {
    this.delete(key);
    super.set(key, value);
    if (this.size > this.#limit) this.delete(this.keys().next().value!);
    return this;
  }
}
