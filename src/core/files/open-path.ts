import { findOnDisk } from '#core/base';
import { isNetworkPath } from '#shared/files/preview-paths';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { mayRun } from './programs.ts';

/** Whether a path on a network share is in a folder that the user has chosen as a workspace. */
export type ShareCheck = (path: string) => Promise<boolean>;

const refuseShares: ShareCheck = async () => false;

/**
 * Opens a file or folder in the system's application for it, but shows a program only in its folder: the path may come
 * from the agent or a link, and a program may pass for a document. The desktop would also act on an option, a URL or a
 * network share.
 */
export async function openLocalPath(
  platform: Pick<Platform, 'path' | 'openPath' | 'showInFolder'>,
  path: string,
  isKnownShare = refuseShares,
): Promise<void> {
  const isAllowed = platform.path.isAbsolute(path) && (!isNetworkPath(path) || (await isKnownShare(path)));
  if (!isAllowed) throw new ZarnError('路径无效', 'INVALID_PATH');
  const resolved = platform.path.resolve(path);
  const found = await findOnDisk(resolved);
  if (!found) throw new ZarnError('文件或文件夹不存在', 'PATH_NOT_FOUND');
  if (!found.isFile() && !found.isDirectory()) throw new ZarnError('路径无效', 'INVALID_PATH');
  if (found.isFile() && (await mayRun(resolved))) await platform.showInFolder(resolved);
  else await platform.openPath(resolved);
}

/** Returns the normalized path of a regular local file, and throws for anything else. */
export async function requireLocalFile(
  { path: paths }: Pick<Platform, 'path'>,
  path: string,
  isKnownShare?: ShareCheck,
): Promise<string> {
  const isFile = paths.isAbsolute(path) && (await modificationTime(path, isKnownShare)) !== undefined;
  if (isFile) return paths.resolve(path);
  throw new ZarnError('文件不存在', 'PATH_NOT_FOUND');
}

/**
 * Returns undefined if there is no such file. Rejects if that can't be told, as on a drive that doesn't answer. An
 * unknown network share is never touched.
 */
export async function modificationTime(path: string, isKnownShare = refuseShares): Promise<number | undefined> {
  if (isNetworkPath(path) && !(await isKnownShare(path))) throw new ZarnError('路径无效', 'INVALID_PATH');
  const found = await findOnDisk(path);
  return found?.isFile() ? found.mtimeMs : undefined;
}
