/** Tracks the signed-in user, so that work started for one user cannot affect the next. */
export class CurrentUser {
  #controller = new AbortController();
  #isSignedIn = false;

  /** False until the window has learned from the core who its user is. */
  get isSignedIn(): boolean {
    return this.#isSignedIn;
  }

  /** Aborted on sign-out or user switch. */
  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  enter(): void {
    this.#isSignedIn = true;
  }

  leave(): void {
    this.#isSignedIn = false;
    this.#controller.abort();
    this.#controller = new AbortController();
  }

  /** Returns a getter for a value that is created lazily, once per user. */
  own<T>(create: () => T): () => T {
    let held: { owner: AbortSignal; value: T } | undefined;
    return () => {
      if (held?.owner !== this.signal) held = { owner: this.signal, value: create() };
      return held.value;
    };
  }
}
