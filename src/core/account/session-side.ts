import type { SecretRecord } from './secret-record.ts';
import type { AuthSession } from './session.ts';

/** One of the account's two grants: the in-memory session and its stored copy. */
export class SessionSide {
  readonly #record: SecretRecord<AuthSession>;
  #session: AuthSession | null = null;

  constructor(record: SecretRecord<AuthSession>) {
    this.#record = record;
  }

  get session(): AuthSession | null {
    return this.#session;
  }

  /** Throws if the store can't be read. */
  async load(): Promise<void> {
    this.#session = (await this.#record.read()) ?? null;
  }

  set(session: AuthSession | null): void {
    this.#session = session;
  }

  async save(): Promise<void> {
    if (this.#session) await this.#record.write(this.#session);
  }

  async clear(): Promise<void> {
    this.#session = null;
    await this.removeStored();
  }

  /** Removes the stored copy but keeps the in-memory session. */
  async removeStored(): Promise<void> {
    await this.#record.remove();
  }
}
