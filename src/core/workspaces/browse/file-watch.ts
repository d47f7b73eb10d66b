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
  /** Undefined until the watch has started. */
  watcher?: FSWatcher;
  /** Undefined while the file doesn't exist. */
  version?: string;
  timer?: NodeJS.Timeout;
}

const MAX_WATCHED_PATHS = 64;
const CHANGE_DEBOUNCE_MS = 200;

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
    await Promise.all(added.map((path) => this.#start(path)));
  }

  dispose(): void {
    for (const path of this.#watches.keys()) this.#forget(path);
  }

  /** Watches the parent folder, because most programs save by replacing the file. */
  async #start(path: string): Promise<void> {
    const { folders, log } = this.#deps;
    const entry: Watch = {};
    this.#watches.set(path, entry);
    try {
      const folder = folders.path.dirname(path);
      // The calls below block the event loop, which a network drive that doesn't answer would do for 20 seconds or more.
      await checkOnDrive(folder, () => stat(folder));
      if (this.#watches.get(path) !== entry) return;
      const key = folders.key(path);
      // Read before the watch starts, so that no change is mistaken for the known version.
      entry.version = versionOf(statSync(path, { throwIfNoEntry: false }));
      entry.watcher = watch(folder, { persistent: false }, (_event, name) => {
        if (!name || folders.key(folders.path.join(folder, name)) === key) this.#noteChange(path);
      });
      entry.watcher.on('error', (error) => {
        log.warn(`[file-watch] watcher 异常（移除）: ${path}: ${errorMessage(error)}`);
        this.#forget(path);
      });
    } catch (error) {
      log.warn(`[file-watch] watch 失败: ${path}: ${errorMessage(error)}`);
      if (this.#watches.get(path) === entry) this.#forget(path);
      return;
    }
    if (!this.#hasStarted) log.info(`[file-watch] 已启动（当前 ${this.size} 个目标）`);
    this.#hasStarted = true;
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
