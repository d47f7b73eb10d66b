import { type Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { FolderGuard } from './folder-guard.ts';

/** Keeps the folders of running turns from being moved or deleted. */
export class WorkspaceRunLocks {
  readonly #guard: Pick<FolderGuard, 'lock' | 'unlock'>;
  readonly #log: Pick<Log, 'warn'>;

  constructor(guard: Pick<FolderGuard, 'lock' | 'unlock'>, log: Pick<Log, 'warn'>) {
    this.#guard = guard;
    this.#log = log;
  }

  /** Returns a function that releases the lock, or undefined if the folder can't be locked. */
  async acquireWorkspaceRunLock(runId: string, hostPath: string): Promise<(() => void) | undefined> {
    if (!hostPath.trim() || !(await this.#guard.lock(hostPath))) return undefined;
    return () =>
      void this.#guard.unlock(hostPath).catch((error: unknown) => {
        this.#log.warn(`[workspace-run-lock] 释放失败 runId=${runId} path=${hostPath}: ${errorMessage(error)}`);
      });
  }
}
