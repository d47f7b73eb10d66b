import { findOnDisk } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import { type Platform, isForeignShare } from '#shell';
import { mayRun } from './programs.ts';

/**
 * Opens a file or folder in the system's application for it, but shows a program only in its folder: the path may come
 * from the agent or a link, and a program may pass for a document. The desktop would also act on an option, a URL or
 * another network share.
 */
export async function openLocalPath(
  platform: Pick<Platform, 'path' | 'openPath' | 'showInFolder'>,
  path: string,
): Promise<void> {
  if (!platform.path.isAbsolute(path) || isForeignShare(path)) throw new ZarnError('路径无效', 'INVALID_PATH');
  const resolved = platform.path.resolve(path);
  const found = await findOnDisk(resolved);
  if (!found) throw new ZarnError('文件或文件夹不存在', 'PATH_NOT_FOUND');
  if (!found.isFile() && !found.isDirectory()) throw new ZarnError('路径无效', 'INVALID_PATH');
  if (found.isFile() && (await mayRun(resolved))) await platform.showInFolder(resolved);
  else await platform.openPath(resolved);
}

/** Returns the normalized path of a regular local file, and throws for anything else. */
export async function requireLocalFile({ path: paths }: Pick<Platform, 'path'>, path: string): Promise<string> {
  const isFile = paths.isAbsolute(path) && (await modificationTime(path)) !== undefined;
  if (isFile) return paths.resolve(path);
  throw new ZarnError('文件不存在', 'PATH_NOT_FOUND');
}

/** Returns undefined if there is no such file. Rejects if that can't be told, as on a drive that doesn't answer. */
export async function modificationTime(path: string): Promise<number | undefined> {
  if (isForeignShare(path)) throw new ZarnError('路径无效', 'INVALID_PATH');
  const found = await findOnDisk(path);
  return found?.isFile() ? found.mtimeMs : undefined;
}
