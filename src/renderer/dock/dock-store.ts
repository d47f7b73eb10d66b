/*
 * Creates the zustand store that holds the tabs of each conversation's dock and the view state
 * around them. The methods that open something end in addTab, unless a URL leaves the application;
 * addTab lets withTab work out the new dock and saves it. Changes to a single dock go through
 * save, which does nothing if it gets the same object back, so the helpers signal "no change" by
 * returning their input. The mounted tabs are kept in one record for all conversations, so closing
 * tabs must prune it separately.
 */
import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { DOCK_MAX_TABS } from '#shared/dock/commands';
import { fileExtension, fileNameFromPath } from '#shared/files/preview-paths';
import { artifactOpenTarget, remoteFileUrlCandidate } from '#shared/files/preview-targets';
import { without } from '../store/records.ts';
import type { DockTabPayload } from './pane.ts';
import { DOCK_FILES_PLUGIN_ID, DOCK_NEW_TAB_ID, DOCK_TERMINAL_ID, type DockRegistry } from './plugins/registry.ts';
import {
  type DockConversationState,
  type DockTabMeta,
  emptyConversation,
  withoutTabs,
  withTab,
  withTabMeta,
} from './tabs.ts';

/**
 * Without a conversation the key is "none", so tabs opened there have a dock of their own.
 */
export const dockKeyOf = (conversationId: string | undefined): string => conversationId || 'none';

/** `key` is the dock key of a conversation, see `dockKeyOf`. */
export interface DockState {
  /** The key of the conversation on screen. */
  shownKey: string;
  byConversation: Record<string, DockConversationState>;
  /** Tabs that were shown once. Their panes stay alive until the tab closes. */
  mountedTabs: Record<string, true>;
  fullscreen: boolean;
  /**
   * Applies to the conversation on screen. A dock that is off screen has its own dockCollapsed
   * instead.
   */
  collapsed: boolean;
  /** Grows when the agent opens a tab in the conversation on screen. */
  agentOpenSeq: number;
  /** Grows when the user opens something, which gives the dock its preview width. */
  previewOpenSeq: number;
  /** A pane reloads its file when its tab's counter grows. */
  tabRefreshSeq: Record<string, number>;
  setFullscreen(fullscreen: boolean): void;
  setCollapsed(collapsed: boolean): void;
  bumpAgentOpen(): void;
  /** Expands the conversation's dock to its preview width, or once the user returns if they have gone elsewhere. */
  revealPreview(key: string): void;
  bumpTabRefresh(tabId: string): void;
  saveDockLayout(key: string, layout: { width?: number; collapsed?: boolean }): void;
  mountDockTab(tabId: string): void;
  resetMountedDockTabs(): void;
  addTab(
    key: string,
    pluginId: string,
    payload?: DockTabPayload,
    title?: string,
    options?: { fillActiveNewTab?: boolean },
  ): void;
  openNewTab(key: string): void;
  ensureConversationDock(key: string): void;
  openEntryTab(key: string, pluginId: string): void;
  openFile(key: string, path: string): void;
  openBrowser(key: string, url: string): void;
  openProjectFiles(key: string, targetPath?: string): void;
  openTerminal(key: string): void;
  /** Opens a path or URL that a conversation names. */
  openPreview(key: string, target: string, hostPath?: string): void;
  closeTab(key: string, tabId: string): void;
  /** `activateId` applies only if the active tab is among those closed. */
  closeTabs(key: string, tabIds: readonly string[], activateId?: string): void;
  setActive(key: string, tabId: string): void;
  updateTabMeta(key: string, tabId: string, meta: DockTabMeta): void;
  clearConversationDock(key: string): void;
  clearAllConversationDocks(): void;
}

/**
 * The store's effects on the outside come in here, so it can run in a test without the
 * application.
 */
interface DockStoreDeps {
  registry: DockRegistry;
  openExternal(url: string): void;
  /** Resolves to the local copy of a cloud file, downloading it if needed, or to undefined. Never rejects. */
  fetchCloudFile(conversationId: string, url: string): Promise<string | undefined>;
  notifyDockTabLimit(limit: number): void;
}

