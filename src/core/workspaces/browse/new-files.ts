import { lstat } from 'node:fs/promises';
import { realPath } from '#core/base';
import type { NewFile } from '#shared/files/files';
import { mapLimited } from '#shared/lib/async';
import type { FolderRules } from '../paths.ts';
import { scan } from './search.ts';

/** Each file needs a stat, so of a very large folder only the upper levels are searched. */
const MAX_ENTRIES = 10_000;
const STATS_AT_ONCE = 32;
/** Hidden files and folders, the backups of the editors, and files that programs remove when they are done. */
const PASSING = /(?:^|\/)\.|\.(?:tmp|temp|part|crdownload|\w+\.bak)$|~$/i;

/** Returns the files that were created since then, in the order of their creation. */
export async function findNewFiles(folders: FolderRules, root: string, since: number): Promise<NewFile[]> {
  const paths: string[] = [];
  await scan((await realPath(root)) + folders.path.sep, MAX_ENTRIES, ({ folder, name }) => {
    if (!PASSING.test(folder + name)) paths.push(folders.path.join(root, folder, name));
  });
  const files = await mapLimited(paths, STATS_AT_ONCE, async (path) => {
    // Not the time of the last change, which a copy may take over from the original.
    const createdAt = (await lstat(path).catch(() => undefined))?.birthtimeMs ?? 0;
    return { path, createdAt };
  });
  return files.filter(({ createdAt }) => createdAt >= since).sort((a, b) => a.createdAt - b.createdAt);
}
