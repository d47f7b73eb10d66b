import { ChevronDown, CloudOff, FolderOpen, SearchX } from 'lucide-react';
import { type ReactNode, useEffect, useMemo } from 'react';
import { findNamed } from '#shared/chat/search';
import { type CloudDriveAuthState, type CloudFileListPage, DRIVE_UPLOAD_FOLDER_NAME } from '#shared/drive/files';
import { useAppStore } from '../store/index.ts';
import { projectNames } from '../store/workspace-choice.ts';
import { Button } from '../ui/button.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { EmptyState, FailedState, LoadingState } from '../ui/page/page-state.tsx';
import { Crumbs } from './crumbs.tsx';
import {
  type FilesPageEntry,
  sortCloudEntriesByUpdatedAt,
  TYPE_GROUP_KEYS,
  TYPE_GROUPS,
  typeGroupOf,
} from './entries.ts';
import { useEntryActions } from './entry-actions.ts';
import { FileTable } from './file-table.tsx';
import { authorize, browsing, useBrowsing, usePage } from './model/page.ts';
import { useScrollPaging } from './use-scroll-paging.ts';
import styles from './files.module.css';

const INDEXING_POLL_MS = 1500;
const AUTHORIZE_FIRST = '授权后即可使用云空间';

export function CloudTab() {
  const { trail, result, direction, group, keyword, isLoadingMore, filterNote } = useBrowsing();
  const auth = usePage((state) => state.auth);
  const rows = useMemo(() => {
    // The drive has no filter for "other".
    const entries = result?.entries.filter((entry) => group !== 'other' || typeGroupOf(entry) === group) ?? [];
    return sortCloudEntriesByUpdatedAt(entries, direction, trail.length === 1 ? DRIVE_UPLOAD_FOLDER_NAME : '');
  }, [result, group, direction, trail]);
  useScrollPaging(
    browsing.loadMore,
    useBrowsing(({ isLoading }) => !isLoading && result),
  );

  const reason = whyAuthorize(auth, result);
  if (reason !== undefined) {
    const action = (
      <Button kind="primary" onClick={authorize}>
        扫码授权
      </Button>
    );
    return <EmptyState icon={CloudOff} text={reason} action={action} />;
  }
  return (
    <>
      <Toolbar rows={rows}>
        <Crumbs label="当前位置" trail={trail} onChange={browsing.openFolder} />
      </Toolbar>
      {filterNote && <p className={styles.note}>{filterNote}</p>}
      {!result && <LoadingState />}
      {result?.ok === false && <FailedState text={result.error || '云空间读取失败'} onRetry={browsing.refreshCloud} />}
      {rows.length > 0 && <FileTable rows={rows} />}
      {result?.ok && rows.length === 0 && (
        <NoFiles
          isFiltered={!!(keyword || group)}
          searched="只查找了当前文件夹，不包括子文件夹"
          text="这个文件夹是空的"
          hint="把文件或文件夹拖到这里即可上传"
        />
      )}
      {result?.nextCursor && <LoadMore busy={isLoadingMore} />}
    </>
  );
}

/** Returns undefined if the user need not authorize the drive, or if that wouldn't help. */
function whyAuthorize(auth: CloudDriveAuthState | undefined, listed: CloudFileListPage | undefined) {
  const failure = listed?.ok === false ? (listed.error ?? '') : undefined;
  if (!auth?.configured || (failure !== undefined && !listed?.authFailed)) return undefined;
  if (auth.phase === 'expired') return auth.message ?? AUTHORIZE_FIRST;
  if (auth.phase === 'authorized') return failure;
  return listed?.ok ? undefined : AUTHORIZE_FIRST;
}

/** Scrolling doesn't always load more: a slow drag of the scroll bar, for one, may end at the last row. */
function LoadMore({ busy }: { busy?: boolean }) {
  return (
    <div className={styles.more}>
      <Button small disabled={busy} onClick={() => void browsing.loadMore()}>
        {busy ? '加载中…' : '加载更多'}
      </Button>
    </div>
  );
}

