import { link, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { discardPath, retryBusy } from '#core/base';
import { errorCode } from '#shared/lib/errors';
import { appendNameSuffix } from '../file-names.ts';

/** Moves a file into the folder under the first free form of the name, and returns its new path. */
export async function moveToFreeName(source: string, folder: string, fileName: string): Promise<string> {
  let linked: string;
  try {
    // The name appears together with the content, even if the process is killed.
    linked = await claimName(folder, fileName, (path) => link(source, path));
  } catch {
    return moveWithoutLink(source, folder, fileName);
  }
  // What can't be removed now is removed as the part file of an earlier run.
  await discardPath(source);
  return linked;
}

/** For disks without hard links. A rename overwrites, so the name is first claimed with an empty file. */
async function moveWithoutLink(source: string, folder: string, fileName: string): Promise<string> {
  const path = await claimName(folder, fileName, (free) => writeFile(free, '', { flag: 'wx' }));
  try {
    await retryBusy(() => rename(source, path));
    return path;
  } catch (error) {
    await discardPath(path);
    throw error;
  }
}

/** `create` must fail if the path exists, so that only one caller gets it. */
async function claimName(folder: string, fileName: string, create: (path: string) => Promise<void>): Promise<string> {
  for (let number = 0; ; number += 1) {
    const path = join(folder, number === 0 ? fileName : appendNameSuffix(fileName, number));
    try {
      await create(path);
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST' && errorCode(error) !== 'EISDIR') throw error;
    }
  }
}
