import { create } from 'zustand';
import { explainFailure } from '#shared/drive/errors';
import { DRIVE_COPY_MAY_BE_OLD } from '#shared/drive/texts';
import { previewKind } from '#shared/files/preview-kinds';
import { fileExtension, normalizePreviewUrl } from '#shared/files/preview-paths';
import { reportFilePreviewAction } from '../../analytics/index.ts';
import { zarn } from '../../bridge/zarn.ts';
import { dockRegistry } from '../../dock/index.ts';
import { PAGE_TAB_PREFIX } from '../../dock/pane.ts';
import { DOCK_FILES_PLUGIN_ID } from '../../dock/plugins/registry.ts';
import type { OpenPath } from '../../previews/markdown/open-link.ts';
import { openIfOutside } from '../../previews/open-outside.ts';
import { showToast, useAppStore } from '../../store/index.ts';
import { passOn, settleUnsavedFiles, useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { cancelPreviewDownload, downloadCloudFileWithProgress, warnToast } from '../../transfers/index.ts';
import { watchTyping } from '../../ui/use-typing-pause.ts';
import type { FilesPageEntry } from '../entries.ts';
import { askAboutOtherVersion } from '../overwrite-question.tsx';
import { browsing, useBrowsing } from './page.ts';
import { saveBackToCloud, uploadToCloud } from './uploads.ts';

export interface PreviewTarget {
  entry: FilesPageEntry;
  localPath: string;
  /** The dock plug-in that shows the file. */
  pluginId: string;
  /** Set for a web page. */
  webUrl?: string;
  /** The folder that a cloud file came from, and into which it is saved back. */
  cloudParentId?: string;
  /** The copy has changes that the cloud lacks, and the cloud has others. */
  changedInDrive?: boolean;
}

export interface PreviewState {
  previewTabs: PreviewTarget[];
  activePreviewId: string;
  dockFullscreen: boolean;
  /** The question about the changes of tabs that are about to close. */
  closing?: { tabIds: string[]; proceed(): void };
}

/** For what the user would otherwise overlook. */
const LONG_TOAST_MS = 6000;

const CLOSED = { previewTabs: [], activePreviewId: '', dockFullscreen: false, closing: undefined };

export const usePreviews = create<PreviewState>(() => CLOSED);
const { getState: get, setState: set } = usePreviews;
/** The requests for copies of cloud files that are being downloaded, by entry id. */
const preparing = new Map<string, object>();

export const previewTabId = (entryId: string) => `${PAGE_TAB_PREFIX}${entryId}`;
/** Holds the changes that the cloud lacks, apart from those that aren't saved at all. */
export const cloudTabId = (entryId: string) => `${previewTabId(entryId)}:cloud`;

/** Runs `proceed` once the unsaved changes of all tabs, or of the one entry's tab, are saved or given up. */
export function beforeClosing(proceed: () => void, entryId?: string): void {
  const entryIds = entryId ? [entryId] : get().previewTabs.map(({ entry }) => entry.id);
  const tabIds = entryIds
    .flatMap((id) => [previewTabId(id), cloudTabId(id)])
    .filter((id) => id in useUnsavedTabs.getState());
  if (tabIds.length > 0) set({ closing: { tabIds, proceed } });
  else proceed();
}

/** Call it before cloud files are downloaded, which gives what the user has saved in their copies. */
export async function settleCloudFiles(entries: readonly Pick<FilesPageEntry, 'id'>[]): Promise<boolean> {
  const opened = get().previewTabs.filter(({ entry }) => entries.some(({ id }) => id === entry.id));
  return (await settleUnsavedFiles(opened.map(({ localPath }) => localPath))) !== undefined;
}

export const closeDock = () => set(CLOSED);

/** For when the page is left. */
export function resetPreviews(): void {
  for (const id of preparing.keys()) cancelPreview(id);
  set(CLOSED);
}

type CloudCopy = Pick<PreviewTarget, 'cloudParentId' | 'changedInDrive'>;

function openPreviewTab(entry: FilesPageEntry, localPath: string, copy: CloudCopy = {}): void {
  const webUrl = previewKind(localPath) === 'browser' ? normalizePreviewUrl(localPath) : undefined;
  const pluginId =
    webUrl && dockRegistry.getDockPlugin('browser')
      ? 'browser'
      : (dockRegistry.resolveFileHandlerPluginId(fileExtension(localPath)) ?? DOCK_FILES_PLUGIN_ID);
  const target: PreviewTarget = { entry, localPath, pluginId, webUrl, ...copy };
  const { previewTabs } = get();
  const keyOf = (path: string) => dockRegistry.getDockPlugin(pluginId)?.dedupKey?.({ path }) ?? path;
  const sameFile = previewTabs.find((tab) => keyOf(tab.localPath) === keyOf(localPath));
  // The file was opened through a link or from its row before. Two editors would overwrite each other's changes.
  if (sameFile && sameFile.entry.id !== entry.id) return set({ activePreviewId: sameFile.entry.id });
  const isOpen = previewTabs.some((tab) => tab.entry.id === entry.id);
  set({
    activePreviewId: entry.id,
    previewTabs: isOpen
      ? previewTabs.map((tab) => (tab.entry.id === entry.id ? target : tab))
      : [...previewTabs, target],
  });
}

export function closePreviewTab(id: string): void {
  const index = get().previewTabs.findIndex(({ entry }) => entry.id === id);
  const previewTabs = get().previewTabs.filter(({ entry }) => entry.id !== id);
  const neighbour = previewTabs[index] ?? previewTabs.at(-1);
  if (neighbour) set({ previewTabs, ...(get().activePreviewId === id && { activePreviewId: neighbour.entry.id }) });
  else closeDock();
}

/** Returns undefined after telling the user why there is no copy, or if they have cancelled it or left the page. */
async function ensureCloudPreviewCopy(entry: FilesPageEntry, use: 'open' | 'restore' = 'open') {
  const { id, name, size } = entry;
  if (preparing.has(id)) return void showToast('正在准备本地副本，请稍后再试');
  const request = {};
  preparing.set(id, request);
  const file = { taskId: '', rowId: id, fileId: id, name, total: size };
  const watching = new AbortController();
  const waitForPause = watchTyping(watching.signal);
  const result = await downloadCloudFileWithProgress({ ...file, use });
  // The rest of what the user is writing in another tab would go nowhere.
  await waitForPause();
  watching.abort();
  if (preparing.get(id) !== request) return undefined;
  preparing.delete(id);
  if (!result.ok) return void warnToast(`无法预览「${name}」：${explainFailure(result.error)}`, result.error);
  if (result.isUnchecked) showToast(DRIVE_COPY_MAY_BE_OLD, LONG_TOAST_MS);
  const { path: localPath, changedInDrive } = result;
  // The next refresh looks for a newer version again.
  return { entry: result.isUnchecked ? { ...entry, modifiedAt: null } : entry, localPath, changedInDrive };
}

export function cancelPreview(id: string): void {
  preparing.delete(id);
  cancelPreviewDownload(id);
}

export async function previewEntry(entry: FilesPageEntry): Promise<void> {
  reportFilePreviewAction('preview_file', entry.name, entry.id, entry.conversationId);
  const tab = get().previewTabs.find((each) => each.entry.id === entry.id);
  if (tab) set({ activePreviewId: entry.id });
  if (tab && (entry.localPath || entry.modifiedAt === tab.entry.modifiedAt)) return;
  if (entry.localPath) {
    if (!(await openIfOutside({ ...entry, path: entry.localPath }))) openPreviewTab(entry, entry.localPath);
    return;
  }
  const cloudParentId = browsing.currentFolder().id;
  const copy = await ensureCloudPreviewCopy(entry);
  // A newer version must not replace what the user has typed in the tab.
  if (!copy || previewTabId(entry.id) in useUnsavedTabs.getState()) return;
  openPreviewTab(copy.entry, copy.localPath, { cloudParentId, changedInDrive: copy.changedInDrive });
}

/**
 * Brings a tab up to date with the cloud. With 'restore', the user gives up what they have changed here. Returns the path of
 * the copy, or undefined if there is none.
 */
export async function renewPreview(entry: FilesPageEntry, use?: 'open' | 'restore'): Promise<string | undefined> {
  const copy = await ensureCloudPreviewCopy(entry, use);
  if (copy && !(previewTabId(entry.id) in useUnsavedTabs.getState())) set({ previewTabs: tabsWith(entry.id, copy) });
  return copy?.localPath;
}

/**
 * Returns the newest version of the tab's file, or undefined while it is still on its way. Since it was opened, somebody
 * may have saved the cloud file, or the user an earlier copy in another program.
 */
async function latestFileOf({ entry, localPath, cloudParentId }: PreviewTarget): Promise<string | undefined> {
  const ownChanges = [previewTabId(entry.id), cloudTabId(entry.id)];
  if (!cloudParentId || ownChanges.some((id) => id in useUnsavedTabs.getState())) return localPath;
  const isBusy = preparing.has(entry.id);
  // What the tab shows may be all that is left of a deleted file.
  return (await renewPreview(entry)) ?? (isBusy ? undefined : localPath);
}

/** Hands the tab's file to another program. */
export async function passOnPreviewed(target: PreviewTarget, take: (path: string) => void): Promise<void> {
  const path = await latestFileOf(target);
  if (path) take(path);
}

useBrowsing.subscribe(({ result }, before) => {
  if (result === before.result) return;
  for (const { entry: shown, cloudParentId } of get().previewTabs) {
    const entry = cloudParentId && result?.entries.find(({ id }) => id === shown.id);
    const isRenewed = entry && entry.modifiedAt !== shown.modifiedAt && !preparing.has(shown.id);
    if (isRenewed && !(previewTabId(shown.id) in useUnsavedTabs.getState())) void renewPreview(entry);
  }
});

export function showInFolder(entry: FilesPageEntry, localPath = entry.localPath): void {
  if (!localPath?.trim()) return showToast('找不到该文件的本地路径');
  reportFilePreviewAction('res_file_open_directory', entry.name, entry.id, entry.conversationId);
  passOn(localPath, zarn.files.showInFolder).catch(() => showToast('打开文件夹失败'));
}

/** Saves the tab's changes and uploads the file. Returns whether the cloud has them. */
export async function uploadPreviewed(target: PreviewTarget): Promise<boolean> {
  const { entry, localPath, cloudParentId } = target;
  // The upload reads the disk. If the save fails, the editor shows why.
  const unsaved = useUnsavedTabs.getState()[previewTabId(entry.id)];
  if (unsaved && 'save' in unsaved && !(await unsaved.save().catch(() => false))) {
    warnToast('修改还没有保存，文件未上传');
    return false;
  }
  reportFilePreviewAction('res_file_upload_cloud', entry.name, entry.id, entry.conversationId);
  if (cloudParentId) return saveBack(target, cloudParentId);
  await uploadToCloud([{ ...entry, localPath }]);
  return true;
}

const tabsWith = (entryId: string, change: Partial<PreviewTarget>) =>
  get().previewTabs.map((tab) => (tab.entry.id === entryId ? { ...tab, ...change } : tab));

/** Replaces the cloud file that the copy was made from. If that has changed since, the user decides. */
async function saveBack(target: PreviewTarget, parentId: string): Promise<boolean> {
  const { entry } = target;
  const { id, name } = entry;
  const path = await latestFileOf(target);
  if (!path) return false;
  const file = { rowId: id, name, path, parentId };
  let stored = await saveBackToCloud({ ...file, overwrite: 'unchanged' });
  if (stored && 'error' in stored) {
    // The question names the file, and another tab may have the same name.
    set({ previewTabs: tabsWith(id, { changedInDrive: true }), activePreviewId: id });
    const choice = await askAboutOtherVersion(name, stored.error);
    stored = choice && (await saveBackToCloud({ ...file, overwrite: choice === 'overwrite' ? 'changed' : false }));
  }
  if (!stored || 'error' in stored) return false;
  const saved = { ...entry, id: stored.id, name: stored.name };
  if (saved.id !== id) useAppStore.getState().replaceDriveFile(id, saved);
  set({
    previewTabs: tabsWith(id, { entry: saved, cloudParentId: stored.parentId, changedInDrive: false }),
    activePreviewId: get().activePreviewId === id ? saved.id : get().activePreviewId,
  });
  return true;
}

export const openLinkedPath: OpenPath = ({ kind, absolutePath: path }) => {
  if (kind === 'directory') return void passOn(path, zarn.files.openPath).catch(() => showToast('打开目录失败'));
  const name = path.split(/[\\/]/).at(-1) || path;
  // The linked file is looked for in the same folders as the file that links to it.
  const { workspaceId, conversationId } =
    get().previewTabs.find(({ entry }) => entry.id === get().activePreviewId)?.entry ?? {};
  const entry = { id: `files-page-link:${path}`, name, isFolder: false, size: null, modifiedAt: null, localPath: path };
  openPreviewTab({ ...entry, workspaceId, conversationId }, path);
};
