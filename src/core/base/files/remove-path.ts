import { rm } from 'node:fs/promises';
import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [100, 200, 300, 400, 500];
/** Windows' codes for files and folders that a program, or a process that has just ended, still holds. */
const IN_USE = ['EBUSY', 'EPERM', 'ENOTEMPTY'];

/**
 * Deletes a file or folder, if it exists. Doesn't use the retries of `rm`, which multiply with each level: it would try
 * for hours to delete an open file that is deep inside.
 */
export async function removePath(path: string): Promise<void> {
  const remove = () => rm(path, { recursive: true, force: true });
  for (const waitMs of WAITS_MS) {
    try {
      return await remove();
    } catch (error) {
      if (!IN_USE.includes(errorCode(error) ?? '')) throw error;
      await delay(waitMs);
    }
  }
  return remove();
}
