/*
 * Holds what the files page lists in a zustand store, and the functions that load it. A change of
 * folder, search, order or tab goes through changeView, which updates the store and then starts
 * the load that fits the tab. Cloud rows come page by page through list and are joined by extend,
 * while local files arrive in one listing and are revealed in steps. Each load takes a number from
 * a shared counter before it waits, and drops its answer if a newer load of its kind has begun.
 */
import { create } from 'zustand';
import type { ZarnApi } from '#shared/bridge/contract';
import {
  CLOUD_FILES_ROOT_ID,
  type CloudFileListPage,
  type CloudListOptions,
  type CloudSpaceUsage,
  DRIVE_LIST_PAGE_SIZE,
} from '#shared/drive/files';
import { errorMessage } from '#shared/lib/errors';
import { type FilesPageEntry, fileTypeGroupMimeTypes, type TypeGroup, withEntries } from '../entries.ts';

const CLOUD_FILTER_MAX_PAGES = 5;
/**
 * Bounds how much a refresh reads again. A list longer than this many pages comes back shorter.
 */
const REFRESH_MAX_PAGES = 10;
const LOCAL_PAGE_SIZE = 100;
const LOCAL_FAILED = '读取对话产物失败';

export interface Crumb {
  id: string;
  name: string;
}

export const ROOT_CRUMB: Crumb = { id: CLOUD_FILES_ROOT_ID, name: '全部文件' };

type LocalFiles =
  | {
      ok: true;
      entries: FilesPageEntry[];
      truncated: boolean;
      indexing?: { active: boolean; scanned: number; total: number };
    }
  | { ok: false; error: string };

interface View {
  tab: 'cloud' | 'local';
  /** From the root to the current folder. */
  trail: Crumb[];
  keyword: string;
  group?: TypeGroup;
  direction: 'asc' | 'desc';
}

interface BrowsingState extends View {
  result?: CloudFileListPage;
  isLoading: boolean;
  isLoadingMore: boolean;
  filterNote: string;
  usage?: CloudSpaceUsage;
  local?: LocalFiles;
  /**
   * How many local entries are revealed so far. loadMore raises it without a new request.
   */
  localVisibleCount: number;
  selection: ReadonlySet<string>;
}

const INITIAL: BrowsingState = {
  tab: 'cloud',
  trail: [ROOT_CRUMB],
  keyword: '',
  direction: 'desc',
  isLoading: false,
  isLoadingMore: false,
  filterNote: '',
  localVisibleCount: LOCAL_PAGE_SIZE,
  selection: new Set(),
};

