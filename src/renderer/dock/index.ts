/*
 * Connects the dock to the running application when the module loads. It builds the plug-in
 * registry first, since the package loader and the store both need it, and gives them local
 * storage, the bridge and toasts. It also listens for deleted conversations and for a change of
 * user, and clears the docks that belonged to them. To show something, other code calls showInDock
 * or showFolderInDock, which reveal the dock and leave the opening to the store.
 */
import { useEffect } from 'react';
import { create } from 'zustand';
import { fileNameFromPath, fileUrlToFsPath } from '#shared/files/preview-paths';
import { artifactOpenTarget, remoteFileUrlCandidate } from '#shared/files/preview-targets';
import { openFailureText } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast, useAppStore, userSwitch } from '../store/index.ts';
import { openInBrowser } from '../store/open-in-browser.ts';
import { passOn, useUnsavedTabs, useWaitingFileUse } from '../store/unsaved-tabs.ts';
import { createDockStore, dockKeyOf } from './dock-store.ts';
import { createFileWatch } from './file-watch.ts';
import { createDockPackages } from './plugins/packages.ts';
import { createDockRegistry } from './plugins/registry.ts';

export { dockKeyOf } from './dock-store.ts';
export {
  type DockEditResult,
  getElementPayload,
  registerElementPayload,
  registerModelProvider,
  unregisterModelProvider,
} from './model-providers.ts';
export { type DockPaneProps, dockTabPayloadString } from './pane.ts';

const warn = (message: string) => console.warn(message);

export const dockRegistry = createDockRegistry(warn);
export const dockPackages = createDockPackages({
  storage: localStorage,
  registerDockPlugin: dockRegistry.registerDockPlugin,
  syncPluginSkillState(id, enabled, skills) {
    // Serves both a result that reports failure and a rejected call. The failure is only logged.
    const report = (reason: unknown) => warn(`[dock-plugins] 插件 ${id} 的技能同步失败：${String(reason)}`);
    zarn.dock.setPluginEnabled({ id, enabled, skills }).then((result) => result.ok || report(result.error), report);
  },
  warn,
});
/**
 * The functions openExternal and fetchCloudFile stand further down, but function declarations are
 * hoisted, so they can be passed here.
 */
export const useDockStore = createDockStore({
  registry: dockRegistry,
  openExternal,
  fetchCloudFile,
  notifyDockTabLimit: (limit) => showToast(`最多同时打开 ${limit} 个标签页，请先关闭一些`),
});
export const watchArtifactFile = createFileWatch(zarn.dock);

/** Tasks that were deleted elsewhere while their tabs had unsaved changes. The frame asks about these. */
export const useOrphanedDocks = create<{ taskIds: string[] }>(() => ({ taskIds: [] }));

/**
 * Takes the task off the list and removes its dock with all tabs, so call it only when nothing in
 * them is still wanted.
 */
export function closeOrphanedDock(taskId: string): void {
  useOrphanedDocks.setState(({ taskIds }) => ({ taskIds: taskIds.filter((id) => id !== taskId) }));
  useDockStore.getState().clearConversationDock(dockKeyOf(taskId));
}

useAppStore.getState().onConversationDeleted((taskId, wasAsked) => {
  const { byConversation, clearConversationDock } = useDockStore.getState();
  const unsaved = useUnsavedTabs.getState();
  // A dock with an unsaved tab stays until closeOrphanedDock is called, unless the user was
  // already asked. A task without a dock takes the other branch, where clearing does nothing.
  const mustAsk = !wasAsked && byConversation[dockKeyOf(taskId)]?.tabs.some(({ id }) => id in unsaved);
  if (mustAsk) useOrphanedDocks.setState(({ taskIds }) => ({ taskIds: [...taskIds, taskId] }));
  else clearConversationDock(dockKeyOf(taskId));
});
userSwitch.register({
  reset() {
    useOrphanedDocks.setState({ taskIds: [] });
    // The next user must not send what the last one was asked about.
    useWaitingFileUse.getState().use?.answer(false);
    const { clearAllConversationDocks, setCollapsed, setFullscreen } = useDockStore.getState();
    clearAllConversationDocks();
    // Clearing the docks leaves these two flags alone, so they are set back separately.
    setCollapsed(true);
    setFullscreen(false);
  },
});

/**
 * Looks for a known local copy before downloading. A failed result and a thrown error both become
 * undefined, because the store relies on this never rejecting.
 */
async function fetchCloudFile(conversationId: string, url: string): Promise<string | undefined> {
  try {
    const known = await zarn.files.locateCloudFile(conversationId, url);
    if (known) return known;
    const result = await zarn.files.redownloadCloudFile(conversationId, url, fileNameFromPath(url) || undefined);
    return result.ok ? result.path : undefined;
  } catch {
    return undefined;
  }
}

function openExternal(url: string): void {
  const path = fileUrlToFsPath(url);
  if (path) passOn(path, zarn.files.openPath).catch((error: unknown) => showToast(openFailureText(error)));
  else openInBrowser(url);
}

/** Opens a path or URL for the user and expands the dock, unless it opens outside the application. */
export function showInDock(key: string, target: string, hostPath?: string): void {
  const { revealPreview, openPreview } = useDockStore.getState();
  const place = artifactOpenTarget(target, hostPath);
  // Mirrors the choice that the store's openPreview makes and must change along with it. Otherwise
  // the dock would expand for a URL that opens outside, or stay collapsed for one that opens here.
  const opensHere = place.kind === 'file' || remoteFileUrlCandidate(place.url) || dockRegistry.getDockPlugin('browser');
  if (opensHere) revealPreview(key);
  openPreview(key, target, hostPath);
}

/** Opens a folder of the task's files, given by its path there. */
export function showFolderInDock(key: string, path: string): void {
  const { revealPreview, openProjectFiles } = useDockStore.getState();
  revealPreview(key);
  openProjectFiles(key, path);
}

/** Returns a number that grows whenever the tab's file changes on disk. */
export function useFileReloadToken(tabId: string, path: string | undefined): number {
  useEffect(() => {
    // The effect hands back the function that ends the watch, so a new path or an unmounted pane
    // stops the old one.
    if (path && tabId) return watchArtifactFile(path, () => useDockStore.getState().bumpTabRefresh(tabId));
  }, [tabId, path]);
  return useDockStore((state) => state.tabRefreshSeq[tabId] ?? 0);
}
