/** What the page keeps over restarts. It may be full or unreadable, and no action fails for that. */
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
    // It then holds for as long as the window lives.
  }
}