export function LocalTab() {
  const { local, keyword, group, localVisibleCount } = useBrowsing();
  const workspaces = useAppStore((state) => state.workspaces);
  const matches = useMemo(() => {
    const entries = local?.ok ? local.entries.filter((entry) => !group || typeGroupOf(entry) === group) : [];
    const projects = projectNames(workspaces);
    // Many projects have a file of the same name.
    return findNamed(entries, keyword, ({ name, workspaceId }) => ({ name, project: projects.get(workspaceId) }));
  }, [local, keyword, group, workspaces]);
  const rows = useMemo(() => matches.slice(0, localVisibleCount), [matches, localVisibleCount]);
  useScrollPaging(browsing.loadMore, rows);

  const indexing = local?.ok && local.indexing?.active ? local.indexing : undefined;
  useEffect(() => {
    if (!indexing) return;
    const timer = setTimeout(() => void browsing.loadLocal(), INDEXING_POLL_MS);
    return () => clearTimeout(timer);
  }, [indexing]);

  if (!local) return <LoadingState />;
  if (!local.ok) return <FailedState text={local.error} onRetry={() => void browsing.loadLocal()} />;
  // The total is only known once the conversations are listed.
  const progress = indexing?.total ? `（${indexing.scanned}/${indexing.total}）` : '';
  const count = `${local.truncated ? '只列出了最近的' : '共'} ${local.entries.length} 个`;
  return (
    <>
      <Toolbar rows={matches}>
        <span>{indexing ? `正在整理对话里的文件${progress}…` : `任务生成的文件，${count}`}</span>
      </Toolbar>
      {rows.length > 0 && <FileTable rows={rows} all={matches} />}
      {rows.length === 0 && indexing && <LoadingState />}
      {rows.length === 0 && !indexing && (
        <NoFiles
          isFiltered={!!(keyword || group)}
          searched="换个关键词或类型试试"
          text="还没有本地文件"
          hint="任务生成的文件会出现在这里"
        />
      )}
      {rows.length < matches.length && <LoadMore />}
    </>
  );
}

interface NoFilesProps {
  isFiltered: boolean;
  /** The hint while the list is filtered. */
  searched: string;
  text: string;
  hint: string;
}

function NoFiles({ isFiltered, searched, ...texts }: NoFilesProps) {
  return isFiltered ? (
    <EmptyState icon={SearchX} text="没有匹配的文件" hint={searched} />
  ) : (
    <EmptyState icon={FolderOpen} {...texts} />
  );
}

/** Shows the actions for the selected rows or, without a selection, the type filter. */
function Toolbar({ rows, children }: { rows: FilesPageEntry[]; children: ReactNode }) {
  const { selection, group } = useBrowsing();
  const selected = selection.size > 0 ? rows.filter(({ id }) => selection.has(id)) : [];
  const actions = useEntryActions(selected);
  if (selected.length > 0) {
    return (
      <div className={styles.toolbar} role="toolbar" aria-label="所选文件">
        <span>已选 {selected.length} 项</span>
        {actions.map(({ label, run }) => (
          <Button key={label} small onClick={run}>
            {label}
          </Button>
        ))}
      </div>
    );
  }
  const labelOf = (key: typeof group) => (key ? TYPE_GROUPS[key].label : '全部类型');
  return (
    <div className={styles.toolbar}>
      {children}
      <Menu
        align="end"
        trigger={
          <Button small>
            {labelOf(group)}
            <ChevronDown />
          </Button>
        }
      >
        {[undefined, ...TYPE_GROUP_KEYS].map((key) => (
          <MenuItem key={key ?? ''} checked={key === group} onSelect={() => browsing.changeView({ group: key })}>
            {labelOf(key)}
          </MenuItem>
        ))}
      </Menu>
    </div>
  );
}
