import { mkdir } from 'node:fs/promises';
import { errorCode } from '#shared/lib/errors';
import { type FolderRules, formatTaskFolder } from './paths.ts';

const MAX_CANDIDATES = 60;

/**
 * Creates a folder for one task, named by the time. If the name is taken, tries the next second. `taken` are the folders
 * of other tasks, which may be missing at the moment.
 */
export async function createTaskFolder(root: string, folders: FolderRules, taken: readonly string[]): Promise<string> {
  const now = Date.now();
  for (let second = 0; second < MAX_CANDIDATES; second += 1) {
    const folder = folders.path.join(root, formatTaskFolder(now + second * 1000));
    if (taken.some((other) => folders.same(other, folder))) continue;
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new Error('任务目录分配失败：时间戳目录均被占用');
}
