import { create } from 'zustand';
import { explainFailure } from '#shared/drive/errors';
import { previewKind } from '#shared/files/preview-kinds';
import { fileExtension, normalizePreviewUrl } from '#shared/files/preview-paths';
import { reportFilePreviewAction } from '../../analytics/index.ts';
import { zarn } from '../../bridge/zarn.ts';
import { dockRegistry } from '../../dock/index.ts';
import { PAGE_TAB_PREFIX } from '../../dock/pane.ts';
import { DOCK_FILES_PLUGIN_ID } from '../../dock/plugins/registry.ts';
import type { OpenPath } from '../../previews/markdown/open-link.ts';
import { showToast } from '../../store/index.ts';
import { useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { downloadCloudFileWithProgress, warnToast } from '../../transfers/index.ts';
import type { FilesPageEntry } from '../entries.ts';
import { browsing } from './page.ts';
import { uploadToCloud } from './uploads.ts';

export interface PreviewTarget {
  entry: FilesPageEntry;
  localPath: string;
  /** The dock plug-in that shows the file. */
  pluginId: string;
  /** Set for a web page. */
  webUrl?: string;
  /** The folder that a cloud file came from, and into which it is saved back. */
  cloudParentId?: string;
}

interface PreviewState {
  previewTabs: PreviewTarget[];
  activePreviewId: string;
  dockFullscreen: boolean;
  /** The cloud entries whose copy is being downloaded. */
  preparing: string[];
  /** The question about unsaved changes in tabs that are about to close. */
  closing?: { tabIds: string[]; proceed(): void };
}

const CLOSED = { previewTabs: [], activePreviewId: '', dockFullscreen: false, closing: undefined };

export const usePreviews = create<PreviewState>(() => ({ ...CLOSED, preparing: [] }));
const { getState: get, setState: set } = usePreviews;
let cloudLocalPaths = new Map<string, string>();

export const previewTabId = (entryId: string) => `${PAGE_TAB_PREFIX}${entryId}`;

/** Runs `proceed` once the unsaved changes of all tabs, or of the one entry's tab, are saved or given up. */
export function beforeClosing(proceed: () => void, entryId?: string): void {
  const entryIds = entryId ? [entryId] : get().previewTabs.map(({ entry }) => entry.id);
  const tabIds = entryIds.map(previewTabId).filter((id) => id in useUnsavedTabs.getState());
  if (tabIds.length > 0) set({ closing: { tabIds, proceed } });
  else proceed();
}

export const closeDock = () => set(CLOSED);

/** For when the page is left. */
export function resetPreviews(): void {
  cloudLocalPaths = new Map();
  set({ ...CLOSED, preparing: [] });
}

function openPreviewTab(entry: FilesPageEntry, localPath: string, cloudParentId?: string): void {
  const { previewTabs } = get();
  const webUrl = previewKind(localPath) === 'browser' ? normalizePreviewUrl(localPath) : undefined;
  const pluginId =
    webUrl && dockRegistry.getDockPlugin('browser')
      ? 'browser'
      : (dockRegistry.resolveFileHandlerPluginId(fileExtension(localPath)) ?? DOCK_FILES_PLUGIN_ID);
  const isOpen = previewTabs.some((tab) => tab.entry.id === entry.id);
  set({
    activePreviewId: entry.id,
    previewTabs: isOpen ? previewTabs : [...previewTabs, { entry, localPath, pluginId, webUrl, cloudParentId }],
  });
}

export function closePreviewTab(id: string): void {
  const index = get().previewTabs.findIndex(({ entry }) => entry.id === id);
  const previewTabs = get().previewTabs.filter(({ entry }) => entry.id !== id);
  const neighbour = previewTabs[index] ?? previewTabs.at(-1);
  if (neighbour) set({ previewTabs, ...(get().activePreviewId === id && { activePreviewId: neighbour.entry.id }) });
  else closeDock();
}

/** Returns undefined after telling the user why there is no copy, or if they have left the page. */
async function ensureCloudPreviewCopy({ id, name, size, modifiedAt }: FilesPageEntry): Promise<string | undefined> {
  const paths = cloudLocalPaths;
  if (paths.has(id)) return paths.get(id);
  if (get().preparing.includes(id)) return void showToast('正在准备本地副本，请稍后再试');
  set({ preparing: [...get().preparing, id] });
  const result = await downloadCloudFileWithProgress({
    taskId: '',
    rowId: id,
    fileId: id,
    name,
    total: size,
    modifiedAt,
  });
  if (paths !== cloudLocalPaths) return undefined;
  set({ preparing: get().preparing.filter((each) => each !== id) });
  if (!result.ok) return void warnToast(`无法预览「${name}」：${explainFailure(result.error)}`, result.error);
  paths.set(id, result.path);
  return result.path;
}

export async function previewEntry(entry: FilesPageEntry): Promise<void> {
  reportFilePreviewAction('preview_file', entry.name, entry.id, entry.conversationId);
  if (entry.localPath) return openPreviewTab(entry, entry.localPath);
  const folderId = browsing.currentFolder().id;
  const path = await ensureCloudPreviewCopy(entry);
  if (path) openPreviewTab(entry, path, folderId);
}

export function showInFolder(entry: FilesPageEntry, localPath = entry.localPath): void {
  if (!localPath?.trim()) return showToast('找不到该文件的本地路径');
  reportFilePreviewAction('res_file_open_directory', entry.name, entry.id, entry.conversationId);
  zarn.files.showInFolder(localPath).catch(() => showToast('打开文件夹失败'));
}

/** A cloud file's copy replaces the file that it was made from. */
export async function uploadPreviewed({ entry, localPath, cloudParentId }: PreviewTarget): Promise<void> {
  // The upload reads the disk. If the save fails, the editor shows why.
  const unsaved = useUnsavedTabs.getState()[previewTabId(entry.id)];
  if (unsaved?.save && !(await unsaved.save().catch(() => false))) return warnToast('修改还没有保存，文件未上传');
  reportFilePreviewAction('res_file_upload_cloud', entry.name, entry.id, entry.conversationId);
  await uploadToCloud([{ ...entry, localPath }], cloudParentId ? { parentId: cloudParentId, overwrite: true } : {});
}

export const openLinkedPath: OpenPath = ({ kind, absolutePath: path }) => {
  if (kind === 'directory') return void zarn.files.openPath(path).catch(() => showToast('打开目录失败'));
  const name = path.split(/[\\/]/).at(-1) || path;
  // The linked file is looked for in the same folders as the file that links to it.
  const { workspaceId, conversationId } =
    get().previewTabs.find(({ entry }) => entry.id === get().activePreviewId)?.entry ?? {};
  const entry = { id: `files-page-link:${path}`, name, isFolder: false, size: null, modifiedAt: null, localPath: path };
  openPreviewTab({ ...entry, workspaceId, conversationId }, path);
};
