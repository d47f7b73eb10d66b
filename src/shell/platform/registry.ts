/** Texts in the system's registry. Keys look like "HKCU\Software\Name". */
export interface Registry {
  /** Returns the names of a key's values. A key that is missing or can't be read has none. */
  listNames(key: string): string[];
  /** Returns undefined if there is no such text. */
  readText(key: string, name: string): string | undefined;
  writeText(key: string, name: string, text: string): void;
  /** Deletes one value, or without a name the whole key. */
  remove(key: string, name?: string): void;
}
