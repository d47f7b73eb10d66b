import { createStore } from 'zustand';
import type { CronScope, CronTask } from '#shared/cron/cron';
import type { PageStorage } from '../store/page-storage.ts';
import { readSnapshot } from './task-snapshot.ts';

interface ScopeList {
  /** Undefined until the scope has been listed. */
  tasks?: CronTask[];
  /** The number of visible listings in flight. */
  loadingCount: number;
  /** The latest listing failed. */
  isUnavailable: boolean;
}

interface TaskLists {
  lists: Record<CronScope, ScopeList>;
  errorBanner: string;
  showError(text: string): void;
  /** Never rejects. A silent listing doesn't show as loading. */
  refresh(scope: CronScope, options?: { silent?: boolean }): Promise<void>;
}

/** The page's lists. Each visit to the page has its own, so nothing outlives a change of user. */
export function createTaskLists(list: (scope: CronScope) => Promise<CronTask[]>, storage: PageStorage) {
  const refreshSeq = { 'my-pc': 0, 'cloud-pc': 0 };
  const { tasks: saved } = readSnapshot(storage);
  const restore = (scope: CronScope): ScopeList => {
    const tasks = saved.filter((task) => task.scope === scope);
    return { ...(tasks.length > 0 && { tasks }), loadingCount: 0, isUnavailable: false };
  };

  return createStore<TaskLists>((set, get) => ({
    lists: { 'my-pc': restore('my-pc'), 'cloud-pc': restore('cloud-pc') },
    errorBanner: '',
    showError: (errorBanner) => set({ errorBanner }),
    async refresh(scope, { silent = false } = {}) {
      const change = (patch: Partial<ScopeList>) =>
        set(({ lists }) => ({ lists: { ...lists, [scope]: { ...lists[scope], ...patch } } }));
      const countLoading = (step: number) =>
        !silent && change({ loadingCount: get().lists[scope].loadingCount + step });
      const seq = ++refreshSeq[scope];
      countLoading(1);
      // The cloud may take long to answer. Until then, the hint about an earlier failure would look like the answer.
      if (!silent && scope === 'cloud-pc') change({ isUnavailable: false });
      const tasks = await list(scope).catch(() => undefined);
      if (seq === refreshSeq[scope]) {
        change({ ...(tasks && { tasks }), isUnavailable: !tasks });
        if (tasks) set({ errorBanner: '' });
      }
      countLoading(-1);
    },
  }));
}
