import { KeyedQueue } from '#shared/lib/async';
import { ZarnError, errorCode, failureText } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import type { Log } from '../log/logger.ts';
import { formatError } from '../log/masks.ts';
import { type FileContent, readBytes, setAside, writeFileAtomic } from './atomic-file.ts';

const RETRY_MS = 5_000;
/** By path, so that a function may open a file for a single operation. */
const operations = new KeyedQueue();

export interface StateFormat<T> {
  /** Returns the state for a missing or damaged file. */
  initial(): T;
  /** Returns another state for a damaged file, which may have had switches off that are on by default. */
  damaged?(): T;
  /** Returns undefined for content that isn't valid. Such a file is set aside. */
  parse(json: unknown): T | undefined;
  /** Returns the JSON values of a file that is too large to be parsed in one go. */
  decode?(content: Buffer): Promise<unknown>;
  /** Defaults to indented JSON. Return a large state in pieces, so that writing it doesn't block the event loop. */
  serialize?(state: T): FileContent;
}

export interface StateFileOptions {
  log?: Pick<Log, 'warn'>;
  /** What the log says before the error if the file can't be read or written. */
  readFailure?: string;
  writeFailure?: string;
  /** Called if the file couldn't be read at first and now could. */
  onRecovered?(): void;
  /** Called with the new path of a damaged file that was set aside. */
  onDamaged?(aside: string): void;
  retryMs?: number;
  /**
   * Whether the content limits the agent, which could change the file for the next start: what is known here is then
   * written again when the file is closed.
   */
  limitsAgent?: boolean;
}

/** Returns the new state, or the given one if nothing changes. It may be called again with a later state. */
export type StateEdit<T> = (state: T) => T;

/**
 * A file that only this application writes. Another program may hold it for a while, such as a virus scanner or a
 * backup. What couldn't be read is never overwritten: changes are applied to the content once it can be read.
 */
export class StateFile<T> {
  readonly path: string;
  readonly #format: StateFormat<T>;
  readonly #options: StateFileOptions;
  #state: T;
  #isRead = false;
  #hasFailedToRead = false;
  /** The notes that aren't on disk. They are applied again to what is read or changed meanwhile. */
  #notes: StateEdit<T>[] = [];
  #isClosed = false;
  #timer: { at: number; stop(): void } | undefined;
  #loggedFailure = '';

  constructor(path: string, format: StateFormat<T>, options: StateFileOptions = {}) {
    this.path = path;
    this.#format = format;
    this.#options = options;
    this.#state = format.initial();
  }

  /** The current state. Until the file has been read, it holds only the notes since then. */
  get state(): T {
    return this.#state;
  }

  get isRead(): boolean {
    return this.#isRead;
  }

