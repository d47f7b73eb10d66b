import { expect, test } from 'vitest';
import { coversScope } from './session.ts';

test.each([
  ['a b c', 'c a', true],
  ['a', 'a b', false],
  ['ab', 'a', false],
  ['', 'a', true],
])('granted "%s" covers "%s": %s', (granted, required, expected) => {
  expect(coversScope(granted, required)).toBe(expected);
});
