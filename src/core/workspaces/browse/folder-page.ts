import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import type { FolderPage, PageOptions } from '#shared/files/files';
import { errorCode } from '#shared/lib/errors';
import { FirstInOrder, compareNames } from './order.ts';

const MAX_PAGE = 500;
/** Of a larger folder only the first names are shown. */
const MAX_CLASSIFY_ENTRIES = 5000;
/** Read in pieces, between which the core does its other work. */
const ENTRIES_AT_ONCE = 4096;

interface ListedEntry {
  name: string;
  kind: 'directory' | 'file';
}

interface FolderView<Entry> {
  isShown(entry: Dirent): boolean;
  /** Undefined for what is neither a folder nor a file. */
  kindOf(entry: Dirent): Promise<ListedEntry['kind'] | undefined>;
  /** Undefined when the entry has gone meanwhile. */
  describe(entry: ListedEntry): Promise<Entry | undefined>;
}

/** Folders before files, each in listing order, and only the wanted page of them looked at closely. */
export async function pageOf<Entry>(
  folder: string,
  { offset, limit }: PageOptions,
  { isShown, kindOf, describe }: FolderView<Entry>,
): Promise<FolderPage<Entry>> {
  const names = new FirstInOrder<Dirent>(MAX_CLASSIFY_ENTRIES, (a, b) => compareNames(a.name, b.name));
  for await (const entry of await opendir(folder, { bufferSize: ENTRIES_AT_ONCE })) {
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

export function clampLimit(limit: number | undefined, largest: number): number {
  return Math.min(Math.max(1, wholeNumber(limit, largest)), largest);
}

function wholeNumber(value: number | undefined, fallback: number): number {
  return Number.isFinite(value) ? Math.floor(value!) : fallback;
}

/** What a listing tells about a file; undefined when it has gone meanwhile. */
export async function fileFacts(path: string): Promise<{ size: number; modifiedAt?: string } | undefined> {
  try {
    return describeStats(await lstat(path));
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
};

export function friendlyError(error: unknown): string {
  return ERROR_TEXTS[errorCode(error) ?? ''] ?? '操作失败';
}
