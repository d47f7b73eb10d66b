/*
 * Computes the next state of a conversation's tabs when one is opened, closed or renamed, without
 * changing the state that it is given. Closing and renaming return the same object if nothing
 * changes, so callers can compare by identity. Opening first looks for a tab to reuse and checks
 * the limit only after that. The titles to show are derived from the stored ones and aren't
 * written back.
 */
import { DOCK_MAX_TABS } from '#shared/dock/commands';
import { cutText } from '#shared/lib/cut-text';
import { dockTabPayloadString, type DockTabPayload } from './pane.ts';
import { DOCK_NEW_TAB_ID, type DockPluginManifest } from './plugins/registry.ts';

const MAX_TITLE_LENGTH = 200;

export interface DockTab {
  id: string;
  /** The plug-in may not be registered. */
  pluginId: string;
  title: string;
  payload: DockTabPayload;
  iconUrl?: string;
}

export interface DockConversationState {
  tabs: readonly DockTab[];
  /** Empty if there is no tab. */
  activeId: string;
  dockWidth?: number;
  dockCollapsed?: boolean;
}

export interface DockTabMeta {
  title?: string;
  /** An empty value removes the icon. */
  iconUrl?: string | null;
  url?: string;
}

export const emptyConversation: DockConversationState = { tabs: [], activeId: '' };

interface TabRequest {
  pluginId: string;
  plugin: DockPluginManifest | undefined;
  payload: DockTabPayload;
  title?: string;
  /** Puts the tab in the place of the active new-tab page, even if a tab like it exists. */
  fillActiveNewTab?: boolean;
}

/** Returns undefined if the conversation has no room for another tab. */
export function withTab(state: DockConversationState, request: TabRequest): DockConversationState | undefined {
  const { pluginId, plugin, payload } = request;
  // Is -1 unless the active tab is a new-tab page, and then the filter below removes nothing.
  const newTabIndex = state.tabs.findIndex((tab) => tab.id === state.activeId && tab.pluginId === DOCK_NEW_TAB_ID);
  const isFilling = request.fillActiveNewTab && newTabIndex >= 0;
  // The active new-tab page gives way to whatever is opened, unless that is another new-tab page.
  const base = state.tabs.filter((_, index) => index !== newTabIndex || pluginId === DOCK_NEW_TAB_ID);
  const siblings = base.filter((tab) => tab.pluginId === pluginId);

  const key = plugin?.dedupKey?.(payload);
  // A singleton matches any tab of its plug-in. Others need an equal key, and an empty key matches
  // nothing.
  const existing = siblings.find((tab) => plugin?.singleton || (key && plugin?.dedupKey?.(tab.payload) === key));
  // A singleton is reused from the new-tab page too, or the conversation would end up with two.
  if (existing && (!isFilling || plugin?.singleton)) {
    // An empty payload, as from a plain request to show the plug-in, keeps what the tab already
    // has.
    const reused = Object.keys(payload).length > 0 ? { ...existing, payload } : existing;
    return { ...state, activeId: existing.id, tabs: base.map((tab) => (tab === existing ? reused : tab)) };
  }
  // Comes after the reuse, so a full conversation can still switch to a tab that it has. A new-tab
  // page that gives way has already freed its place.
  if (base.length >= DOCK_MAX_TABS) return undefined;

  const baseTitle = plugin?.tabTitle?.(payload) || plugin?.title || pluginId;
  // A second tab of a plug-in titled `Git` becomes `Git 2`. A title in the request is used without
  // a number.
  const title = request.title?.trim() || (siblings.length > 0 ? `${baseTitle} ${siblings.length + 1}` : baseTitle);
  // The random part can be shorter than four characters: 0 is written as `0`, which leaves nothing
  // after the slice and is padded to `0000`.
  const id = `${pluginId}-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  // With tabs a, new-tab page, b, the base is a, b and the index is 1, so the new tab lands
  // between them.
  const tabs = base.toSpliced(isFilling ? newTabIndex : base.length, 0, { id, pluginId, title, payload });
  return { ...state, activeId: id, tabs };
}

export function withoutTabs(
  state: DockConversationState,
  ids: readonly string[],
  activateId?: string,
): DockConversationState {
  const first = state.tabs.findIndex(({ id }) => ids.includes(id));
  if (first < 0) return state;
  const tabs = state.tabs.filter(({ id }) => !ids.includes(id));
  const find = (wanted?: string) => tabs.find(({ id }) => id === wanted);
  // The active tab stays if it is still there, then comes the wanted one, then the left neighbour
  // of the first closed tab. Closing the active b of a, b, c activates a, and closing the active a
  // activates b. With no tab left the id is empty.
  const active = find(state.activeId) ?? find(activateId) ?? tabs[Math.max(0, first - 1)];
  return { ...state, tabs, activeId: active?.id ?? '' };
}

export function withTabMeta(state: DockConversationState, tabId: string, meta: DockTabMeta): DockConversationState {
  const tab = state.tabs.find(({ id }) => id === tabId);
  if (!tab) return state;
  const title = cutText(meta.title?.trim() ?? '', MAX_TITLE_LENGTH) || tab.title;
  // Undefined leaves the icon as it is, while null or a blank string removes it.
  const iconUrl = meta.iconUrl === undefined ? tab.iconUrl : meta.iconUrl?.trim() || undefined;
  const url = meta.url?.trim();
  // Keeps the same payload object for an unchanged address, which the comparison by identity below
  // relies on.
  const payload = url && url !== dockTabPayloadString(tab.payload, 'url') ? { ...tab.payload, url } : tab.payload;
  if (title === tab.title && iconUrl === tab.iconUrl && payload === tab.payload) return state;
  return { ...state, tabs: state.tabs.map((each) => (each === tab ? { ...tab, title, iconUrl, payload } : each)) };
}

/** Returns the titles to show: files of the same name also get the folders that tell them apart. */
export function shownTitles(tabs: readonly Pick<DockTab, 'title' | 'payload'>[]): string[] {
  const folders = tabs.map(({ payload }) =>
    dockTabPayloadString(payload, 'path')
      ?.split(/[\\/]+/)
      .slice(0, -1),
  );
  return tabs.map(({ title }, index) => {
    const namesakes = folders.filter((_, other) => tabs[other]!.title === title);
    // Namesakes without a path are ignored. For `/a/x/f.ts` and `/a/y/f.ts` the folders first
    // differ at depth 2, so the titles become `x/f.ts` and `y/f.ts`.
    const isShared = (folder: string, depth: number) => namesakes.every((other) => !other || other[depth] === folder);
    const own = folders[index] ?? [];
    const difference = own.findIndex((folder, depth) => !isShared(folder, depth));
    return [...(difference < 0 ? [] : own.slice(difference)), title].join('/');
  });
}
