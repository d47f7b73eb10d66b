import { expect, it } from 'vitest';
import type { SkillRecord } from '#shared/skills/skills';
import { setSelectedSkillsEnabled, uninstallSelectedSkills } from './batch-actions.ts';

const skill = (id: string, more: Partial<SkillRecord> = {}) =>
  ({ id, name: id, source: 'market', enabled: true, ...more }) as SkillRecord;

/** Calls for a skill named "broken" fail, and no call changes what a reload returns. */
function openPage(skills: SkillRecord[]) {
  const page = { skills, message: '', calls: 0, dropped: [] as string[] };
  async function call(id: string): Promise<void> {
    page.calls += 1;
    if (id === 'broken') throw new Error('失败');
  }
  const deps: Parameters<typeof uninstallSelectedSkills>[0] = {
    skills: { uninstall: call, setEnabled: call },
    setInstalled: (change) => (page.skills = typeof change === 'function' ? change(page.skills) : change),
    dropSkillChips: (names) => void page.dropped.push(...names),
    whileBusy: (_ids, action) => action(),
    reload: async () => skills,
    showMessage: (text) => (page.message = text),
  };
  return { page, deps };
}

it('leaves built-in skills, and brings back those that could not be removed', async () => {
  const skills = [skill('broken'), skill('a'), skill('own', { source: 'builtin' })];
  const { page, deps } = openPage(skills);
  await uninstallSelectedSkills(deps, skills);
  expect(page).toMatchObject({ skills: [{ id: 'own' }, { id: 'broken' }], message: '1 个技能卸载失败，请稍后重试' });
  expect(page.dropped).toEqual(['a']);
  await uninstallSelectedSkills(deps, skills.slice(2));
  expect(page).toMatchObject({ calls: 2, message: '内置技能不可卸载' });
});

it('switches at most 20 skills, and counts those that did not change as failed', async () => {
  const skills = Array.from({ length: 21 }, (_, index) => skill(`s${index}`));
  const { page, deps } = openPage(skills);
  await setSelectedSkillsEnabled(deps, skills, false);
  expect(page).toMatchObject({ calls: 0, message: '一次最多批量设置 20 个技能，请减少选择后重试' });
  await setSelectedSkillsEnabled(deps, skills.with(0, skill('off', { enabled: false })), false);
  expect(page).toMatchObject({ calls: 20, message: '20 个技能设置失败，请稍后重试' });
});
