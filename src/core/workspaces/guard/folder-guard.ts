import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { waitForExit } from '#core/base';
import type { Platform } from '#shell';
import { resolveExistingDir } from '../existing-dir.ts';
import { FolderRules } from '../paths.ts';

export interface FolderGuardDeps {
  platform: Pick<Platform, 'path' | 'holdsWorkingFolders' | 'killTree'>;
  /** The Node executable for the holder processes. */
  node: string;
}

interface Holder {
  refs: number;
  /** Resolves to undefined if the process failed to start. */
  started: Promise<ChildProcess | undefined>;
  isLive: boolean;
}

const UNLOCK_GRACE_MS = 2000;
/** Exits when stdin closes, so the holder ends with the core even if the core is killed. */
const HOLDER_SCRIPT = "/* pelvodevu-folder-guard */ process.stdin.on('end', () => process.exit()).resume()";

/**
 * Prevents folders in use from being deleted or renamed. Windows refuses both for a process's working directory, so a
 * small process is started in each folder.
 */
export class FolderGuard {
  readonly #deps: FolderGuardDeps;
  readonly #folders: FolderRules;
  readonly #holders = new Map<string, Holder>();

  constructor(deps: FolderGuardDeps) {
    this.#deps = deps;
    this.#folders = new FolderRules(deps.platform.path);
  }

  /** Reference-counted: each lock needs an unlock. Resolves to false if the folder can't be locked. */
  async lock(dir: string): Promise<boolean> {
    if (!this.#deps.platform.holdsWorkingFolders || !dir.trim()) return false;
    const key = this.#key(dir);
    const holder = this.#holders.get(key) ?? this.#start(key, dir.trim());
    holder.refs += 1;
    return (await holder.started) !== undefined && holder.isLive;
  }

  async unlock(dir: string, options: { force?: boolean } = {}): Promise<void> {
    const key = this.#key(dir);
    const holder = this.#holders.get(key);
    if (!holder) return;
    holder.refs = options.force ? 0 : holder.refs - 1;
    if (holder.refs > 0) return;
    this.#holders.delete(key);
    const child = await holder.started;
    if (!child?.pid || !holder.isLive) return;
    const exited = waitForExit(child, UNLOCK_GRACE_MS);
    void this.#deps.platform.killTree(child.pid);
    await exited;
  }

  isLocked(dir: string): boolean {
    return this.#holders.get(this.#key(dir))?.isLive ?? false;
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.#holders.keys()].map((dir) => this.unlock(dir, { force: true })));
  }

  #key(dir: string): string {
    return this.#folders.key(dir.trim());
  }

  #start(key: string, dir: string): Holder {
    const holder: Holder = { refs: 0, started: Promise.resolve(undefined), isLive: false };
    const drop = () => {
      holder.isLive = false;
      if (this.#holders.get(key) === holder) this.#holders.delete(key);
    };
    holder.started = this.#spawn(this.#folders.path.resolve(dir)).then(
      (child) => {
        holder.isLive = child.exitCode === null;
        child.once('exit', drop);
        return child;
      },
      () => void drop(),
    );
    this.#holders.set(key, holder);
    return holder;
  }

  async #spawn(folder: string): Promise<ChildProcess> {
    const cwd = await resolveExistingDir(folder);
    const child = spawn(this.#deps.node, ['-e', HOLDER_SCRIPT], {
      cwd,
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
    });
    child.stdin.on('error', () => undefined);
    await once(child, 'spawn');
    return child;
  }
}