/** What both tabs of the page list. Only the newest request of each kind changes the state. */
export function createBrowsing(zarn: Pick<ZarnApi, 'cloudFiles' | 'files'>, showToast: (text: string) => void) {
  const useBrowsing = create(() => INITIAL);
  const { getState: get, setState: set } = useBrowsing;
  // The number of the latest request of each kind. loadFolder and loadMore share "list", so either
  // one outdates the other.
  const requests = { list: 0, usage: 0, local: 0 };
  const currentFolder = () => get().trail.at(-1) ?? ROOT_CRUMB;

  // Returns a check to call after each wait. If a load takes number 4 and another then takes 5,
  // the first one's check gives false from then on.
  function beginRequest(kind: keyof typeof requests): () => boolean {
    const own = ++requests[kind];
    return () => requests[kind] === own;
  }

  // Leaves out the keyword and the types when they are empty, so loadFolder can tell from a
  // missing key that nothing is filtered.
  function filters(): CloudListOptions {
    const keyword = get().keyword.trim();
    const mimeTypes = fileTypeGroupMimeTypes(get().group);
    const orderBy = get().direction === 'asc' ? 'editedTime' : 'editedTime desc';
    return { orderBy, ...(keyword && { keyword }), ...(mimeTypes.length > 0 && { mimeTypes }) };
  }

  // Never rejects: a failed call becomes a page with no rows and no cursor, which also ends the
  // loop in loadFolder.
  function list(folderId: string, cursor?: string): Promise<CloudFileListPage> {
    return zarn.cloudFiles
      .list(folderId, cursor, filters())
      .catch((error: unknown) => ({ ok: false, error: errorMessage(error), folderId, entries: [], nextCursor: null }));
  }

  /** Returns the list with a further page. A failed one keeps the rows, and the cursor for another try. */
  function extend(listed: CloudFileListPage, page: CloudFileListPage): CloudFileListPage {
    if (page.ok) return { ...page, entries: withEntries(listed.entries, page.entries) };
    showToast(`加载更多失败：${page.error || '云空间读取失败'}`);
    return listed;
  }

  /**
   * A search reads several pages at once, so that sorting covers more than the first. With `heldRows`, the new list
   * isn't shown before it is as long as the old one, so that the user keeps their place.
   */
  async function loadFolder(heldRows = 0): Promise<void> {
    const isCurrent = beginRequest('list');
    const { id } = currentFolder();
    const { keyword, mimeTypes } = filters();
    const isFiltered = !!(keyword || mimeTypes);
    // With a page size of 100, 250 held rows need 3 pages.
    const heldPages = Math.min(Math.ceil(heldRows / DRIVE_LIST_PAGE_SIZE), REFRESH_MAX_PAGES);
    const maxPages = Math.max(isFiltered ? CLOUD_FILTER_MAX_PAGES : 1, heldPages);
    // A loadMore that this load outdates returns without clearing its own flag, so it is cleared
    // here.
    set({ isLoading: true, isLoadingMore: false, filterNote: '' });
    let cursor: string | undefined;
    let result: CloudFileListPage | undefined;
    // The first round has no cursor yet. Later rounds need one and stop at maxPages.
    for (let count = 1; count === 1 || (cursor && count <= maxPages); count += 1) {
      const page = await list(id, cursor);
      if (!isCurrent()) return;
      cursor = page.nextCursor ?? undefined;
      result = result ? extend(result, page) : page;
      // Without held rows each page is shown as it arrives. With them, the old list stays until
      // enough pages are read or the cursor runs out, which includes a page that failed.
      if (!cursor || count >= heldPages) set({ result });
    }
    const read = maxPages * DRIVE_LIST_PAGE_SIZE;
    // A cursor left over means there are more matches than were read, so the sorting doesn't cover
    // them.
    const filterNote =
      cursor && isFiltered ? `已加载前 ${read} 条匹配结果，继续滚动可加载更多（时间排序对这 ${read} 条生效）` : '';
    set({ isLoading: false, filterNote });
  }

  async function loadMore(): Promise<void> {
    const { tab, local, localVisibleCount, result, isLoading, isLoadingMore } = get();
    if (tab === 'local') {
      if (local?.ok && localVisibleCount < local.entries.length)
        set({ localVisibleCount: localVisibleCount + LOCAL_PAGE_SIZE });
      return;
    }
    // While the folder itself loads, its result may still be the old list, and a new list request
    // would outdate that load.
    if (isLoading || isLoadingMore || !result?.nextCursor) return;
    const isCurrent = beginRequest('list');
    set({ isLoadingMore: true });
    // Takes the folder from the result, not from the trail, because the cursor belongs to that
    // listing.
    const page = await list(result.folderId, result.nextCursor);
    if (!isCurrent()) return;
    set({ isLoadingMore: false, result: extend(result, page) });
  }

  async function loadUsage(): Promise<CloudSpaceUsage | undefined> {
    const isCurrent = beginRequest('usage');
    // A failure clears the usage shown before. The caller gets its own answer even if a newer
    // request has taken over the state.
    const usage = await zarn.cloudFiles.space().catch(() => undefined);
    if (isCurrent()) set({ usage });
    return usage;
  }

  async function loadLocalFiles(): Promise<LocalFiles> {
    const listing = await zarn.files
      .listConversationArtifacts()
      .catch((error: unknown) => ({ ok: false as const, error: errorMessage(error) }));
    if (!listing.ok) return { ok: false, error: listing.error || LOCAL_FAILED };
    return {
      ...listing,
      entries: listing.entries.map(({ path, ...entry }) => ({ ...entry, isFolder: false, localPath: path })),
    };
  }

  async function loadLocal(): Promise<void> {
    const isCurrent = beginRequest('local');
    const local = await loadLocalFiles();
    if (isCurrent()) set({ local });
  }

  function changeView(change: Partial<View>): void {
    // A new trail drops the rows at once, as they belong to another folder. A new keyword, type or
    // order keeps them until the first page arrives. The selection is cleared either way.
    set({ ...change, selection: new Set(), ...(change.trail && { result: undefined }) });
    // On the local tab just a change that names the tab reads the files again.
    if (get().tab === 'cloud') void loadFolder();
    else if (change.tab) void loadLocal();
  }

  return {
    useBrowsing,
    currentFolder,
    loadMore,
    loadUsage,
    loadLocal,
    changeView,

    /** Shows all that is in the last folder of the trail. */
    openFolder: (trail: Crumb[]) => changeView({ trail, keyword: '', group: undefined }),

    /** Loads the current folder and the usage again. */
    refreshCloud(): void {
      void loadFolder(get().result?.entries.length);
      void loadUsage();
    },

    select(ids: string[], isSelected: boolean): void {
      // Copied, because the set in the state, which may be the one in INITIAL, must not be changed
      // in place.
      const selection = new Set(get().selection);
      for (const id of ids) selection[isSelected ? 'add' : 'delete'](id);
      set({ selection });
    },

    /** Forgets everything but the tab. */
    reset(): void {
      // Taking a new number of each kind makes pending loads drop their answers, so they can't
      // refill the cleared state.
      for (const kind of ['list', 'usage', 'local'] as const) beginRequest(kind);
      // Replaces the state instead of merging, or else result, usage and local, which INITIAL
      // lacks, would survive.
      set({ ...INITIAL, tab: get().tab }, true);
    },
  };
}
