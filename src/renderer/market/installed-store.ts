import { create } from 'zustand';
import type { SkillRecord } from '#shared/skills/skills';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, useHealthStore, userSwitch } from '../store/index.ts';

/** Outlives the pages, so that an install that the user has left behind still shows its progress and its result. */
export interface InstalledSkills {
  installedSkills: SkillRecord[];
  isLoaded: boolean;
  hasFailed: boolean;
  /** The items with a running action. The market's items have other ids than the installed skills. */
  busyIds: ReadonlySet<string>;
  /** The last failure of each item. An installed skill's id is a name that anybody may have chosen. */
  actionErrors: ReadonlyMap<string, string>;
  setInstalled(change: SkillRecord[] | ((skills: SkillRecord[]) => SkillRecord[])): void;
  /** Resolves to undefined if the list can't be read. */
  reload(): Promise<SkillRecord[] | undefined>;
  isBusy(id: string): boolean;
  whileBusy<Result>(ids: string[], action: () => Promise<Result>): Promise<Result>;
  /** Resolves to whether the action ran and succeeded. A call for a busy item is ignored. */
  run(id: string, action: () => Promise<void>, failure: string): Promise<boolean>;
  /** Resolves to whether the skill was removed. `itemId` is the id under which the page shows it. */
  uninstall(skill: SkillRecord | undefined, itemId: string): Promise<boolean>;
  forgetErrors(): void;
}

const EMPTY = {
  installedSkills: [],
  isLoaded: false,
  hasFailed: false,
  busyIds: new Set<string>(),
  actionErrors: new Map<string, string>(),
};

export const useInstalledSkillStore = create<InstalledSkills>()((set, get) => {
  const setError = (id: string, text: string) => set({ actionErrors: new Map(get().actionErrors).set(id, text) });
  let changes = 0;

  return {
    ...EMPTY,
    setInstalled(change) {
      changes += 1;
      set({ installedSkills: typeof change === 'function' ? change(get().installedSkills) : change });
    },
    async reload() {
      const { signal } = userSwitch.user;
      const changesBefore = changes;
      const installedSkills = await zarn.skills.list().catch(() => undefined);
      // The list is read again once the agent runs.
      const isAgentDown = !installedSkills && useHealthStore.getState().health?.phase !== 'running';
      if (signal.aborted || isAgentDown) return undefined;
      // The click that returns to the window may also switch a skill, which this list doesn't tell yet.
      if (changes !== changesBefore) return get().reload();
      set({ ...(installedSkills && { installedSkills }), hasFailed: !installedSkills, isLoaded: true });
      return installedSkills;
    },
    isBusy: (id) => get().busyIds.has(id),
    async whileBusy(ids, action) {
      set({ busyIds: new Set([...get().busyIds, ...ids]) });
      try {
        return await action();
      } finally {
        set({ busyIds: new Set([...get().busyIds].filter((id) => !ids.includes(id))) });
      }
    },
    async run(id, action, failure) {
      if (get().isBusy(id)) return false;
      const { signal } = userSwitch.user;
      setError(id, '');
      try {
        await get().whileBusy([id], action);
        return true;
      } catch (error) {
        if (!signal.aborted) setError(id, friendlyIpcErrorMessage(error, failure));
        return false;
      }
    },
    async uninstall(skill, itemId) {
      if (!skill || skill.source === 'builtin') return false;
      const remove = async () => {
        await zarn.skills.uninstall(skill.id);
        get().setInstalled((skills) => skills.filter(({ id }) => id !== skill.id));
        useAppStore.getState().dropSkillChips([skill.name]);
      };
      return get().run(itemId, remove, '卸载失败，请稍后重试');
    },
    forgetErrors: () => set({ actionErrors: EMPTY.actionErrors }),
  };
});

userSwitch.register({ reset: () => useInstalledSkillStore.setState(EMPTY) });
