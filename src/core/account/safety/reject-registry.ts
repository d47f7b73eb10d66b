import { join, posix, win32 } from 'node:path';
import { type Log, formatError, readJsonFile, writeFileAtomic } from '#core/base';

/** A turn whose answer or question was rejected. */
export interface RiskRejectEntry {
  mode: 'local' | 'cloud';
  conversationId: string;
  sessionId: string;
  /** The turn's run id. Absent for a rejected question. */
  requestId?: string;
  taskId?: string;
  syncInteractionId?: string;
  /** Shown in place of the rejected content. */
  remind: string;
  clearDialogContext?: unknown;
  rejectedAt: number;
}

export interface FileRejectEntry {
  /** Normalized with `normalizeFileRejectKey`. */
  path: string;
  name: string;
  rejectedAt: number;
}

interface RegistryKind<E> {
  file: string;
  /** Name used in log messages. */
  label: string;
  maxEntries: number;
  isEntry(value: unknown): value is E;
  /** A new entry replaces an existing one with the same key. */
  keyOf(entry: E): string;
}

const VERSION = 1;

const TURNS: RegistryKind<RiskRejectEntry> = {
  file: 'risk-rejects.json',
  label: '登记簿',
  maxEntries: 1000,
  isEntry(value): value is RiskRejectEntry {
    const { mode, conversationId, sessionId, remind, rejectedAt } = (value ?? {}) as Partial<RiskRejectEntry>;
    const areTexts = [conversationId, sessionId, remind].every((text) => typeof text === 'string');
    return (mode === 'local' || mode === 'cloud') && areTexts && typeof rejectedAt === 'number';
  },
  keyOf: ({ mode, conversationId, requestId = '', taskId = '', syncInteractionId = '' }) =>
    JSON.stringify([mode, conversationId, requestId, taskId, syncInteractionId]),
};

const FILES: RegistryKind<FileRejectEntry> = {
  file: 'risk-rejected-files.json',
  label: '文件驳回登记簿',
  maxEntries: 2000,
  isEntry(value): value is FileRejectEntry {
    const { path, name, rejectedAt } = (value ?? {}) as Partial<FileRejectEntry>;
    return typeof path === 'string' && typeof name === 'string' && typeof rejectedAt === 'number';
  },
  keyOf: ({ path }) => path,
};

/** One user's rejected content, newest first. Every change is saved immediately. */
export class RejectRegistry<E> {
  readonly #path: string;
  readonly #kind: RegistryKind<E>;
  readonly #log: Log;
  #entries: readonly E[] = [];
  #lastWrite: Promise<void> = Promise.resolve();

  private constructor(root: string, kind: RegistryKind<E>, log: Log) {
    this.#path = join(root, kind.file);
    this.#kind = kind;
    this.#log = log;
  }

  /** Loads both registries from the user's root folder. An unreadable registry starts empty. */
  static async load(root: string, log: Log) {
    const turns = new RejectRegistry(root, TURNS, log);
    const files = new RejectRegistry(root, FILES, log);
    await Promise.all([turns.#load(), files.#load()]);
    return { turns, files };
  }

  list(): readonly E[] {
    return this.#entries;
  }

  add(entry: E): void {
    const { keyOf, maxEntries } = this.#kind;
    const key = keyOf(entry);
    if (!key) return;
    this.#entries = [entry, ...this.#entries.filter((known) => keyOf(known) !== key)].slice(0, maxEntries);
    this.#lastWrite = this.#write();
  }

  /** Resolves once all entries added so far have been written. */
  saved(): Promise<void> {
    return this.#lastWrite;
  }

  /** Never throws. If the write fails, the entries stay in memory. */
  async #write(): Promise<void> {
    try {
      await writeFileAtomic(this.#path, JSON.stringify({ version: VERSION, entries: this.#entries }, null, 2));
    } catch (error) {
      this.#log.warn(`[risk-control] ${this.#kind.label}落盘失败: ${formatError(error)}`);
    }
  }

  async #load(): Promise<void> {
    const { isEntry, maxEntries, label } = this.#kind;
    try {
      this.#entries =
        (await readJsonFile(this.#path, (value) => {
          const entries = (value as { entries?: unknown } | null)?.entries;
          return Array.isArray(entries) ? entries.filter(isEntry).slice(0, maxEntries) : undefined;
        })) ?? [];
    } catch (error) {
      this.#log.warn(`[risk-control] ${label}读取失败（按空处理）: ${formatError(error)}`);
    }
  }
}

/** Maps equivalent spellings of a local path or URL to the same key. */
export function normalizeFileRejectKey(pathOrUrl: string): string {
  const text = pathOrUrl.trim();
  if (!text) return '';
  if (/^https?:\/\//i.test(text)) return URL.canParse(text) ? new URL(text).href : text;
  const isWindowsPath = /^(?:[a-z]:|\\\\)/i.test(text);
  return isWindowsPath ? win32.normalize(text).toLowerCase() : posix.normalize(text);
}
