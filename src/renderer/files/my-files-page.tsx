/*
 * Draws the files page: a cloud tab and a local tab in one frame, a preview dock beside them, and
 * the dialogs and upload cards on top. Tab, folder trail, keyword and usage live in the browsing
 * store, so the components here read them through selectors and change them through `browsing`.
 * `usePageLife` copies the bridge's authorization state into the page store, where `Usage` reads
 * it, and hands it to `MyFilesPage` to decide whether uploading is possible. Files arrive by the
 * upload button or by a drop, and both lead to the uploads model.
 */
import { ArrowUp, RotateCw } from 'lucide-react';
import { type DragEvent, useEffect, useState } from 'react';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast, useToastStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';
import { PageFrame } from '../ui/page/page-frame.tsx';
import { PageTabs } from '../ui/page/page-tabs.tsx';
import { SearchField } from '../ui/page/search-field.tsx';
import { FilesDialogs } from './dialogs/files-dialogs.tsx';
import { formatCapacity } from './formats.ts';
import { authorize, browsing, isSignedOut, showDialog, useBrowsing, usePage } from './model/page.ts';
import { beforeClosing, resetPreviews, usePreviews } from './model/previews.ts';
import { uploadChosenFiles, uploadDroppedTargets } from './model/uploads.ts';
import { CloudTab, LocalTab } from './tabs.tsx';
import { UploadTaskCards } from './transfer-cards.tsx';
import styles from './files.module.css';

const Dock = lazyComponent(async () => (await import('./preview-dock.tsx')).FilePreviewDock);

const SEARCH_DELAY_MS = 300;
/** The second click of a double click on a folder meets an empty page, where it would select texts in the dock. */
const NO_SELECTION = { userSelect: 'none' } as const;
const TABS = [
  { id: 'cloud', label: '云空间' },
  { id: 'local', label: '本地文件' },
] as const;

export function MyFilesPage() {
  const tab = useBrowsing((state) => state.tab);
  // Undefined while the trail is empty. Together with the tab it forms the key of `Search`, so
  // either change mounts a new field.
  const folderId = useBrowsing((state) => state.trail.at(-1)?.id);
  const hasPreview = usePreviews((state) => state.previewTabs.length > 0);
  // The fullscreen flag counts only while a preview is open. Otherwise a flag left set would make
  // the page inert with nothing covering it.
  const isCovered = usePreviews((state) => state.dockFullscreen) && hasPreview;
  // Kept here rather than in the dock, which unmounts with its last preview, so a reopened dock
  // has the width the user chose.
  const [dockWidth, setDockWidth] = useState(560);
  const [isDropping, setDropping] = useState(false);
  const auth = usePageLife();
  const canWrite = tab === 'cloud' && !isSignedOut(auth);

  function refresh(): void {
    if (tab === 'local') void browsing.loadLocal();
    else if (auth?.phase === 'expired') authorize();
    else browsing.refreshCloud();
  }

  // Cancelling the event makes the page a drop target; without that the browser would not fire
  // `drop`. It is cancelled even where uploading is impossible, so that `drop` can tell the user
  // why.
  function hover(event: DragEvent): void {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    setDropping(canWrite);
  }

  function drop(event: DragEvent): void {
    if (!event.dataTransfer.types.includes('Files')) return;
    // Must come before the check below: a drop handled inside the dock still bubbles up here, and
    // the hint would otherwise stay.
    setDropping(false);
    // An editor in the dock has taken the files.
    if (event.isDefaultPrevented()) return;
    event.preventDefault();
    // The list is copied during the event because the browser empties it afterwards, while the
    // upload goes on asynchronously.
    if (canWrite) void uploadDroppedTargets([...event.dataTransfer.files]);
    else showToast(isSignedOut(auth) ? '请先登录云空间再上传' : '「本地文件」不支持上传，请切到「云空间」', 3000);
  }

  const actions = (
    <>
      {/* The key drops what was typed for another folder and is not searched yet. */}
      <Search key={`${tab} ${folderId}`} />
      {canWrite && <Button onClick={() => showDialog({ kind: 'new-folder' })}>新建文件夹</Button>}
      {canWrite && (
        <Button kind="primary" onClick={() => void uploadChosenFiles()} data-once>
          <ArrowUp />
          上传
        </Button>
      )}
    </>
  );
  // `dragleave` also fires when the pointer moves between children, so the hint goes only if the
  // element entered is outside the page. Leaving the window gives null, which `contains` answers
  // with false.
  return (
    <div
      className={styles.page}
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget as Node | null) || setDropping(false)
      }
      onDrop={drop}
    >
      <PageFrame
        title="我的文件"
        lead={<Usage />}
        actions={actions}
        style={NO_SELECTION}
        inert={isCovered}
        data-testid="files-page"
      >
        <PageTabs
          label="文件位置"
          tabs={TABS}
          value={tab}
          onChange={(next) => browsing.changeView({ tab: next, keyword: '', group: undefined })}
          actions={<IconButton icon={RotateCw} label="刷新" onClick={refresh} />}
        >
          {tab === 'cloud' ? <CloudTab /> : <LocalTab />}
        </PageTabs>
      </PageFrame>
      {hasPreview && <Dock width={dockWidth} onWidthChange={setDockWidth} />}
      {isDropping && <div className={styles.dropHint}>松开即可上传到当前文件夹</div>}
      <FilesDialogs />
      <UploadTaskCards />
    </div>
  );
}

