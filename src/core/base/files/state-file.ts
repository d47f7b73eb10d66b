import { SerialQueue } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import type { Log } from '../log/logger.ts';
import { formatError } from '../log/masks.ts';
import { type FileContent, setAside, writeFileAtomic } from './atomic-file.ts';
import { readJsonFile } from './json-file.ts';

const RETRY_MS = 5_000;

export interface StateFormat<T> {
  /** Returns the state for a missing or damaged file. */
  initial(): T;
  /** Returns undefined for content that isn't valid. Such a file is set aside. */
  parse(json: unknown): T | undefined;
  /** Defaults to indented JSON. Return a large state in pieces, so that writing it doesn't block the event loop. */
  serialize?(state: T): FileContent;
}

export interface StateFileOptions {
  log?: Pick<Log, 'warn'>;
  /** What the log says before the error if the file can't be read or a note can't be written. */
  readFailure?: string;
  writeFailure?: string;
  /** Called if the file couldn't be read at first and now could. */
  onRecovered?(): void;
  retryMs?: number;
}

/** Returns the new state, or the given one if nothing changes. It may be called again with a later state. */
export type StateEdit<T> = (state: T) => T;

/**
 * A file that only this application writes. Another program may hold it for a while, such as a virus scanner or a
 * backup. What couldn't be read is never overwritten: changes are applied to the content once it can be read.
 */
export class StateFile<T> {
  readonly #path: string;
  readonly #format: StateFormat<T>;
  readonly #options: StateFileOptions;
  readonly #queue = new SerialQueue();
  #state: T;
  /** The notes that were made before the file could be read. Undefined once it has been. */
  #unread: StateEdit<T>[] | undefined = [];
  #hasFailedToRead = false;
  /** The state has notes that aren't on disk. */
  #isDirty = false;
  #isClosed = false;
  #timer: { at: number; stop(): void } | undefined;

  constructor(path: string, format: StateFormat<T>, options: StateFileOptions = {}) {
    this.#path = path;
    this.#format = format;
    this.#options = options;
    this.#state = format.initial();
  }

  /** The current state. Until the file has been read, it holds only the notes since then. */
  get state(): T {
    return this.#state;
  }

  get isRead(): boolean {
    return this.#unread === undefined;
  }

  /** Reads the file, now or as soon as that is possible. Never rejects. */
  async open(): Promise<void> {
    await this.#writeNotes();
  }

  /** Returns the current state. Rejects if the file can't be read. */
  read(): Promise<T> {
    return this.#queue.run(async () => {
      await this.#load();
      return this.#state;
    });
  }

  /**
   * For a change whose result a person waits for. Resolves with the new state once it is on disk. Rejects, and changes
   * nothing, if the file can't be read or written.
   */
  change(edit: StateEdit<T>): Promise<T> {
    return this.#queue.run(async () => {
      if (this.#isClosed) throw new Error('用户已退出，更改未保存');
      await this.#load();
      const before = this.#state;
      const after = edit(before);
      if (after === before) return before;
      await this.#write(after);
      // Notes may have been made during the write.
      this.#state = this.#state === before ? after : edit(this.#state);
      return this.#state;
    });
  }

  /** For marks and reports: applies at once, and is written in the background until that succeeds. */
  note(edit: StateEdit<T>, delayMs = 0): void {
    if (this.#isClosed) return;
    const before = this.#state;
    this.#state = edit(before);
    this.#unread?.push(edit);
    if (this.#unread === undefined && this.#state === before) return;
    this.#isDirty = true;
    this.#writeAfter(delayMs);
  }

  /** Writes the notes that aren't on disk yet. Rejects if that fails, in which case they are tried again later. */
  flush(): Promise<void> {
    this.#stopTimer();
    return this.#queue.run(async () => {
      try {
        await this.#load();
        if (this.#isDirty) await this.#write(this.#state);
      } catch (error) {
        this.#writeAfter(this.#options.retryMs ?? RETRY_MS);
        throw error;
      }
    });
  }

  /** Writes what is left, and ignores later changes, because the user's folder may be deleted next. Never rejects. */
  async close(): Promise<void> {
    this.#isClosed = true;
    this.#stopTimer();
    if (this.#isDirty) await this.#writeNotes();
    else await this.#queue.run(async () => {});
  }

  #writeNotes(): Promise<void> {
    return this.flush().catch((error: unknown) => {
      const { log, readFailure = '读取失败', writeFailure = '写入失败' } = this.#options;
      log?.warn(`${this.isRead ? writeFailure : readFailure}: ${formatError(error)}`);
    });
  }

  #writeAfter(delayMs: number): void {
    const at = performance.now() + delayMs;
    if (this.#isClosed || (this.#timer && this.#timer.at <= at)) return;
    this.#stopTimer();
    const timer = setTimeout(() => void this.#writeNotes(), delayMs).unref();
    this.#timer = { at, stop: () => clearTimeout(timer) };
  }

  #stopTimer(): void {
    this.#timer?.stop();
    this.#timer = undefined;
  }

  async #load(): Promise<void> {
    if (this.#unread === undefined) return;
    let stored: T | undefined;
    try {
      stored = await this.#read();
    } catch (error) {
      this.#hasFailedToRead = true;
      throw error;
    }
    this.#state = this.#unread.reduce((state, edit) => edit(state), stored ?? this.#format.initial());
    this.#unread = undefined;
    if (this.#hasFailedToRead && !this.#isClosed) this.#options.onRecovered?.();
  }

  async #read(): Promise<T | undefined> {
    const { parse } = this.#format;
    try {
      return await readJsonFile(this.#path, parse);
    } catch (error) {
      // A folder would be in the way for good.
      if (errorCode(error) !== 'EISDIR') throw error;
      await setAside(this.#path);
      return undefined;
    }
  }

  async #write(state: T): Promise<void> {
    const { serialize = indentedJson } = this.#format;
    const wasDirty = this.#isDirty;
    this.#isDirty = false;
    try {
      await writeFileAtomic(this.#path, serialize(state));
    } catch (error) {
      this.#isDirty ||= wasDirty;
      throw error;
    }
  }
}

function indentedJson(state: unknown): string {
  return JSON.stringify(state, null, 2);
}
