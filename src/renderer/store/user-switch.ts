import { CurrentUser } from './current-user.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

const LAST_UID_KEY = 'zarn.last-uid';
/** Lists every storage key ever registered, so that a switch also covers stores that are not loaded in this window. */
const USER_KEYS_KEY = 'zarn.user-keys';
/** Set while the core deletes a user's data. It is stored because the window may close before that has ended. */
const DELETION_KEY = 'zarn.deletes-user';

/** What a store has to do when the signed-in user changes. */
export interface UserStore {
  /** Storage keys that hold the user's data. They are swapped on a user switch and removed when the data is deleted. */
  storageKeys?: readonly string[];
  /** Drops the previous user's state. */
  reset?(): void;
  /** Loads the user's state after sign-in, or on registration if a user is already signed in. Must not reject. */
  init?(): void | Promise<void>;
}

export class UserSwitch {
  readonly user = new CurrentUser();
  readonly #storage: PageStorage;
  readonly #stores: UserStore[] = [];

  constructor(storage: PageStorage) {
    this.#storage = storage;
  }

  /** The user who signed in last. */
  get lastUid(): unknown {
    return readStored(this.#storage, LAST_UID_KEY);
  }

  register(store: UserStore): void {
    this.#stores.push(store);
    if (store.storageKeys) writeStored(this.#storage, USER_KEYS_KEY, this.#userKeys());
    if (this.user.isSignedIn) void store.init?.();
  }

  /** Pass undefined for a sign-out. */
  async switchTo(uid: string | undefined): Promise<void> {
    if (uid) {
      // If the core was killed before it began the sign-out, the user is still signed in and keeps their data.
      this.#storage.removeItem(DELETION_KEY);
      this.reconcileUserLocalState(uid);
    }
    this.reset();
    if (uid) return this.init();
    if (readStored(this.#storage, DELETION_KEY)) this.#clearUserLocalState();
  }

  /** Call it before a sign-out. Only that removes the user's stored data, because the core may refuse it. */
  expectDeletion(isExpected: boolean): void {
    writeStored(this.#storage, DELETION_KEY, isExpected);
  }

  reset(): void {
    this.user.leave();
    for (const store of this.#stores) store.reset?.();
  }

  async init(): Promise<void> {
    this.user.enter();
    await Promise.all(this.#stores.map((store) => store.init?.()));
  }

  /**
   * Swaps in the stored data of `uid` and returns whether the user changed. The previous user's data is set aside
   * rather than deleted, because without it their tasks would run in the wrong folders when they return.
   */
  reconcileUserLocalState(uid: string): boolean {
    const user = uid.trim();
    const last = readStored(this.#storage, LAST_UID_KEY);
    if (!user || last === user) return false;
    for (const key of this.#userKeys()) {
      this.#move(key, `${key}@${last}`);
      this.#move(`${key}@${user}`, key);
    }
    writeStored(this.#storage, LAST_UID_KEY, user);
    return true;
  }

  /** Removes the stored data of the user who signed in last. */
  #clearUserLocalState(): void {
    for (const key of [...this.#userKeys(), DELETION_KEY]) this.#storage.removeItem(key);
  }

  #userKeys(): string[] {
    const stored = readStored(this.#storage, USER_KEYS_KEY);
    const recorded: string[] = Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [];
    return [...new Set([...recorded, ...this.#stores.flatMap((store) => store.storageKeys ?? [])])];
  }

  #move(from: string, to: string): void {
    const text = this.#storage.getItem(from);
    if (text === null) return;
    this.#storage.removeItem(from);
    this.#storage.setItem(to, text);
  }
}
