import { useEffect, useEffectEvent, useState } from 'react';
import type { FolderOwner } from '#shared/bridge/files';
import type { DirectoryListing } from '#shared/files/files';
import { zarn } from '../../bridge/zarn.ts';
import { type ChatRun, isRunActive } from '../../chat-model/run.ts';
import { dockTabPayloadString, type DockTabPayload } from '../../dock/pane.ts';
import { useAppStore } from '../../store/index.ts';

interface FolderSnapshot {
  entries: Extract<DirectoryListing, { ok: true }>['entries'];
  truncated: boolean;
  loading: boolean;
  error?: string;
}

const EMPTY_SNAPSHOT: FolderSnapshot = { entries: [], truncated: false, loading: false };

export type ProjectTree = ReturnType<typeof useProjectTree>;

/** Paths are relative to the workspace, and the root is "". The path of each new `payload` is revealed. */
export function useProjectTree(owner: FolderOwner, payload: DockTabPayload, isVisible: boolean) {
  const [snapshots, setSnapshots] = useState<ReadonlyMap<string, FolderSnapshot>>(new Map());
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [selected, select] = useState<string>();

  function load(relativePath: string): void {
    setSnapshots((all) =>
      new Map(all).set(relativePath, { ...(all.get(relativePath) ?? EMPTY_SNAPSHOT), loading: true }),
    );
    void read(relativePath);
  }

  async function read(relativePath: string): Promise<FolderSnapshot> {
    const listing = await zarn.workspaces.listDirectory({ ...owner, relativePath }).catch(() => undefined);
    const snapshot = listing?.ok
      ? { entries: listing.entries, truncated: listing.truncated ?? false, loading: false }
      : { ...EMPTY_SNAPSHOT, error: listing?.error ?? '读取目录失败' };
    setSnapshots((all) => new Map(all).set(relativePath, snapshot));
    return snapshot;
  }

  const expand = (folder: string) => setExpanded((folders) => new Set(folders).add(folder));

  function toggleDir(folder: string): void {
    if (expanded.has(folder)) return setExpanded(new Set([...expanded].filter((each) => each !== folder)));
    expand(folder);
    const { loading, entries } = snapshots.get(folder) ?? EMPTY_SNAPSHOT;
    if (!loading && entries.length === 0) load(folder);
  }

  function rereadWith(readFolder: (folder: string) => unknown): void {
    // Collapsed folders are read again when they are next expanded.
    setSnapshots((all) => new Map([...all].filter(([folder]) => !folder || expanded.has(folder))));
    for (const folder of ['', ...expanded]) readFolder(folder);
  }

  // A turn of any task, or the user in a terminal or another program, may have changed the files. The tree stays as it is
  // while it is read.
  const reread = useEffectEvent(() => rereadWith(read));
  useEffect(() => {
    if (!isVisible) return;
    // oxlint-disable-next-line react/set-state-in-effect -- What is shown changes only after a listing has arrived.
    reread();
    const onFocus = () => reread();
    window.addEventListener('focus', onFocus);
    const stop = useAppStore.subscribe(({ runs }, previous) => {
      const hasEnded = ([id, run]: [string, ChatRun]) => isRunActive(run) && !isRunActive(runs[id]);
      if (runs !== previous.runs && Object.entries(previous.runs).some(hasEnded)) reread();
    });
    return () => {
      window.removeEventListener('focus', onFocus);
      stop();
    };
  }, [isVisible]);

  const reveal = useEffectEvent(async (path: string) => {
    let folder = await read('');
    for (const name of path.split('/').filter(Boolean)) {
      // A link may spell the name in other letter case.
      const entry =
        folder.entries.find((each) => each.name === name) ??
        folder.entries.find((each) => each.name.toLowerCase() === name.toLowerCase());
      // A hidden file is in no listing, but can still be previewed.
      if (entry?.kind !== 'directory') return select(entry?.relativePath ?? path);
      expand(entry.relativePath);
      folder = await read(entry.relativePath);
    }
  });
  // oxlint-disable-next-line react/set-state-in-effect -- The state changes only after a listing has arrived.
  useEffect(() => void reveal(dockTabPayloadString(payload, 'path') ?? ''), [payload]);

  const snapshotOf = (folder: string) => snapshots.get(folder) ?? { ...EMPTY_SNAPSHOT, loading: true };
  return { snapshotOf, expanded, selected, select, toggleDir, refresh: () => rereadWith(load) };
}
