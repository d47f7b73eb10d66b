import type { SecretRecord } from './secret-record.ts';
import type { AuthSession } from './session.ts';

/** One of the two grants of the signed-in account: the session in use and its stored copy. */
export class SessionSide {
  readonly #record: SecretRecord<AuthSession>;
  #session: AuthSession | null = null;

  constructor(record: SecretRecord<AuthSession>) {
    this.#record = record;
  }

  get session(): AuthSession | null {
    return this.#session;
  }

  /** Takes up the stored session. Fails when the store can't tell whether there is one. */
  async load(): Promise<void> {
    this.#session = (await this.#record.read()) ?? null;
  }

  hold(session: AuthSession | null): void {
    this.#session = session;
  }

  /** Stores the session in use. */
  async save(): Promise<void> {
    if (this.#session) await this.#record.write(this.#session);
  }

  async drop(): Promise<void> {
    this.#session = null;
    await this.forget();
  }

  /** Removes the stored copy alone. */
  async forget(): Promise<void> {
    await this.#record.remove();
  }
}
