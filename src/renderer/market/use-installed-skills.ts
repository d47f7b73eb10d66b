import { useEffect, useRef } from 'react';
import type { NavigateFunction } from 'react-router-dom';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, useHealthStore } from '../store/index.ts';
import { useListedSkills } from './connector-skills.ts';
import { type InstalledSkills, useInstalledSkillStore } from './installed-store.ts';

/** Keeps the installed skills up to date while the page is open. */
export function useInstalledSkills(): InstalledSkills {
  const store = useInstalledSkillStore();
  const installed = { ...store, installedSkills: useListedSkills(store.installedSkills) };
  const { reload, forgetErrors } = installed;
  const isAgentUp = useHealthStore((state) => state.health?.phase === 'running');
  const hasAgentFailed = useHealthStore((state) => Boolean(state.health?.error));
  const isFirst = useRef(true);
  useEffect(() => {
    // A request starts the agent if it has stopped. One after each stop would never let a crashing agent rest.
    if (isAgentUp || isFirst.current) void reload();
    isFirst.current = false;
  }, [reload, isAgentUp]);
  // The user may have edited a skill in another program.
  useEffect(() => {
    if (!isAgentUp) return;
    const refresh = () => void reload();
    addEventListener('focus', refresh);
    return () => removeEventListener('focus', refresh);
  }, [reload, isAgentUp]);
  // A market update changes what is installed.
  useEffect(() => zarn.skills.onUpdateStateChanged(() => void reload()), [reload]);
  useEffect(() => forgetErrors, [forgetErrors]);
  return !installed.isLoaded && hasAgentFailed ? { ...installed, isLoaded: true, hasFailed: true } : installed;
}

/** Opens a new task with the skill, and the query if there is one, in its composer. */
export function openSkillConversation(navigate: NavigateFunction, name: string, query?: string): void {
  const { beginNewConversation, setPendingSkillInvoke } = useAppStore.getState();
  beginNewConversation();
  setPendingSkillInvoke({ names: [name], ...(query && { query }) });
  void navigate('/');
}
