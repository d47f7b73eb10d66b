import { renameSync } from 'node:fs';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [10, 20, 40, 80, 160, 320];

/** Renames with retries, because Windows refuses while another process has the source or the target open. */
export function renameWhenFree(from: string, to: string): void {
  for (const waitMs of WAITS_MS) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(error) ?? '')) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  renameSync(from, to);
}
