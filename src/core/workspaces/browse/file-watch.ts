import type { Stats } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import { type Log, checkOnDrive, formatError, isWaitingForDrive } from '#core/base';
import { errorCode, isMissingFile } from '#shared/lib/errors';
import { isForeignShare } from '#shell';

export interface FileWatchDeps {
  log: Log;
  stat(path: string): Promise<Stats>;
  onChanged(path: string): void;
}

interface Watch {
  /** The version that the window has read. */
  known?: string;
  /** The version at the latest check. */
  latest?: string;
  /** How many milliseconds the drive needed for each of the two latest checks. Pending until it answers. */
  accessMs: Promise<number>[];
}

const MAX_WATCHED_PATHS = 64;
const CHECK_MS = 300;
/** The pause after a round of checks, in proportion to its duration, so that a slow drive is left to other work. */
const PAUSE_FACTOR = 10;
const MISSING = 'missing';
const UNKNOWN = 'unknown';

/** Differs whenever the content may have changed, but not after a change of attributes or permissions. */
const versionOf = (found: Stats) => (found.isFile() ? [found.ino, found.size, found.mtimeMs].join(':') : 'folder');

/**
 * Notifies when a file that the user has open changes on disk. It looks at the files again and again, because the system
 * reports nothing when a folder further up is renamed or comes back. On Windows, a folder that is being watched also
 * can't be moved with the one above it, nor can its drive be ejected.
 */
export class FileWatchService {
  readonly #deps: FileWatchDeps;
  readonly #watches = new Map<string, Watch>();
  #hasStarted = false;

  constructor(deps: FileWatchDeps) {
    this.#deps = deps;
  }

  get size(): number {
    return this.#watches.size;
  }

  /** Replaces the whole set of watched paths. Resolves when the versions of the new ones are known. */
  async watchPaths(paths: unknown[]): Promise<void> {
    const named = paths.flatMap((path) => (typeof path === 'string' && path.trim()) || []);
    const wanted = new Set(named.filter((path) => !isForeignShare(path)).slice(0, MAX_WATCHED_PATHS));
    for (const path of this.#watches.keys()) if (!wanted.has(path)) this.#watches.delete(path);
    const added = [...wanted].filter((path) => !this.#watches.has(path));
    if (added.length > 0 && !this.#hasStarted) {
      this.#deps.log.info(`[file-watch] 已启动（当前 ${wanted.size} 个目标）`);
      this.#hasStarted = true;
    }
    await Promise.all(added.map((path) => this.#watch(path)));
  }

  dispose(): void {
    this.#watches.clear();
  }

  /** Resolves after the first check. */
  async #watch(path: string): Promise<void> {
    const watch: Watch = { accessMs: [] };
    this.#watches.set(path, watch);
    await this.#check(path, watch);
    void this.#follow(path, watch);
  }

  /** Each file is followed by itself, so that one on a slow drive doesn't delay the others. */
  async #follow(path: string, watch: Watch): Promise<void> {
    while (this.#watches.get(path) === watch) {
      // One check alone may take long: during a sleep, or while the drive wakes up or reconnects.
      const [earlierMs = 0, latestMs = 0] = await Promise.all(watch.accessMs);
      const pauseMs = PAUSE_FACTOR * this.size * Math.min(earlierMs, latestMs);
      await setTimeout(Math.max(CHECK_MS, pauseMs), undefined, { ref: false });
      await this.#check(path, watch);
    }
  }

  /** Never rejects, which would end the watch. */
  async #check(path: string, watch: Watch): Promise<void> {
    try {
      const version = await this.#findVersion(path, watch);
      if (version === undefined || this.#watches.get(path) !== watch) return;
      // A file that still changes is perhaps half written.
      const isSettled = version === watch.latest;
      watch.latest = version;
      // The window may have read a file that has vanished before this first check, so it is told.
      watch.known ??= version === MISSING ? UNKNOWN : version;
      if (!isSettled || version === watch.known) return;
      this.#deps.onChanged(path);
      watch.known = version;
    } catch (error) {
      this.#deps.log.warn(`[file-watch] 文件未能检查: ${formatError(error)}`);
    }
  }

  /** Returns undefined if nothing is known yet. */
  async #findVersion(path: string, watch: Watch): Promise<string | undefined> {
    const access = () => {
      const found = this.#deps.stat(path);
      watch.accessMs = [...watch.accessMs.slice(-1), durationOf(found)];
      return found;
    };
    try {
      return versionOf(await checkOnDrive(path, access));
    } catch (error) {
      if (isMissingFile(error)) return MISSING;
      // A check that came too late says nothing. What fails or doesn't answer can't be read by the window either.
      const isLate = errorCode(error) === 'TIMEOUT' && !isWaitingForDrive(path);
      return watch.latest ?? (isLate ? undefined : MISSING);
    }
  }
}

async function durationOf(work: Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work.catch(() => undefined);
  return performance.now() - startedAt;
}
