import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import { isFields } from '#shared/lib/fields';
import { type StoreData, addUnsaved, decodeStoreData, readStoreData, serializeStoreData } from './store-data.ts';

export const CLOUD_STORE_FILE = 'cloud-chat.json';
const SAVE_DELAY_MS = 50;
/** Each save writes the whole file. */
const SAVE_INTERVAL_MS = 1_000;
/** Changes that can wait do so for this many times the duration of the last save. A long history takes a second to save. */
const WAIT_PER_SAVE = 20;
const MAX_WAIT_MS = 30_000;

/** One user's data and its file. The data is changed in place and must then be saved. */
export class StoreFile {
  /** The data until the file has been read. Without a file, it stays that. */
  readonly #unread = readStoreData();
  readonly #file: StateFile<StoreData> | undefined;
  #savedAt = -Infinity;
  #saveMs = 0;

  /** Without a folder, the data stays in memory. `onRecovered` is called if only a later attempt could read the file. */
  constructor(folder?: string, log?: Pick<Log, 'warn'>, onRecovered?: () => void) {
    const format = {
      initial: () => this.#unread,
      decode: decodeStoreData,
      parse: (json: unknown) => (isFields(json) ? readStoreData(json) : undefined),
      serialize: (data: StoreData) => this.#serialize(data),
    };
    const readFailure = '[cloud-store] 云端会话文件读取失败';
    const writeFailure = '[cloud-store] 云端会话文件保存失败';
    const options = { log, onRecovered, readFailure, writeFailure };
    if (folder) this.#file = new StateFile(join(folder, CLOUD_STORE_FILE), format, options);
  }

  get data(): StoreData {
    return this.#file?.state ?? this.#unread;
  }

  get isLoaded(): boolean {
    return this.#file?.isRead ?? false;
  }

  /** Saves in the background. Set `canWait` for a change that the cloud would send again after a crash. */
  save({ canWait = false } = {}): void {
    const waitMs = canWait ? Math.min(WAIT_PER_SAVE * this.#saveMs, MAX_WAIT_MS) : 0;
    const delayMs = Math.max(SAVE_DELAY_MS, waitMs, this.#savedAt + SAVE_INTERVAL_MS - performance.now());
    // The first change before the file is read also adds the later ones.
    if (this.isLoaded) this.#file?.note((data) => ({ ...data }), delayMs);
    else if (this.data === this.#unread) this.#file?.note((data) => this.#withUnread(data), delayMs);
  }

  /** Reads the file if that is still due, then writes any changes. A failure is logged and retried later. */
  async sync(): Promise<void> {
    await this.#file?.flush().catch(() => undefined);
  }

  async close(): Promise<void> {
    await this.#file?.close();
  }

  #withUnread(data: StoreData): StoreData {
    if (data.messages !== this.#unread.messages) addUnsaved(data, this.#unread);
    return { ...data };
  }

  #serialize(data: StoreData): Iterable<string> {
    this.#savedAt = performance.now();
    return this.#measured(serializeStoreData(data));
  }

  *#measured(pieces: Iterable<string>): Iterable<string> {
    yield* pieces;
    this.#saveMs = performance.now() - this.#savedAt;
  }
}
