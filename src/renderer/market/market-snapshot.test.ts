import { expect, test } from 'vitest';
import { skillIconOf } from './market-snapshot.ts';

test.each([
  ['📊', '📊'],
  ['https://evil.example/?pay=8000', undefined],
  ['HTTP:evil.example', undefined],
])('a skill of the user with the icon %j shows %j', (icon, shown) =>
  expect(skillIconOf({ id: 'a', icon, source: 'local' })).toBe(shown),
);
