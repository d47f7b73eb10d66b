/*
 * The first test imitates a restart by importing the snapshot module again, so that its index in
 * memory is lost while the Map behind localStorage stays. The second checks which icons a local
 * skill may show.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SkillRecord } from '#shared/skills/skills';
import { skillIconOf } from './market-snapshot.ts';

test('an installed skill keeps its market title after a restart, although a large market is stored in part', async () => {
  const items = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => items.get(key),
    setItem: (key: string, text: string) => items.set(key, text),
  };
  vi.stubGlobal('localStorage', localStorage);
  onTestFinished(() => void vi.unstubAllGlobals());
  // Each description has 1000 characters, so the descriptions alone come to 900,000.
  const skills = Array.from({ length: 900 }, (_, index) => {
    return {
      id: `skill-${index}`,
      slug: `skill-${index}`,
      name: `技能 ${index}`,
      category: '',
      description: '介绍'.repeat(500),
    };
  });
  const installed = [{ id: 'skill-899', name: 'skill-899', source: 'market' }] as SkillRecord[];
  const restart = () => (vi.resetModules(), import('./market-snapshot.ts'));

  const first = await restart();
  first.writeMarketSnapshot({
    pageId: 'p',
    pageName: '',
    columns: [{ columnId: 'c', columnName: '', order: 0, contents: skills }],
  });
  // The title is noted while the index in memory still covers the whole market.
  first.noteSkillTitles(installed, new Map());
  const second = await restart();
  // This skill wasn't installed, so no title was noted for it, and the bare name shows that the
  // stored market lacks it.
  expect(second.skillDisplayOf('skill-898')).toBe('skill-898');
  // If the market lacks the item, noting again must keep the earlier title and not replace it with
  // the record's name.
  second.noteSkillTitles(installed, new Map());
  expect(second.skillDisplayOf('skill-899')).toBe('技能 899');
});

test.each([
  ['📊', '📊'],
  ['https://evil.example/?pay=8000', undefined],
  ['HTTP:evil.example', undefined],
])('a skill of the user with the icon %j shows %j', (icon, shown) =>
  expect(skillIconOf({ id: 'a', icon, source: 'local' })).toBe(shown),
);
