/*
 * Shows the files of a workspace as a tree beside a preview of the selected file.
 * `ProjectFilesPane` decides when a change of conversation or workspace calls for a fresh view,
 * and `ProjectView` holds the tree, the selection and the width of the columns. `Entries` draws
 * one folder and calls itself for each expanded folder in it. A click on a file goes up to
 * `select`, which changes the tree's selection and moves the focus if a key was used.
 */
import { ChevronLeft, ChevronRight, Folder, FolderOpen, RotateCw } from 'lucide-react';
import { Fragment, type MouseEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { joinWorkspaceRelativePath } from '#shared/files/preview-targets';
import { visibleText } from '#shared/lib/visible-text';
import { FileTypeIcon } from '../../artifacts/file-type-icon.tsx';
import { type DockPaneProps, useFileReloadToken } from '../../dock/index.ts';
import { FilePreviewPane } from '../../previews/file-preview-pane.tsx';
import { openOutside } from '../../previews/open-outside.ts';
import { PreviewPlaceholder } from '../../previews/preview-placeholder.tsx';
import { useAnnouncement } from '../../ui/announce.ts';
import { FileName } from '../../ui/file-name.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { useColumnResize } from '../../ui/use-column-resize.ts';
import { dirNameFromHostPath, projectPaneIdentity, shouldResetProjectPaneView } from './project-identity.ts';
import { type ProjectTree, useProjectTree } from './use-project-tree.ts';
import styles from './project-files-pane.module.css';

const TREE_WIDTH = { initial: 200, min: 140, max: 420, reserved: 180 };

/**
 * React reads the number as pixels: depth 0 gives 8, and depth 2 gives 8 + 2 * 14 = 36.
 */
const indentOf = (depth: number) => ({ paddingLeft: 8 + depth * 14 });

export function ProjectFilesPane(props: DockPaneProps) {
  const { conversationId, workspaceId, workspace } = props.ctx;
  const identity = projectPaneIdentity(conversationId, workspaceId);
  // `key` counts the resets. It is the React key of the view below, so a higher number discards
  // the view with all its state.
  const [view, setView] = useState({ identity, key: 0 });
  // Setting state while rendering makes React render again before it draws the children, so the
  // old view doesn't flash up. An empty identity is ignored, and the last known one stays for the
  // next comparison.
  if (identity && identity !== view.identity) {
    // `Number` turns the answer into 1 or 0. With 0 the new identity is stored, but the view and
    // its selection live on.
    setView({ identity, key: view.key + Number(shouldResetProjectPaneView(view.identity, identity)) });
  }

  if (workspace.unavailableReason)
    return <PreviewPlaceholder title="工作空间不可用" hint={workspace.unavailableReason} />;
  return <ProjectView key={view.key} {...props} />;
}

function ProjectView({ tabId, payload, active, ctx }: DockPaneProps) {
  const { conversationId, workspaceId, hostPath } = ctx;
  const tree = useProjectTree({ workspaceId, conversationId }, payload, active);
  // Undefined while no file is selected. It is also the key of the preview, so each file starts
  // with a fresh one.
  const path = tree.selected && joinWorkspaceRelativePath(hostPath, tree.selected);
  const reloadToken = useFileReloadToken(tabId, path);
  const { width, isResizing, splitter } = useColumnResize(TREE_WIDTH);
  useAnnouncement(tree.selected && `已打开 ${tree.selected.split('/').at(-1)}`);
  const view = useRef<HTMLDivElement>(null);
  // For a workspace folder "shop" and the selection "src/a.ts", this is "shop", "src", "a.ts".
  // `pop` then takes "a.ts" as the name and leaves the folders. Without a selection, the name is
  // "shop" and no folders are left to show.
  const place = [dirNameFromHostPath(hostPath), ...(tree.selected?.split('/') ?? [])];
  const name = place.pop()!;

  /** In a narrow pane, the list and the file hide each other, and with them the control that a key has pressed. */
  function select(file: string | undefined, { detail }: MouseEvent): void {
    // Must be read before the selection changes, as going back to the list removes the mark from
    // the row.
    const row = view.current!.querySelector<HTMLElement>('[aria-current="true"]');
    // Draws at once, so that the control to be focused is already there and visible.
    flushSync(() => tree.select(file));
    // A click made by Enter or Space has a `detail` of 0, and one made by the mouse counts from 1.
    // After a file is opened, the first button of the view is the one that leads back.
    const isByKey = detail === 0;
    if (isByKey) (file ? view.current!.querySelector<HTMLElement>('button') : row)?.focus();
  }

  return (
    <div ref={view} className={styles.view} data-has-file={tree.selected !== undefined}>
      <div className={styles.toolbar}>
        {tree.selected && (
          <div className={styles.back}>
            <IconButton icon={ChevronLeft} label="返回文件列表" onClick={(event) => select(undefined, event)} />
          </div>
        )}
        <div className={styles.place} title={visibleText(path || hostPath || '')}>
          {place.length > 0 && (
            <span className={styles.folders}>
              <FileName name={`${place.join(' / ')} / `} />
            </span>
          )}
          <FileName name={name} />
        </div>
        <IconButton icon={RotateCw} label="刷新" onClick={tree.refresh} />
        <IconButton
          icon={FolderOpen}
          label="在文件管理器中打开"
          onClick={() => void openOutside({ path: hostPath, workspaceId, conversationId })}
        />
      </div>
      <div className={styles.body} data-resizing={isResizing}>
        <div className={styles.tree} style={{ width }} data-own-keys={false} data-testid="project-tree">
          <Entries tree={tree} folder="" depth={0} onSelect={select} />
        </div>
        <div className={styles.splitter} {...splitter} />
        <div className={styles.preview}>
          <FilePreviewPane
            key={path}
            path={path}
            workspaceId={workspaceId}
            conversationId={conversationId}
            active={active}
            reloadToken={reloadToken}
          />
        </div>
      </div>
    </div>
  );
}

interface EntriesProps {
  tree: ProjectTree;
  /**
   * Relative to the workspace. An empty string is its root.
   */
  folder: string;
  depth: number;
  /**
   * The event is passed along because `select` reads from it whether a key was used.
   */
  onSelect(file: string, event: MouseEvent): void;
}

/**
 * Only expanded folders get an `Entries` of their own, so the contents of closed ones are not
 * asked for here.
 */
function Entries({ tree, folder, depth, onSelect }: EntriesProps) {
  const { entries, truncated, loading, error } = tree.snapshotOf(folder);
  const hint = (text: string, isError = false) => (
    <p className={styles.hint} style={indentOf(depth)} role={isError ? 'alert' : undefined}>
      {text}
    </p>
  );
  // At most one of the three hints appears: loading comes before an error, and an error before
  // "empty". Entries that the snapshot already holds are listed below it all the same.
  return (
    <>
      {loading ? hint('加载中…') : error ? hint(error, true) : entries.length === 0 && hint('（空目录）')}
      {entries.map(({ name, kind, relativePath }) => {
        const isFolder = kind === 'directory';
        // Undefined for a file, which leaves out `aria-expanded`, so a screen reader doesn't
        // announce the file as something that can be opened out.
        const isExpanded = isFolder ? tree.expanded.has(relativePath) : undefined;
        // A file is indented one step more than a folder beside it, 22 against 8 pixels at depth
        // 0, because it has no chevron to fill that space.
        return (
          <Fragment key={relativePath}>
            <button
              type="button"
              className={styles.row}
              style={indentOf(isFolder ? depth : depth + 1)}
              title={visibleText(relativePath)}
              aria-expanded={isExpanded}
              aria-current={relativePath === tree.selected}
              onClick={(event) => (isFolder ? tree.toggleDir(relativePath) : onSelect(relativePath, event))}
            >
              {isFolder && <ChevronRight className={styles.chevron} />}
              {isFolder ? <Folder /> : <FileTypeIcon name={name} />}
              <FileName name={name} />
            </button>
            {isExpanded && <Entries tree={tree} folder={relativePath} depth={depth + 1} onSelect={onSelect} />}
          </Fragment>
        );
      })}
      {truncated && hint('目录条目较多，仅展示前 500 项')}
    </>
  );
}
