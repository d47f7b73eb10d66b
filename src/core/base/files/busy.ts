import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

/**
 * Virus scanners, sync clients and backups hold new files for up to some seconds, in which Windows doesn't let anybody
 * move, replace or remove them. A caller that gives up earlier fails again at the next attempt, which writes another file.
 */
const WAITS_MS = [10, 20, 40, 80, ...Array.from({ length: 25 }, () => 200)];
/** For a folder with thousands of new files. */
export const NEW_FOLDER_WAITS_MS = [...WAITS_MS, 5000, 5000];
/** For opening a file. Only a program that works on it prevents that for long, and no wait would be long enough then. */
export const OPEN_WAITS_MS = [10, 20, 40, 80, 150, 150];

/** Windows' codes for what another program holds, such as a folder whose deleted files are still open. */
export function isBusyFsError(error: unknown): boolean {
  return ['EBUSY', 'EPERM', 'EACCES', 'ENOTEMPTY'].includes(errorCode(error) ?? '');
}

/** Moves, replaces or removes a file or folder as soon as no other program holds it. */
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

/** Blocks the event loop while it waits, so it waits only briefly, and is only for a write that nothing may come before. */
export function retryBusySync<T>(operation: () => T): T {
  for (const waitMs of OPEN_WAITS_MS) {
    try {
      return operation();
    } catch (error) {
      if (!isBusyFsError(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  return operation();
}
