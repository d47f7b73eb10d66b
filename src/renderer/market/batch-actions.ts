import type { ZarnApi } from '#shared/bridge/contract';
import { mapLimited } from '#shared/lib/async';
import type { SkillRecord } from '#shared/skills/skills';
import type { InstalledSkills } from './installed-store.ts';

const BATCH_MAX_TARGETS = 20;
const BATCH_CONCURRENCY = 3;

interface BatchDeps extends Pick<InstalledSkills, 'setInstalled' | 'whileBusy' | 'reload'> {
  skills: Pick<ZarnApi['skills'], 'uninstall' | 'setEnabled'>;
  dropSkillChips(names: string[]): void;
  showMessage(text: string): void;
}

/** Resolves to the skills whose call failed. */
async function callEach(targets: SkillRecord[], call: (id: string) => Promise<void>): Promise<SkillRecord[]> {
  const failures = await mapLimited(targets, BATCH_CONCURRENCY, (skill) =>
    call(skill.id).then(
      () => [],
      () => [skill],
    ),
  );
  return failures.flat();
}

const idsOf = (skills: SkillRecord[]) => skills.map(({ id }) => id);
const except = (skills: SkillRecord[], others: SkillRecord[]) => skills.filter(({ id }) => !idsOf(others).includes(id));

export async function uninstallSelectedSkills(deps: BatchDeps, selected: SkillRecord[]): Promise<void> {
  const targets = selected.filter(({ source }) => source !== 'builtin');
  if (targets.length === 0) return deps.showMessage('内置技能不可卸载');
  deps.showMessage('');
  deps.setInstalled((skills) => except(skills, targets));
  const failed = await deps.whileBusy(idsOf(targets), () => callEach(targets, deps.skills.uninstall));
  deps.dropSkillChips(except(targets, failed).map(({ name }) => name));
  if (failed.length === 0) return;
  deps.setInstalled((skills) => [...skills, ...except(failed, skills)]);
  deps.showMessage(`${failed.length} 个技能卸载失败，请稍后重试`);
}

export async function setSelectedSkillsEnabled(
  deps: BatchDeps,
  selected: SkillRecord[],
  enabled: boolean,
): Promise<void> {
  const targets = selected.filter((skill) => skill.enabled !== enabled);
  if (targets.length === 0) return;
  if (targets.length > BATCH_MAX_TARGETS) {
    return deps.showMessage(`一次最多批量设置 ${BATCH_MAX_TARGETS} 个技能，请减少选择后重试`);
  }
  deps.showMessage('');
  const failed = await deps.whileBusy(idsOf(targets), async () => {
    const rejected = await callEach(targets, (id) => deps.skills.setEnabled(id, enabled));
    const changed = idsOf(except(targets, rejected));
    deps.setInstalled((skills) => skills.map((skill) => (changed.includes(skill.id) ? { ...skill, enabled } : skill)));
    // A call may succeed without changing the skill.
    const confirmed = (await deps.reload())?.filter((skill) => skill.enabled === enabled);
    return confirmed ? except(targets, confirmed) : rejected;
  });
  if (failed.length > 0) deps.showMessage(`${failed.length} 个技能设置失败，请稍后重试`);
}
