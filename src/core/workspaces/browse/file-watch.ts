import { type FSWatcher, type Stats, statSync, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { type Log, checkOnDrive } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { FolderRules } from '../paths.ts';

export interface FileWatchDeps {
  folders: FolderRules;
  log: Log;
  onChanged(path: string): void;
}

interface Watch {
  /** Undefined while the folder can't be watched. */
  watcher?: FSWatcher;
  /** Undefined while the file doesn't exist. */
  version?: string;
  /** Ends the wait for further changes, or for the next attempt to watch. */
  timer?: NodeJS.Timeout;
}

const MAX_WATCHED_PATHS = 64;
const CHANGE_DEBOUNCE_MS = 200;
/** A network drive that is gone usually returns. */
const RETRY_MS = 5000;

/** Differs whenever the content may have changed, but not after a change of attributes or permissions. */
const versionOf = (found: Stats | undefined) => found && [found.ino, found.size, found.mtimeMs].join(':');

/** Notifies when a file that the user has open changes on disk. */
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

  /** Replaces the whole set of watched paths. Resolves when all watches have started. */
  async watchPaths(paths: unknown[]): Promise<void> {
    const named = paths.filter((path): path is string => typeof path === 'string' && path.trim() !== '');
    const wanted = new Set(named.slice(0, MAX_WATCHED_PATHS).map((path) => path.trim()));
    for (const path of this.#watches.keys()) if (!wanted.has(path)) this.#forget(path);
    const added = [...wanted].filter((path) => !this.#watches.has(path));
    const starts = added.map(async (path) => {
      const entry: Watch = {};
      this.#watches.set(path, entry);
      const failure = await this.#start(path, entry);
      if (failure) this.#deps.log.warn(`[file-watch] watch 失败: ${path}: ${failure}`);
    });
    await Promise.all(starts);
  }

  dispose(): void {
    for (const path of this.#watches.keys()) this.#forget(path);
  }

  /** Watches the parent folder, because most programs save by replacing the file. Resolves to what prevents it. */
  async #start(path: string, entry: Watch): Promise<string | undefined> {
    const { folders, log } = this.#deps;
    try {
      const folder = folders.path.dirname(path);
      // The calls below block the event loop, which a network drive that doesn't answer would do for 20 seconds or more.
      await checkOnDrive(folder, () => stat(folder));
      if (this.#watches.get(path) !== entry) return undefined;
      const key = folders.key(path);
      // Read before the watch starts, so that no change is mistaken for the known version.
      entry.version = versionOf(statSync(path, { throwIfNoEntry: false }));
      entry.watcher = watch(folder, { persistent: false }, (_event, name) => {
        if (!name || folders.key(folders.path.join(folder, name)) === key) this.#noteChange(path);
      });
      entry.watcher.on('error', (error) => {
        log.warn(`[file-watch] watcher 异常（移除）: ${path}: ${errorMessage(error)}`);
        entry.watcher?.close();
        this.#retryLater(path, entry);
      });
    } catch (error) {
      this.#retryLater(path, entry);
      return errorMessage(error);
    }
    if (!this.#hasStarted) log.info(`[file-watch] 已启动（当前 ${this.size} 个目标）`);
    this.#hasStarted = true;
    return undefined;
  }

  #retryLater(path: string, entry: Watch): void {
    if (this.#watches.get(path) !== entry) return;
    clearTimeout(entry.timer);
    entry.timer = setTimeout(async () => {
      const known = entry.version;
      if (await this.#start(path, entry)) return;
      entry.version = known;
      await this.#report(path, entry);
    }, RETRY_MS).unref();
  }

  #noteChange(path: string): void {
    const entry = this.#watches.get(path);
    if (!entry) return;
    clearTimeout(entry.timer);
    entry.timer = setTimeout(() => void this.#report(path, entry), CHANGE_DEBOUNCE_MS);
    entry.timer.unref();
  }

  async #report(path: string, entry: Watch): Promise<void> {
    const found = await stat(path).catch(() => undefined);
    if (this.#watches.get(path) !== entry) return;
    const version = versionOf(found);
    const isSame = version !== undefined && version === entry.version;
    entry.version = version;
    if (!isSame && (!found || found.isFile())) this.#deps.onChanged(path);
  }

  #forget(path: string): void {
    const entry = this.#watches.get(path);
    this.#watches.delete(path);
    clearTimeout(entry?.timer);
    entry?.watcher?.close();
  }
}
