import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [10, 20, 30, 40, 50, 60, 70, 80, 90];
/** For a folder with thousands of new files, which a virus scanner may take seconds to check. */
export const NEW_FOLDER_WAITS_MS = [20, 50, 100, 200, 500, 1000, 2000, 3000, 4000, 5000];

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

/** Blocks the event loop while it waits, so it is only for a write that nothing may come before. */
export function retryBusySync<T>(operation: () => T): T {
  for (const waitMs of WAITS_MS) {
    try {
      return operation();
    } catch (error) {
      if (!isBusyFsError(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  return operation();
}
