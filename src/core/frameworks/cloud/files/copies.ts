import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { NAME_SUFFIX, splitFileName } from '#core/drive';

const SCAN_CAP = 20_000;

export interface CopyQuery {
  minMtimeMs?: number;
  expectedBytes?: number;
  /** In lower case. */
  excludePaths?: ReadonlySet<string>;
}

/** Returns the files with this name in any letter case, followed by the copies that the downloader numbered. */
export async function listCloudFileCopies(folders: readonly string[], fileName: string): Promise<string[]> {
  const wanted = fileName.trim().toLowerCase();
  if (!wanted) return [];
  const [stem, extension] = splitFileName(wanted);
  const exact: string[] = [];
  const numbered: string[] = [];
  let budget = SCAN_CAP;
  for (const folder of folders) {
    if (budget <= 0) break;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const files = entries.filter((entry) => entry.isFile()).slice(0, budget);
    budget -= files.length;
    for (const { name } of files) {
      const [ownStem, ownExtension] = splitFileName(name.toLowerCase());
      if (ownExtension !== extension || !ownStem.startsWith(stem)) continue;
      if (ownStem === stem) exact.push(join(folder, name));
      else if (NAME_SUFFIX.test(ownStem.slice(stem.length))) numbered.push(join(folder, name));
    }
  }
  return [...exact, ...numbered];
}

export async function findCloudFileCopy(folders: readonly string[], fileName: string, query: CopyQuery = {}) {
  for (const path of await listCloudFileCopies(folders, fileName)) {
    if (await matchesIdentity(path, query)) return path;
  }
  return null;
}

async function matchesIdentity(path: string, { minMtimeMs, expectedBytes, excludePaths }: CopyQuery) {
  if (excludePaths?.has(path.toLowerCase())) return false;
  if (minMtimeMs === undefined && expectedBytes === undefined) return true;
  const info = await stat(path).catch(() => undefined);
  return !!info?.isFile() && info.mtimeMs >= (minMtimeMs ?? 0) && info.size === (expectedBytes ?? info.size);
}
