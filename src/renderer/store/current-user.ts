/** Whoever is signed in. What was begun for one user must not reach the next. */
export class CurrentUser {
  #leaving = new AbortController();

  /** Aborted when the user leaves. */
  get signal(): AbortSignal {
    return this.#leaving.signal;
  }

  leave(): void {
    this.#leaving.abort();
    this.#leaving = new AbortController();
  }

  /** A value that every user gets anew. */
  own<T>(create: () => T): () => T {
    let held: { owner: AbortSignal; value: T } | undefined;
    return () => {
      if (held?.owner !== this.signal) held = { owner: this.signal, value: create() };
      return held.value;
    };
  }
}
