import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { type Log, checkOnDrive } from '#core/base';
import { isMissingFile } from '#shared/lib/errors';
import { isForeignShare } from '#shell';

export interface FileWatchDeps {
  log: Log;
  onChanged(path: string): void;
}

interface Watch {
  /** The version that the window has read. */
  known?: string;
  /** The version at the latest check. */
  latest?: string;
}

const MAX_WATCHED_PATHS = 64;
const CHECK_MS = 300;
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
  #timer: NodeJS.Timeout | undefined;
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
    for (const path of added) this.#watches.set(path, {});
    await Promise.all(added.map((path) => this.#check(path)));
    if (this.size === 0) return;
    if (!this.#hasStarted) this.#deps.log.info(`[file-watch] 已启动（当前 ${this.size} 个目标）`);
    this.#hasStarted = true;
    this.#timer ??= this.#checkLater();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#watches.clear();
  }

  #checkLater(): NodeJS.Timeout {
    return setTimeout(async () => {
      await Promise.all(Array.from(this.#watches.keys(), (path) => this.#check(path)));
      this.#timer = this.size > 0 ? this.#checkLater() : undefined;
    }, CHECK_MS).unref();
  }

  async #check(path: string): Promise<void> {
    const watch = this.#watches.get(path)!;
    // A drive that doesn't answer says nothing about the file.
    const version = await checkOnDrive(path, () => stat(path)).then(versionOf, (error: unknown) =>
      isMissingFile(error) ? MISSING : (watch.latest ?? MISSING),
    );
    if (this.#watches.get(path) !== watch) return;
    // A file that still changes is perhaps half written.
    const isSettled = version === watch.latest;
    watch.latest = version;
    // The window may have read a file that has vanished before this first check, so it is told.
    watch.known ??= version === MISSING ? UNKNOWN : version;
    if (!isSettled || version === watch.known) return;
    watch.known = version;
    this.#deps.onChanged(path);
  }
}
