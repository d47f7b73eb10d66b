import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { retryBusy } from '#core/base';
import { errorCode } from '#shared/lib/errors';
import { appendNameSuffix } from '../file-names.ts';

/** Moves a file into the folder under the first free form of the name, and returns its new path. */
export async function moveToFreeName(source: string, folder: string, fileName: string): Promise<string> {
  const path = await reserveName(folder, fileName);
  try {
    await retryBusy(() => rename(source, path));
    return path;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

/** A rename overwrites, so the name is first claimed with an empty file, which only one caller can create. */
async function reserveName(folder: string, fileName: string): Promise<string> {
  for (let number = 0; ; number += 1) {
    const path = join(folder, number === 0 ? fileName : appendNameSuffix(fileName, number));
    try {
      await writeFile(path, '', { flag: 'wx' });
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST' && errorCode(error) !== 'EISDIR') throw error;
    }
  }
}
