import { useEffect, useRef } from 'react';
import type { Environment } from '#shared/chat/chat';
import type { PlacedChip } from '../chat-model/composer-draft.ts';
import { skillDisplayOf } from '../market/market-snapshot.ts';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { newTaskEnvironment } from '../store/environment.ts';
import { showToast, useAppStore } from '../store/index.ts';

/** A little longer than the local controls take to fold away. */
const CLOUD_SWITCH_DELAY_MS = 240;

/** The cloud agent doesn't have the skills of this computer. Returns those that were in the draft. */
function dropSkills(): PlacedChip[] {
  const { composerDrafts, updateComposerDraft } = useAppStore.getState();
  const key = composerDraftKey(undefined);
  const isSkill = ({ kind }: PlacedChip) => kind === 'skill';
  const skills = composerDrafts[key]?.chips.filter(isSkill) ?? [];
  if (skills.length === 0) return [];
  updateComposerDraft(key, (draft) => ({ ...draft, chips: draft.chips.filter((chip) => !isSkill(chip)) }));
  showToast(
    `已移除${skills.map(({ name }) => `「${skillDisplayOf(name)}」`).join('')}：云端不能使用这台电脑上的技能`,
    5000,
  );
  return skills;
}

/** For a user who has chosen the cloud by mistake. */
function restoreSkills(skills: PlacedChip[]): void {
  useAppStore.getState().updateComposerDraft(composerDraftKey(undefined), (draft) => {
    const returned = skills.map((chip) => ({ ...chip, offset: Math.min(chip.offset, draft.text.length) }));
    return { ...draft, chips: [...draft.chips, ...returned].toSorted((a, b) => a.offset - b.offset) };
  });
}

/** The environment that the composer shows, and the user's choice of another. */
export function useEnvironmentChoice() {
  const environment = useAppStore(newTaskEnvironment);
  const switching = useAppStore((state) => state.environmentSwitching);
  const planned = useAppStore((state) => state.plannedEnvironment);
  const droppedSkills = useRef<PlacedChip[]>([]);

  // The plan is in the store, so that a task which is sent before the switch begins goes to the cloud too.
  useEffect(() => {
    if (!planned) return;
    const { planEnvironment, setEnvironment } = useAppStore.getState();
    const timer = setTimeout(() => {
      void setEnvironment(planned);
      planEnvironment(undefined);
    }, CLOUD_SWITCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      planEnvironment(undefined);
    };
  }, [planned]);

  function changeEnvironment(target: Environment): void {
    if (target === environment || switching) return;
    const { planEnvironment, setEnvironment, setModel } = useAppStore.getState();
    setModel('auto');
    if (target === '云端') droppedSkills.current = dropSkills();
    else restoreSkills(droppedSkills.current.splice(0));
    planEnvironment(target === '云端' ? target : undefined);
    if (target === '本地') void setEnvironment(target);
  }

  return { environment, switching, changeEnvironment };
}
