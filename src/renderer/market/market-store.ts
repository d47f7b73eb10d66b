import { useEffect } from 'react';
import { create } from 'zustand';
import { errorMessage } from '#shared/lib/errors';
import type { MarketPage } from '#shared/skills/market';
import { zarn } from '../bridge/zarn.ts';
import { completeColumns } from '../store/gallery-columns.ts';
import { userSwitch } from '../store/index.ts';
import { readMarketSnapshot, writeMarketSnapshot } from './market-snapshot.ts';

/** The routes that share the search query. */
const SEARCHING_ROUTES = ['/skills', '/connectors'];

interface SkillMarketState {
  /** The last good page. */
  page?: MarketPage;
  loading: boolean;
  /** A refresh has ended, even if it failed. */
  loaded: boolean;
  loadError?: string;
  searchQuery: string;
  setSearchQuery(text: string): void;
  /** Never rejects, and returns at once while a refresh is running. */
  refresh(): Promise<void>;
}

const warn = (text: string) => void zarn.log.write('warn', text).catch(() => undefined);

export const useSkillMarketStore = create<SkillMarketState>()((set, get) => {
  async function load(): Promise<void> {
    const first = await zarn.skills.queryMarketPage([]);
    if (first.columns.every(({ contents }) => contents.length === 0)) {
      return warn('技能市场返回空页（栏目为空），保留旧缓存，展示层走预设兜底');
    }
    // An earlier page stays until the new one is whole, so that the list doesn't shrink and grow again.
    if (!get().page) set({ page: first });
    const { page, error } = await completeColumns(first, zarn.skills.queryMarketColumn, get().page?.columns);
    writeMarketSnapshot(page);
    set({ page });
    if (error) throw error;
  }

  return {
    page: readMarketSnapshot(),
    loading: false,
    loaded: false,
    searchQuery: '',
    setSearchQuery: (searchQuery) => set({ searchQuery }),
    async refresh() {
      if (get().loading) return;
      set({ loading: true });
      const loadError = await load().then(() => undefined, errorMessage);
      if (loadError !== undefined) warn(`技能市场加载失败: ${loadError}`);
      set({ loading: false, loaded: true, loadError });
    },
  };
});

userSwitch.register({ reset: () => useSkillMarketStore.setState({ searchQuery: '' }) });

/** The query survives a switch between the market's pages, and is cleared on the way to any other. */
export function useSharedMarketQuery(): [string, (text: string) => void] {
  const query = useSkillMarketStore((state) => state.searchQuery);
  const setQuery = useSkillMarketStore((state) => state.setSearchQuery);
  useEffect(
    () => () => {
      if (!SEARCHING_ROUTES.includes(location.hash.slice(1).split('?')[0]!)) setQuery('');
    },
    [setQuery],
  );
  return [query, setQuery];
}
