import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [10, 20, 30, 40, 50, 60, 70, 80, 90];

/** Virus scanners and indexers hold files for moments; Windows then refuses with one of these codes. */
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
