import { errorCode } from '#shared/errors';
import { delay } from '#shared/async';

const ATTEMPTS = 10;
const FIRST_WAIT_MS = 10;

/** Virus scanners and indexers hold files for moments; Windows then refuses with one of these codes. */
export function isBusyFsError(error: unknown): boolean {
  return ['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(error) ?? '');
}

export async function retryBusy<T>(operation: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await operation();
    } catch (error) {
      if (attempt === ATTEMPTS || !isBusyFsError(error)) throw error;
      await delay(FIRST_WAIT_MS * attempt);
    }
  }
}