  /** Reads the file if that hasn't been tried yet, and returns what is known. A failure is retried in the background. */
  async open(): Promise<T> {
    if (!this.#isRead && !this.#hasFailedToRead) await this.flush().catch(() => undefined);
    return this.#state;
  }

  /** Returns the current state. Rejects if the file can't be read. */
  read(): Promise<T> {
    return this.#run(async () => {
      await this.#load();
      return this.#state;
    });
  }

  /**
   * For a change whose result a person waits for. Resolves with the new state once it is on disk. If the file can't be
   * read or written, nothing changes, and the error has a text for the user.
   */
  change(edit: (state: T) => T | Promise<T>): Promise<T> {
    return this.#run(async () => {
      if (this.#isClosed) throw new Error('用户已退出，更改未保存');
      await this.#load();
      const [before, noted] = [this.#state, this.#notes.length];
      const after = await edit(before);
      if (after !== before) await this.#write(after, noted);
      return this.#state;
    });
  }

  /** For marks and reports: applies at once, and is written in the background until that succeeds. */
  note(edit: StateEdit<T>, delayMs = 0): void {
    if (this.#isClosed) return;
    const before = this.#state;
    this.#state = edit(before);
    if (this.#isRead && this.#state === before) return;
    this.#notes.push(edit);
    this.#writeAfter(delayMs);
  }

  /** Writes the notes that aren't on disk yet. Rejects if that fails, in which case they are tried again later. */
  async flush(): Promise<void> {
    this.#stopTimer();
    try {
      await this.#run(async () => {
        await this.#load();
        if (this.#notes.length > 0) await this.#write(this.#state, this.#notes.length);
      });
    } catch (error) {
      this.#writeAfter(this.#options.retryMs ?? RETRY_MS);
      throw error;
    }
  }

  /** Writes what is left, and ignores later changes, because the user's folder may be deleted next. Never rejects. */
  async close(): Promise<void> {
    if (this.#options.limitsAgent && this.#isRead) this.#notes.push((state) => state);
    this.#isClosed = true;
    this.#stopTimer();
    if (this.#notes.length > 0) await this.flush().catch(() => undefined);
    else await this.#run(async () => {});
  }

  #run<R>(operation: () => Promise<R>): Promise<R> {
    return operations.run(this.path, operation);
  }

  #writeAfter(delayMs: number): void {
    const at = performance.now() + delayMs;
    if (this.#isClosed || (this.#timer && this.#timer.at <= at)) return;
    this.#stopTimer();
    const timer = setTimeout(() => void this.flush().catch(() => undefined), delayMs).unref();
    this.#timer = { at, stop: () => clearTimeout(timer) };
  }

  #stopTimer(): void {
    this.#timer?.stop();
    this.#timer = undefined;
  }

  async #load(): Promise<void> {
    if (this.#isRead) return;
    let stored: T;
    try {
      stored = (await this.#read()) ?? this.#format.initial();
    } catch (error) {
      this.#hasFailedToRead = true;
      throw this.#failure('文件暂时无法读取，可能正被其他程序占用，请稍后重试', this.#options.readFailure, error);
    }
    this.#isRead = true;
    this.#state = replay(this.#notes, stored);
    if (this.#state === stored) this.#notes = [];
    if (this.#hasFailedToRead && !this.#isClosed) this.#options.onRecovered?.();
  }

  /** Returns undefined if there is no file, or after setting a damaged one aside. */
  async #read(): Promise<T | undefined> {
    const content = await readBytes(this.path).catch((error: unknown) => {
      // A folder would be in the way for good, so it counts as damaged.
      if (errorCode(error) === 'EISDIR') return Buffer.alloc(0);
      throw error;
    });
    if (content === undefined) return undefined;
    const { parse, decode, damaged } = this.#format;
    const json = decode ? await decode(content) : parseJson(textOfFile(content));
    const state = json === undefined ? undefined : parse(json);
    if (state !== undefined) return state;
    const { log, onDamaged } = this.#options;
    const aside = await setAside(this.path);
    log?.warn(`损坏的文件已移开: ${this.path} -> ${aside}`);
    onDamaged?.(aside);
    return damaged && this.#replaceDamaged(damaged());
  }

  /** Written at once, because the file would count as missing at the next start. */
  async #replaceDamaged(state: T): Promise<T | undefined> {
    this.#notes.unshift(() => state);
    try {
      await this.#write(state, 1);
      return state;
    } catch {
      this.#writeAfter(this.#options.retryMs ?? RETRY_MS);
      return undefined;
    }
  }

  /** Writes a state that includes the given number of notes. */
  async #write(state: T, noted: number): Promise<void> {
    const { serialize = indentedJson } = this.#format;
    try {
      await writeFileAtomic(this.path, serialize(state));
    } catch (error) {
      throw this.#failure('文件暂时无法写入，可能正被其他程序占用，请稍后重试', this.#options.writeFailure, error);
    }
    this.#loggedFailure = '';
    this.#notes.splice(0, noted);
    this.#state = replay(this.#notes, state);
  }

  /** Logs the cause, but not again at each retry. */
  #failure(text: string, logged: string | undefined, cause: unknown): Error {
    const code = errorCode(cause) ?? '';
    const failure = `${text}${code}`;
    if (failure !== this.#loggedFailure) this.#options.log?.warn(`${logged ?? text}: ${formatError(cause)}`);
    this.#loggedFailure = failure;
    const isDiskFailure = ['ENOSPC', 'EROFS'].includes(code);
    return isDiskFailure
      ? new ZarnError(failureText(cause), code, { cause })
      : new ZarnError(text, 'FILE_IN_USE', { cause });
  }
}

/** Windows PowerShell writes UTF-16. */
function textOfFile(content: Buffer): string {
  return content.toString(content[0] === 0xff && content[1] === 0xfe ? 'utf16le' : 'utf8');
}

function replay<T>(notes: StateEdit<T>[], state: T): T {
  return notes.reduce((current, edit) => edit(current), state);
}

function indentedJson(state: unknown): string {
  return JSON.stringify(state, null, 2);
}
