import { realpath as followLinks } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { promisify } from 'node:util';
import { errorCode } from '#shared/lib/errors';

/**
 * Returns the path without links. Windows can't do that on some virtual disks, such as RAM disks, and then Node follows
 * the links itself.
 */
export async function realPath(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (errorCode(error) !== 'EISDIR') throw error;
    return promisify(followLinks)(path);
  }
}
