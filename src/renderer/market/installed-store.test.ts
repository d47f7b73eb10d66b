/*
 * Covers a list request that overlaps with a switch change, where the store has to discard the
 * first answer and ask again.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { SkillRecord } from '#shared/skills/skills';
import { stubPage } from '../store/testing/stub-page.ts';

afterEach(() => vi.unstubAllGlobals());

test('a list that was requested before a skill was switched off does not show it as switched on', async () => {
  const core = stubPage();
  const skill = { id: 'a', enabled: true } as SkillRecord;
  // Each call takes the next answer: first the outdated list, then the one with the skill switched
  // off.
  const lists = [[skill], [{ ...skill, enabled: false }]];
  vi.spyOn(core.zarn.skills, 'list').mockImplementation(async () => lists.shift()!);
  const { useInstalledSkillStore } = await import('./installed-store.ts');
  const { reload, setInstalled } = useInstalledSkillStore.getState();
  // Not awaited yet, so the change below lands while the first request is pending.
  const reading = reload();
  setInstalled([{ ...skill, enabled: false }]);
  await reading;
  expect(useInstalledSkillStore.getState().installedSkills).toMatchObject([{ enabled: false }]);
});
