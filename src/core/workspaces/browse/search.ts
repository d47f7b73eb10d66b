import { lstat } from 'node:fs';
import { promisify } from 'node:util';
import { realPath } from '#core/base';
import type { FileSearchResult, FoundFile } from '#shared/files/files';
import { mapLimited } from '#shared/lib/async';
import { searchText } from '#shared/lib/search-text';
import type { FolderRules } from '../paths.ts';
import { clampLimit, fileFacts, friendlyError, readWithoutLinks } from './folder-page.ts';
import { FirstInOrder, compareNames } from './order.ts';
import { SKIP_DIR_NAMES } from './workspace-directory.ts';

const DEFAULT_SEARCH_LIMIT = 100;
const MAX_SEARCH_SCAN_ENTRIES = 500_000;
/** Lower than the search limit because each file needs a stat, which costs ten times as much as listing it. */
const MAX_RECENT_SCAN_ENTRIES = 10_000;
const MAX_SEARCH_DEPTH = 24;
/** More doesn't help, as there are few file threads, and all other file access would wait in the same queue. */
const CONCURRENCY = 32;
/** An office program keeps such a file beside each document that it has open. */
const OWNER_FILE = /^(?:~\$|\.~lock\.)/;

interface Hit {
  name: string;
  /** Relative to the root, with a trailing "/" after each segment. */
  folder: string;
  depth: number;
}

/**
 * Returns files whose name contains the query, best match first, or the most recent files for an empty query. A query with
 * a slash is looked for in the path, because many files may share a name.
 */
export async function searchWorkspaceFiles(
  folders: FolderRules,
  root: string,
  query: string,
  options: { limit?: number } = {},
): Promise<FileSearchResult> {
  const limit = clampLimit(options.limit, DEFAULT_SEARCH_LIMIT);
  const wanted = searchText(query.trim()).replaceAll(folders.path.sep, '/');
  const toFound = ({ name, folder }: Hit): FoundFile => ({
    name,
    relativePath: folder + name,
    path: folders.path.join(root, folder, name),
  });
  try {
    const realRoot = (await realPath(root)) + folders.path.sep;
    return wanted ? await findNamed(realRoot, wanted, limit, toFound) : await findLatest(realRoot, limit, toFound);
  } catch (error) {
    return { ok: false, error: friendlyError(error) };
  }
}

type ToFound = (hit: Hit) => FoundFile;

async function findNamed(root: string, wanted: string, limit: number, toFound: ToFound): Promise<FileSearchResult> {
  const begins = ({ name }: Hit) => Number(searchText(name).startsWith(wanted));
  const best = new FirstInOrder<Hit>(
    limit,
    (a, b) =>
      begins(b) - begins(a) || a.depth - b.depth || compareNames(a.folder, b.folder) || compareNames(a.name, b.name),
  );
  const isPath = wanted.includes('/');
  const isWhole = await scan(root, MAX_SEARCH_SCAN_ENTRIES, (hit) => {
    const text = isPath ? hit.folder + hit.name : hit.name;
    if (searchText(text).includes(wanted)) best.add(hit);
  });
  const entries = best.take().map(toFound);
  return isWhole && !best.hasMore ? { ok: true, entries } : { ok: true, entries, truncated: true };
}

const readStats = promisify(lstat);

async function findLatest(root: string, limit: number, toFound: ToFound): Promise<FileSearchResult> {
  const hits: Hit[] = [];
  const isWhole = await scan(root, MAX_RECENT_SCAN_ENTRIES, (hit) => hits.push(hit));
  const timeOf = ({ folder, name }: Hit) =>
    readStats(root + folder + name).then(
      ({ mtimeMs }) => mtimeMs || 0,
      () => 0,
    );
  const times = await mapLimited(hits, CONCURRENCY, timeOf);
  const latest = new FirstInOrder<{ hit: Hit; time: number }>(limit, (a, b) => b.time - a.time);
  hits.forEach((hit, index) => latest.add({ hit, time: times[index]! }));
  const entries = await Promise.all(
    latest.take().map(async ({ hit }) => ({ ...toFound(hit), ...(await fileFacts(root + hit.folder + hit.name)) })),
  );
  return isWhole ? { ok: true, entries } : { ok: true, entries, truncated: true };
}

/**
 * Visits files breadth first and resolves to false if `maxEntries` was exceeded. Never follows symlinks, so it stays
 * inside the root.
 */
export async function scan(root: string, maxEntries: number, visit: (hit: Hit) => void): Promise<boolean> {
  let seen = 0;
  let level = [''];
  for (let depth = 0; depth < MAX_SEARCH_DEPTH && level.length > 0; depth += 1) {
    const next: string[] = [];
    for (let start = 0; start < level.length; start += CONCURRENCY) {
      const batch = level.slice(start, start + CONCURRENCY);
      // Skip unreadable folders instead of failing the scan.
      const read = (folder: string) => readWithoutLinks(root + folder).catch(() => []);
      for (const [index, entries] of (await Promise.all(batch.map(read))).entries()) {
        const folder = batch[index]!;
        for (const entry of entries) {
          const { name } = entry;
          if (SKIP_DIR_NAMES.has(name) || OWNER_FILE.test(name)) continue;
          seen += 1;
          if (seen > maxEntries) return false;
          if (entry.isFile()) visit({ name, folder, depth });
          else if (entry.isDirectory()) next.push(`${folder}${name}/`);
        }
      }
    }
    level = next.sort(compareNames);
  }
  return true;
}
