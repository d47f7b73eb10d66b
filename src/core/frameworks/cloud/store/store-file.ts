import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, formatError, retryBusy, setAside, writeFileAtomic } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import { type StoreData, addUnsaved, parseStoreData, readStoreData, serializeStoreData } from './store-data.ts';

export const CLOUD_STORE_FILE = 'cloud-chat.json';
const SAVE_DELAY_MS = 50;
/** Each save writes the whole file. */
const SAVE_INTERVAL_MS = 1_000;
/** Changes that can wait do so for this many times the duration of the last save. A long history takes a second to save. */
const WAIT_PER_SAVE = 20;
const MAX_WAIT_MS = 30_000;
const RETRY_DELAY_MS = 5_000;

/** One user's data and its file. A file that couldn't be read is never overwritten. */
export class StoreFile {
  data: StoreData = readStoreData();
  isLoaded = false;
  readonly #path: string | undefined;
  readonly #log: Pick<Log, 'warn'> | undefined;
  readonly #onRecovered: (() => void) | undefined;
  readonly #queue = new SerialQueue();
  #isDirty = false;
  #isClosed = false;
  /** Whether the changes that can wait are waiting. */
  #isWaiting = false;
  #hasFailedToLoad = false;
  #savedAt = -Infinity;
  #saveMs = 0;
  #timer: NodeJS.Timeout | undefined;

  /** Without a folder, the data stays in memory. `onRecovered` is called if only a later attempt could read the file. */
  constructor(folder?: string, log?: Pick<Log, 'warn'>, onRecovered?: () => void) {
    this.#path = folder && join(folder, CLOUD_STORE_FILE);
    this.#log = log;
    this.#onRecovered = onRecovered;
  }

  /** Saves in the background. Set `canWait` for a change that the cloud would send again after a crash. */
  save({ canWait = false } = {}): void {
    this.#isDirty = true;
    if (canWait) this.#saveLater();
    else this.#syncAfter(Math.max(SAVE_DELAY_MS, this.#savedAt + SAVE_INTERVAL_MS - performance.now()));
  }

  /** Reads the file if that is still due, then writes any changes. A failure is logged and retried later. */
  sync(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#queue.run(async () => {
      if (!this.#path) return;
      try {
        if (!this.isLoaded) await this.#load(this.#path);
        if (this.#isDirty) await this.#write(this.#path);
      } catch (error) {
        if (!this.isLoaded) this.#hasFailedToLoad = true;
        this.#log?.warn(`[cloud-store] 云端会话文件${this.isLoaded ? '保存' : '读取'}失败: ${formatError(error)}`);
        this.#syncAfter(RETRY_DELAY_MS);
      }
    });
  }

  close(): Promise<void> {
    this.#isClosed = true;
    return this.sync();
  }

  #saveLater(): void {
    if (this.#isWaiting) return;
    this.#isWaiting = true;
    const endWait = () => {
      this.#isWaiting = false;
      if (this.#isDirty) this.save();
    };
    setTimeout(endWait, Math.min(WAIT_PER_SAVE * this.#saveMs, MAX_WAIT_MS)).unref();
  }

  #syncAfter(delayMs: number): void {
    if (this.#path && !this.#isClosed) this.#timer ??= setTimeout(() => void this.sync(), delayMs).unref();
  }

  async #load(path: string): Promise<void> {
    const content = await retryBusy(() => readFile(path)).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    const stored = content && (await parseStoreData(content));
    if (stored) {
      addUnsaved(stored, this.data);
      this.data = stored;
    } else if (content) {
      const aside = await setAside(path);
      this.#log?.warn(`[cloud-store] 云端会话文件已损坏，已移至 ${aside}`);
    }
    this.isLoaded = true;
    if (this.#hasFailedToLoad && !this.#isClosed) this.#onRecovered?.();
  }

  async #write(path: string): Promise<void> {
    this.#isDirty = false;
    this.#savedAt = performance.now();
    try {
      await writeFileAtomic(path, serializeStoreData(this.data));
    } catch (error) {
      this.#isDirty = true;
      throw error;
    } finally {
      this.#saveMs = performance.now() - this.#savedAt;
    }
  }
}
