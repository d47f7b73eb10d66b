import { useEffect, useRef, useState } from 'react';
import type { LocalListing } from '#shared/files/files';
import { zarn } from '../bridge/zarn.ts';

/** Stands for the list of drives. */
export const DRIVES = '';

export type Entry = Extract<LocalListing, { ok: true }>['entries'][number];

interface Folder {
  path: string;
  entries: Entry[];
  isTruncated?: boolean;
  error?: string;
}

export function parentOf(path: string): string {
  const isPosix = path.startsWith('/');
  const parent = isPosix ? /^(.*\/)[^/]+\/*$/.exec(path)?.[1] : /^(.*[\\/])[^\\/]+[\\/]*$/.exec(path)?.[1];
  if (!parent) return DRIVES;
  // A root keeps its separator.
  return /^(\/|[a-z]:[\\/])$/i.test(parent) ? parent : parent.slice(0, -1);
}

async function readFolder(path: string): Promise<Folder> {
  const entries: Entry[] = [];
  for (let offset = 0; ;) {
    const listing = await (path === DRIVES ? zarn.localFs.listDrives() : zarn.localFs.listDirectory(path, { offset }));
    if (!listing.ok) return { path, entries: [], error: listing.error };
    entries.push(...listing.entries);
    const { nextOffset = offset, truncated } = listing;
    if (nextOffset <= offset) return { path, entries, isTruncated: truncated };
    offset = nextOffset;
  }
}

export async function isFile(path: string): Promise<boolean> {
  const { entries } = await readFolder(parentOf(path)).catch(() => ({ entries: [] }));
  return entries.some((entry) => entry.kind === 'file' && entry.path === path);
}

/** The folder that the picker shows. It begins at the nearest folder to `startPath` that can be read. */
export function useFolder(startPath: string) {
  const [folder, setFolder] = useState<Folder>();
  const [wanted, setWanted] = useState({ path: startPath });
  const hasOpened = useRef(false);

  useEffect(() => {
    const { path } = wanted;
    let isCurrent = true;
    const show = (read: Folder) => {
      if (!isCurrent) return;
      if (read.error && !hasOpened.current && path !== DRIVES) return setWanted({ path: parentOf(path) });
      hasOpened.current = true;
      setFolder(read);
    };
    readFolder(path).then(show, () => show({ path, entries: [], error: '无法读取这个文件夹，请重试' }));
    return () => {
      isCurrent = false;
    };
  }, [wanted]);

  return { folder, isLoading: folder?.path !== wanted.path, open: (path: string) => setWanted({ path }) };
}
