import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DRIVE_NOT_ANSWERING } from '#core/base';
import type { FolderPage, PageOptions } from '#shared/files/files';
import { errorCode } from '#shared/lib/errors';
import { FirstInOrder, compareNames } from './order.ts';

const MAX_PAGE = 500;
/** Larger folders are truncated to this many entries. */
const MAX_CLASSIFY_ENTRIES = 5000;
/** Read in batches so that large folders don't block the event loop. */
const READ_BATCH_SIZE = 4096;

interface ListedEntry {
  name: string;
  kind: 'directory' | 'file';
}

interface FolderView<Entry> {
  isShown(entry: Dirent): boolean;
  /** Resolves to undefined for anything but a folder or a file. */
  kindOf(entry: Dirent): Promise<ListedEntry['kind'] | undefined>;
  /** Resolves to undefined if the entry no longer exists. */
  describe(entry: ListedEntry): Promise<Entry | undefined>;
}

/** Returns one page of a folder, sorted by name with folders first. Only that page's entries are described. */
export async function pageOf<Entry>(
  folder: string,
  { offset, limit }: PageOptions,
  { isShown, kindOf, describe }: FolderView<Entry>,
): Promise<FolderPage<Entry>> {
  const names = new FirstInOrder<Dirent>(MAX_CLASSIFY_ENTRIES, (a, b) => compareNames(a.name, b.name));
  for await (const entry of await opendir(folder, { bufferSize: READ_BATCH_SIZE })) {
    if (isShown(entry)) names.add(entry);
  }
  const classify = async (entry: Dirent) => ({ name: entry.name, kind: await kindOf(entry) });
  const classified = await Promise.all(names.take().map(classify));
  const ofKind = (kind: ListedEntry['kind']) => classified.filter((entry): entry is ListedEntry => entry.kind === kind);
  const ordered = [...ofKind('directory'), ...ofKind('file')];

  const start = Math.max(0, wholeNumber(offset, 0));
  const end = start + clampLimit(limit, MAX_PAGE);
  const page = ordered.slice(start, end);
  const entries = (await Promise.all(page.map(describe))).filter((entry) => entry !== undefined);
  const isMore = names.hasMore || end < ordered.length;
  return isMore ? { ok: true, entries, nextOffset: start + page.length, truncated: true } : { ok: true, entries };
}

type PlainEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory'>;

/**
 * Returns the entry with its real type, and undefined for a symlink. The type in a folder's listing can be wrong on
 * Windows: what a cloud drive has synced is listed as symlinks, and a link to a folder may be listed as a folder.
 */
export async function withoutLink({ name }: Pick<Dirent, 'name'>, folder: string): Promise<PlainEntry | undefined> {
  const stats = await lstat(join(folder, name)).catch(() => undefined);
  return stats && !stats.isSymbolicLink() ? Object.assign(stats, { name }) : undefined;
}

/** Reads a folder, leaving out its symlinks. */
export async function readWithoutLinks(folder: string): Promise<PlainEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (!entries.some((entry) => entry.isSymbolicLink())) return entries;
  const checked = await Promise.all(
    entries.map((entry) => (entry.isSymbolicLink() ? withoutLink(entry, folder) : entry)),
  );
  return checked.filter((entry) => entry !== undefined);
}

export function clampLimit(limit: number | undefined, largest: number): number {
  return Math.min(Math.max(1, wholeNumber(limit, largest)), largest);
}

function wholeNumber(value: number | undefined, fallback: number): number {
  return Number.isFinite(value) ? Math.floor(value!) : fallback;
}

/** Resolves to undefined if the file no longer exists. */
export async function fileFacts(path: string): Promise<{ size: number; modifiedAt?: string } | undefined> {
  try {
    return describeStats(await stat(path));
  } catch {
    return undefined;
  }
}

export function describeStats({ size, mtimeMs, mtime }: Stats): { size: number; modifiedAt?: string } {
  return { size, ...(Number.isFinite(mtimeMs) && { modifiedAt: mtime.toISOString() }) };
}

const ERROR_TEXTS: Record<string, string> = {
  ENOENT: '文件或文件夹不存在',
  EACCES: '没有权限访问',
  EPERM: '没有权限访问',
  EBUSY: '文件被占用，请稍后重试',
  EEXIST: '同名文件已存在',
  ENOTEMPTY: '文件夹不为空',
  TIMEOUT: DRIVE_NOT_ANSWERING,
};

export function friendlyError(error: unknown): string {
  return ERROR_TEXTS[errorCode(error) ?? ''] ?? '操作失败';
}
