import { useCallback, useEffect, useState } from 'react';
import type { NavigateFunction } from 'react-router-dom';
import type { SkillRecord } from '#shared/skills/skills';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, useHealthStore } from '../store/index.ts';
import { useItemActions } from '../ui/use-item-actions.ts';

export type InstalledSkills = ReturnType<typeof useInstalledSkills>;

/** A page's copy of the installed skills, and the state of the actions on them. */
export function useInstalledSkills() {
  const [installedSkills, setInstalled] = useState<SkillRecord[]>([]);
  const [isLoaded, setLoaded] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const actions = useItemActions();
  const phase = useHealthStore((state) => state.health?.phase);

  /** Resolves to undefined if the list can't be read. */
  const reload = useCallback(
    () =>
      zarn.skills
        .list()
        .catch(() => undefined)
        .then((skills) => {
          if (skills) setInstalled(skills);
          setFailed(!skills);
          setLoaded(true);
          return skills;
        }),
    [],
  );
  // The list is empty until the agent runs.
  useEffect(() => void reload(), [reload, phase]);

  /** Resolves to whether the skill was removed. `itemId` is the id under which the page shows it. */
  async function uninstall(skill: SkillRecord | undefined, itemId: string): Promise<boolean> {
    if (!skill || skill.source === 'builtin') return false;
    const remove = async () => {
      await zarn.skills.uninstall(skill.id);
      setInstalled((skills) => skills.filter(({ id }) => id !== skill.id));
    };
    return actions.run(itemId, remove, '卸载失败，请稍后重试');
  }

  return { installedSkills, setInstalled, isLoaded, hasFailed, reload, uninstall, ...actions };
}

/** Opens a new task with the skill, and the query if there is one, in its composer. */
export function openSkillConversation(navigate: NavigateFunction, name: string, query?: string): void {
  const { beginNewConversation, setPendingSkillInvoke } = useAppStore.getState();
  beginNewConversation();
  setPendingSkillInvoke({ names: [name], ...(query && { query }) });
  void navigate('/');
}
