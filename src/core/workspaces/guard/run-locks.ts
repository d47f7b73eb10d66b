import { type Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { FolderGuard } from './folder-guard.ts';

/** Locks the folder of each running turn, keyed by run id. */
export class WorkspaceRunLocks {
  readonly #guard: Pick<FolderGuard, 'lock' | 'unlock'>;
  readonly #log: Pick<Log, 'warn'>;
  readonly #folders = new Map<string, string>();

  constructor(guard: Pick<FolderGuard, 'lock' | 'unlock'>, log: Pick<Log, 'warn'>) {
    this.#guard = guard;
    this.#log = log;
  }

  async acquireWorkspaceRunLock(runId: string, hostPath: string): Promise<boolean> {
    if (!hostPath.trim() || this.#folders.has(runId)) return false;
    const isLocked = await this.#guard.lock(hostPath);
    if (isLocked) this.#folders.set(runId, hostPath);
    return isLocked;
  }

  /** Does nothing if the run holds no lock. */
  releaseWorkspaceRunLock(runId: string): void {
    const hostPath = this.#folders.get(runId);
    if (hostPath === undefined) return;
    this.#folders.delete(runId);
    this.#guard.unlock(hostPath).catch((error: unknown) => {
      this.#log.warn(`[workspace-run-lock] 释放失败 runId=${runId} path=${hostPath}: ${errorMessage(error)}`);
    });
  }
}