export function createDockStore(deps: DockStoreDeps): UseBoundStore<StoreApi<DockState>> {
  const { registry } = deps;
  return create<DockState>()((set, get) => {
    const dockOf = (key: string) => get().byConversation[key] ?? emptyConversation;

    // Compares by identity, with emptyConversation standing for a missing dock. Closing a tab in a
    // conversation without a dock therefore creates no entry.
    function save(key: string, dock: DockConversationState): void {
      if (dock !== dockOf(key)) set({ byConversation: { ...get().byConversation, [key]: dock } });
    }

    // Ids without a mounted pane are skipped, and if none remain, subscribers aren't notified.
    function pruneMountedTabs(tabIds: readonly string[]): void {
      const { mountedTabs } = get();
      const mounted = tabIds.filter((id) => id in mountedTabs);
      if (mounted.length > 0) set({ mountedTabs: mounted.reduce((rest, id) => without(rest, id), mountedTabs) });
    }

    async function openCloudFile(key: string, url: string): Promise<void> {
      const path = await deps.fetchCloudFile(key, url);
      // The dock doesn't expand now, because another conversation may be on screen.
      if (path) get().openFile(key, path);
    }

    return {
      shownKey: dockKeyOf(undefined),
      byConversation: {},
      mountedTabs: {},
      fullscreen: false,
      collapsed: true,
      agentOpenSeq: 0,
      previewOpenSeq: 0,
      tabRefreshSeq: {},
      setFullscreen: (fullscreen) => set({ fullscreen }),
      setCollapsed: (collapsed) => set({ collapsed }),
      bumpAgentOpen: () => set({ agentOpenSeq: get().agentOpenSeq + 1 }),
      // The counter grows even if the dock is already expanded, so that a repeated reveal can be
      // noticed.
      revealPreview(key) {
        if (key === get().shownKey) set({ collapsed: false, previewOpenSeq: get().previewOpenSeq + 1 });
        else get().saveDockLayout(key, { collapsed: false });
      },
      bumpTabRefresh: (tabId) =>
        set(({ tabRefreshSeq }) => ({ tabRefreshSeq: { ...tabRefreshSeq, [tabId]: (tabRefreshSeq[tabId] ?? 0) + 1 } })),
      // Omitted fields keep their values. The width is rounded and can't go below zero: 320.6
      // becomes 321, and -5 becomes 0.
      saveDockLayout: (key, { width, collapsed }) =>
        save(key, {
          ...dockOf(key),
          ...(width !== undefined && { dockWidth: Math.max(0, Math.round(width)) }),
          ...(collapsed !== undefined && { dockCollapsed: collapsed }),
        }),
      mountDockTab(tabId) {
        const { mountedTabs } = get();
        if (tabId && !mountedTabs[tabId]) set({ mountedTabs: { ...mountedTabs, [tabId]: true } });
      },
      resetMountedDockTabs: () => pruneMountedTabs(Object.keys(get().mountedTabs)),
      addTab(key, pluginId, payload = {}, title, options) {
        const before = dockOf(key);
        const dock = withTab(before, {
          pluginId,
          plugin: registry.getDockPlugin(pluginId),
          payload,
          title,
          ...options,
        });
        // No dock comes back when the limit is reached. The user is told and the state stays as it
        // was.
        if (!dock) return deps.notifyDockTabLimit(DOCK_MAX_TABS);
        save(key, dock);
        // A new-tab page gives way to what was opened from it.
        if (!dock.tabs.some(({ id }) => id === before.activeId)) pruneMountedTabs([before.activeId]);
      },
      openNewTab: (key) => get().addTab(key, DOCK_NEW_TAB_ID, undefined, '新建标签页'),
      ensureConversationDock(key) {
        // The copy matters: save compares a missing dock with emptyConversation itself, and would
        // skip that very object.
        if (!get().byConversation[key]) save(key, { ...emptyConversation });
      },
      openEntryTab: (key, pluginId) => get().addTab(key, pluginId, undefined, undefined, { fillActiveNewTab: true }),
      openFile(key, path) {
        // A file whose extension has no handler still opens, in the files plug-in.
        const pluginId = registry.resolveFileHandlerPluginId(fileExtension(path)) ?? DOCK_FILES_PLUGIN_ID;
        get().addTab(key, pluginId, { path }, fileNameFromPath(path) || '打开文件');
      },
      openBrowser(key, url) {
        if (registry.getDockPlugin('browser')) get().addTab(key, 'browser', { url });
        else deps.openExternal(url);
      },
      openProjectFiles(key, targetPath = '') {
        // Makes separators uniform and drops leading ones: " \docs\a " becomes "docs/a". If
        // nothing is left, the tab opens without a path.
        const path = targetPath.trim().replaceAll('\\', '/').replace(/^\/+/, '');
        get().addTab(key, 'project-files', path ? { path } : undefined);
      },
      openTerminal: (key) => get().addTab(key, DOCK_TERMINAL_ID),
      // Local files open at once, and ordinary URLs go to the browser tab or outside. A cloud file
      // is fetched in the background; nothing awaits that, so a rejection from fetchCloudFile
      // would go unhandled.
      openPreview(key, pathOrUrl, hostPath) {
        const target = artifactOpenTarget(pathOrUrl, hostPath);
        if (target.kind === 'file') get().openFile(key, target.path);
        else if (!remoteFileUrlCandidate(target.url)) get().openBrowser(key, target.url);
        else void openCloudFile(key, target.url);
      },
      closeTab: (key, tabId) => get().closeTabs(key, [tabId]),
      closeTabs(key, tabIds, activateId) {
        // Saving comes first, so that subscribers don't see a tab that is still open but has lost
        // its mounted record.
        save(key, withoutTabs(dockOf(key), tabIds, activateId));
        pruneMountedTabs(tabIds);
      },
      setActive(key, tabId) {
        const dock = dockOf(key);
        // An unknown id is ignored, since activeId would otherwise name a tab that isn't in the
        // dock.
        if (dock.tabs.some(({ id }) => id === tabId)) save(key, { ...dock, activeId: tabId });
      },
      updateTabMeta: (key, tabId, meta) => save(key, withTabMeta(dockOf(key), tabId, meta)),
      clearConversationDock(key) {
        // Read before the dock is removed, because its tab ids are needed for pruning afterwards.
        const dock = get().byConversation[key];
        if (!dock) return;
        set({ byConversation: without(get().byConversation, key) });
        pruneMountedTabs(dock.tabs.map(({ id }) => id));
      },
      // Empties both records in one update. The collapsed and fullscreen flags stay as they are,
      // so a caller that wants them reset must do it.
      clearAllConversationDocks() {
        if (Object.keys(get().byConversation).length > 0) set({ byConversation: {}, mountedTabs: {} });
      },
    };
  });
}
