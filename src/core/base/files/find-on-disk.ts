import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { ZarnError, isMissingFile } from '#shared/lib/errors';
import { requireDrive } from './drive-checks.ts';

/**
 * Returns undefined if nothing is at the path. Rejects with a user-facing error if that can't be told, as on a drive that
 * doesn't answer, so that what is there is never called missing.
 */
export async function findOnDisk(path: string): Promise<Stats | undefined> {
  await requireDrive(path);
  return stat(path).catch((error: unknown) => {
    if (isMissingFile(error)) return undefined;
    throw new ZarnError('无法读取该文件或文件夹，请检查它所在的磁盘和访问权限', 'UNREADABLE', { cause: error });
  });
}
