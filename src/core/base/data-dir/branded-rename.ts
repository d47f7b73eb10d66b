/*
 * Renames the agent runtime's folders from their old name to the new one. The places to search are
 * listed first: the data directory, its user folders, the log folder and its day folders. Each is
 * then handled on its own, so a conflict or a busy folder is noted in the result while the rest go
 * on; other errors end the run. A renamed folder is no longer found under its old name, so a later
 * run picks up just what is left.
 */
import { existsSync } from 'node:fs';
import { readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { isBusyFsError, retryBusy } from '../files/busy.ts';

/** The previous and current names of the agent runtime's folders. */
const OLD_NAME = 'dovrin';
const NEW_NAME = 'rezuvevoviz';

const DAY_FOLDER = /^\d{4}-\d{2}-\d{2}$/;

export interface BrandedRenameResult {
  /** The new paths. */
  moved: string[];
  skipped: { oldPath: string; newPath: string; reason: 'conflict' | 'busy'; error?: string }[];
}

export async function migrateBrandedDataDirectories(dataDir: string): Promise<BrandedRenameResult> {
  const result: BrandedRenameResult = { moved: [], skipped: [] };
  for (const folder of await foldersToSearch(dataDir)) {
    const oldPath = join(folder, OLD_NAME);
    const newPath = join(folder, NEW_NAME);
    if (!existsSync(oldPath)) continue;
    // An existing target is left alone, and both folders stay in place.
    if (existsSync(newPath)) {
      result.skipped.push({ oldPath, newPath, reason: 'conflict' });
      continue;
    }
    try {
      await retryBusy(() => rename(oldPath, newPath));
      result.moved.push(newPath);
    } catch (error) {
      if (!isBusyFsError(error)) throw error;
      result.skipped.push({ oldPath, newPath, reason: 'busy', error: errorMessage(error) });
    }
  }
  return result;
}

async function foldersToSearch(dataDir: string): Promise<string[]> {
  const users = join(dataDir, 'users');
  const logs = join(dataDir, 'logs');
  const days = (await subfolders(logs)).filter((name) => DAY_FOLDER.test(name));
  return [
    dataDir,
    ...(await subfolders(users)).map((name) => join(users, name)),
    logs,
    ...days.map((name) => join(logs, name)),
  ];
}

/** Skips symlinks, which could point outside the data directory. */
async function subfolders(folder: string): Promise<string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  } catch (error) {
    // A new data directory may have no users or logs folder yet.
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
