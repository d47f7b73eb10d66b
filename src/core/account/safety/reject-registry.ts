/*
 * Keeps one user's rejected turns and rejected files in two JSON files under that user's root
 * folder. A generic registry does the work, and a `RegistryKind` supplies the file name, the size
 * limit, the validation and the key. Data read from disk is filtered entry by entry, while
 * additions go through `StateFile`. File paths must be normalized before they are stored or looked
 * up, because keys are compared as plain strings.
 */
import { join, posix, win32 } from 'node:path';
import { type Log, StateFile } from '#core/base';
import type { RiskRedactionEntry } from '#shared/chat/risk-redaction';
import { isFields } from '#shared/lib/fields';

/** A turn whose answer or question was rejected. */
export interface RiskRejectEntry extends RiskRedactionEntry {
  mode: 'local' | 'cloud';
  conversationId: string;
  sessionId: string;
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
    // The fallback object lets a null entry fail the checks below; destructuring null itself would
    // throw and lose the valid entries too.
    const { mode, conversationId, sessionId, remind, rejectedAt } = (value ?? {}) as Partial<RiskRejectEntry>;
    const areTexts = [conversationId, sessionId, remind].every((text) => typeof text === 'string');
    return (mode === 'local' || mode === 'cloud') && areTexts && typeof rejectedAt === 'number';
  },
  // Encoding the parts as a JSON array keeps their boundaries, so different ids can't run together
  // into the same key. Missing ids count as empty.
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

/** One user's rejected content, newest first. */
export class RejectRegistry<E> {
  readonly #kind: RegistryKind<E>;
  readonly #file: StateFile<readonly E[]>;

  private constructor(root: string, kind: RegistryKind<E>, log: Log, onRecovered?: () => void) {
    this.#kind = kind;
    this.#file = new StateFile(join(root, kind.file), formatOf(kind), {
      log,
      onRecovered,
      readFailure: `[risk-control] ${kind.label}读取失败（按空处理）`,
      writeFailure: `[risk-control] ${kind.label}落盘失败`,
    });
  }

  /**
   * Loads both registries from the user's root folder. One that can't be read yet starts empty. `onTurnsRecovered` is
   * called if only a later attempt could read the turns.
   */
  static async load(root: string, log: Log, onTurnsRecovered: () => void) {
    const turns = new RejectRegistry(root, TURNS, log, onTurnsRecovered);
    const files = new RejectRegistry(root, FILES, log);
    // Both files are opened in parallel, and the registries are handed out only after both
    // attempts have finished.
    await Promise.all([turns.#file.open(), files.#file.open()]);
    return { turns, files };
  }

  list(): readonly E[] {
    return this.#file.state;
  }

  add(entry: E): void {
    const { keyOf, maxEntries } = this.#kind;
    const key = keyOf(entry);
    // A turn's key is never empty, so this skips files whose path normalized to an empty string.
    if (!key) return;
    // Removing the old entry first moves a repeated rejection to the front. When the list is full,
    // the slice drops the oldest entry: the 2001st file pushes out the first.
    this.#file.note((entries) => [entry, ...entries.filter((known) => keyOf(known) !== key)].slice(0, maxEntries));
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function formatOf<E>({ isEntry, maxEntries }: RegistryKind<E>) {
  return {
    initial: (): readonly E[] => [],
    parse(json: unknown) {
      const entries = isFields(json) ? json.entries : undefined;
      // Invalid entries are dropped one by one. Without an entries array the result is undefined,
      // which differs from a valid but empty list.
      return Array.isArray(entries) ? entries.filter(isEntry).slice(0, maxEntries) : undefined;
    },
    serialize: (entries: readonly E[]) => JSON.stringify({ version: VERSION, entries }, null, 2),
  };
}

/** Maps equivalent spellings of a local path or URL to the same key. */
export function normalizeFileRejectKey(pathOrUrl: string): string {
  const text = pathOrUrl.trim();
  if (!text) return '';
  if (/^https?:\/\//i.test(text)) return URL.canParse(text) ? new URL(text).href : text;
  const isWindowsPath = /^(?:[a-z]:|\\\\)/i.test(text);
  // Windows paths ignore case and slash direction: "C:/Work/a.png" and "c:\work\a.png" give the
  // same key. Other paths keep their case, and "/work//a/../b" becomes "/work/b".
  return isWindowsPath ? win32.normalize(text).toLowerCase() : posix.normalize(text);
}
