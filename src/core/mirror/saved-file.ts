import { formatError, type Log, readJsonFile, writeFileAtomic } from '#core/base';
import { type Fields, isFields } from '#shared/lib/fields';

/** The JSON file behind a state that is kept in memory. No operation rejects. */
export class SavedFile {
  readonly #path: string;
  readonly #log: Pick<Log, 'warn'>;
  #isWritable = true;
  #lastWrite: Promise<void> = Promise.resolve();

  constructor(path: string, log: Pick<Log, 'warn'>) {
    this.#path = path;
    this.#log = log;
  }

  /** A damaged file is set aside. One that can't be read is never overwritten. */
  async read(): Promise<Fields> {
    try {
      return (await readJsonFile(this.#path, (value) => (isFields(value) ? value : undefined))) ?? {};
    } catch (error) {
      this.#isWritable = false;
      this.#log.warn(`[mobileMirror] 读取失败，本次不再写入 ${this.#path}: ${formatError(error)}`);
      return {};
    }
  }

  write(json: string | Iterable<string>): void {
    if (!this.#isWritable) return;
    this.#lastWrite = writeFileAtomic(this.#path, json).catch((error: unknown) =>
      this.#log.warn(`[mobileMirror] 写入失败 ${this.#path}: ${formatError(error)}`),
    );
  }

  /** Waits for the last write and ignores later ones, because the user's folder may be deleted next. */
  close(): Promise<void> {
    this.#isWritable = false;
    return this.#lastWrite;
  }
}
