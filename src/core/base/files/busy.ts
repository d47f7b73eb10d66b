import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [10, 20, 30, 40, 50, 60, 70, 80, 90];

/** Windows fails with these codes while a virus scanner or indexer briefly holds a file. */
export function isBusyFsError(error: unknown): boolean {
  return ['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(error) ?? '');
}

export async function retryBusy<T>(operation: () => Promise<T>, waitsMs = WAITS_MS): Promise<T> {
  for (const waitMs of waitsMs) {
    try {
      return await operation();
    } catch (error) {
      if (!isBusyFsError(error)) throw error;
      await delay(waitMs);
    }
  }
  return operation();
}
