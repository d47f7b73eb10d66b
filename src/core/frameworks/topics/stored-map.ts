import { type Log, formatError, readJsonFile, writeFileAtomic } from '#core/base';
import { type Fields, isFields } from '#shared/lib/fields';

/** A small map that is held in memory and saved to a JSON file soon after each change. */
export class StoredMap<T> {
  readonly #file: string;
  readonly #log: Pick<Log, 'warn'>;
  readonly #entries = new Map<string, T>();
  #isWritable = false;
  #isSaveWaiting = false;
  #saved = Promise.resolve();

  constructor(file: string, log: Pick<Log, 'warn'>) {
    this.#file = file;
    this.#log = log;
  }

  /** Never rejects. A file that can't be read is not overwritten later. */
  async load(parse: (fields: Fields) => T): Promise<void> {
    try {
      const stored = await readJsonFile(this.#file, (value) => (isFields(value) ? value : undefined));
      for (const [key, value] of Object.entries(stored ?? {}))
        if (isFields(value)) this.#entries.set(key, parse(value));
      this.#isWritable = true;
    } catch (error) {
      this.#log.warn(`话题记录读取失败: ${formatError(error)}`);
    }
  }

  get(key: string): T | undefined {
    return this.#entries.get(key);
  }

  entries(): [string, T][] {
    return [...this.#entries];
  }

  set(key: string, value: T): void {
    this.#entries.set(key, value);
    this.#save();
  }

  delete(key: string): void {
    if (this.#entries.delete(key)) this.#save();
  }

  /** Resolves once the pending saves have ended. Later changes are not saved. */
  close(): Promise<void> {
    this.#isWritable = false;
    return this.#saved;
  }

  #save(): void {
    if (!this.#isWritable || this.#isSaveWaiting) return;
    this.#isSaveWaiting = true;
    // Each save writes the whole file, so the changes that come during one share the next.
    this.#saved = this.#saved
      .then(() => {
        this.#isSaveWaiting = false;
        return writeFileAtomic(this.#file, JSON.stringify(Object.fromEntries(this.#entries)));
      })
      .catch((error: unknown) => this.#log.warn(`话题记录保存失败: ${formatError(error)}`));
  }
}