function tellOrphans(paths: string[]): void {
  const text = '云空间里已找不到你修改过的文件，你的版本还在这台电脑上：';
  if (paths.length > 0) useToastStore.getState().showLastingToast([text, ...paths].join('\n'));
}

/** Loads the page, again after each authorization, and forgets its state when it is left. */
function usePageLife() {
  const auth = useBridgeValue(zarn.cloudFiles.getAuthorizeState, zarn.cloudFiles.onAuthorizeState);
  useEffect(() => {
    usePage.setState({ isOpen: true });
    browsing.refreshCloud();
    void browsing.loadLocal();
    // A failure is ignored: the page works without this notice.
    zarn.cloudFiles.takeOrphans().then(tellOrphans, () => undefined);
    return () => {
      usePage.setState({ isOpen: false, dialog: undefined, auth: undefined });
      browsing.reset();
      resetPreviews();
    };
  }, []);
  useEffect(() => {
    // Read before the store is overwritten. In the other order both states would be equal and
    // signing in would never reload the cloud.
    const wasSignedOut = isSignedOut(usePage.getState().auth);
    usePage.setState({ auth });
    if (wasSignedOut && !isSignedOut(auth)) browsing.refreshCloud();
  }, [auth]);
  return auth;
}

/**
 * `typed` holds text that is not applied yet; undefined means the field shows the store's keyword.
 * An empty string is a real value, so clearing the field also searches. Typing "a" and 100 ms
 * later "ab" cancels the first timer, and only "ab" is applied, 400 ms after the first key.
 */
function Search() {
  const keyword = useBrowsing((state) => state.keyword);
  const [typed, setTyped] = useState<string>();
  useEffect(() => {
    if (typed === undefined) return;
    const timer = setTimeout(() => {
      browsing.changeView({ keyword: typed });
      setTyped(undefined);
    }, SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  return <SearchField placeholder="搜索文件" value={typed ?? keyword} onChange={setTyped} />;
}

function Usage() {
  const usage = useBrowsing((state) => state.usage);
  const canSignOut = usePage((state) => state.auth?.phase === 'authorized');

  // If the bridge call rejects, neither reset runs, so the listing and previews stay, and the
  // button's handler shows the toast.
  async function signOut(): Promise<void> {
    await zarn.cloudFiles.signOut();
    browsing.reset();
    resetPreviews();
  }

  return (
    <span className={styles.usage}>
      {usage?.ok && (
        <>
          已用 {formatCapacity(usage.usedBytes)}，共 {formatCapacity(usage.totalBytes)}
          <button type="button" onClick={() => showDialog({ kind: 'offer', isFull: false })}>
            扩容
          </button>
        </>
      )}
      {canSignOut && (
        <button
          type="button"
          onClick={() => beforeClosing(() => void signOut().catch(() => showToast('退出失败，请重试')))}
        >
          退出云空间
        </button>
      )}
    </span>
  );
}
