import { resolve } from 'node:path';
import { findOnDisk } from '#core/base';
import { ZarnError } from '#shared/lib/errors';

/** Returns the absolute path. Throws a user-facing error unless it is an existing folder. */
export async function resolveExistingDir(folder: string): Promise<string> {
  if (!folder.trim()) throw new ZarnError('工作空间路径无效', 'INVALID_FOLDER');
  const path = resolve(folder.trim());
  const found = await findOnDisk(path);
  if (!found?.isDirectory()) throw new ZarnError('工作空间目录不存在', 'FOLDER_NOT_FOUND');
  return path;
}
