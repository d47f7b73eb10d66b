/** Storage that survives restarts. It may be full or corrupt, which must not fail any action. */
export type PageStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

export function readStored(storage: PageStorage, key: string): unknown {
  try {
    return JSON.parse(storage.getItem(key) ?? 'null');
  } catch {
    return undefined;
  }
}

export function writeStored(storage: PageStorage, key: string, value: unknown): void {
  try {
    storage.setItem(key, JSON.stringify(value));
  } catch {
    // The value then lasts only until the window closes.
  }
}
