import { expect, test } from 'vitest';
import { neededNode } from './prepare.mjs';

test.each([
  ['20.9.0', 'linux', '20.19'],
  ['22.22.0', 'win32', undefined],
  ['23.0.0', 'win32', '24.13.1'],
  ['24.2.0', 'win32', '24.13.1'],
  ['24.2.0', 'linux', undefined],
  ['24.13.1', 'win32', undefined],
])('Node %s on %s: needed instead is %s', (version, platform, needed) => {
  expect(neededNode(version, platform)).toBe(needed);
});
