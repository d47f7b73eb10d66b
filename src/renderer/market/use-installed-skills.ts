import { useEffect } from 'react';
import type { NavigateFunction } from 'react-router-dom';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, useHealthStore } from '../store/index.ts';
import { type InstalledSkills, useInstalledSkillStore } from './installed-store.ts';

/** Keeps the installed skills up to date while the page is open. */
export function useInstalledSkills(): InstalledSkills {
  const installed = useInstalledSkillStore();
  const { reload, forgetErrors } = installed;
  const phase = useHealthStore((state) => state.health?.phase);
  // The list is empty until the agent runs.
  useEffect(() => void reload(), [reload, phase]);
  // A market update changes what is installed.
  useEffect(() => zarn.skills.onUpdateStateChanged(() => void reload()), [reload]);
  useEffect(() => forgetErrors, [forgetErrors]);
  return installed;
}

/** Opens a new task with the skill, and the query if there is one, in its composer. */
export function openSkillConversation(navigate: NavigateFunction, name: string, query?: string): void {
  const { beginNewConversation, setPendingSkillInvoke } = useAppStore.getState();
  beginNewConversation();
  setPendingSkillInvoke({ names: [name], ...(query && { query }) });
  void navigate('/');
}
