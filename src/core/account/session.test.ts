/*
 * Checks coversScope for word order, whole-word matches, an empty grant, and a recorded request,
 * which takes precedence over the granted scope.
 */
import { expect, test } from 'vitest';
import { coversScope } from './session.ts';

test.each([
  [{ scope: 'a b c' }, 'c a', true],
  [{ scope: 'a' }, 'a b', false],
  [{ scope: 'ab' }, 'a', false],
  [{ scope: '' }, 'a', true],
  [{ scope: 'renamed', requestedScope: 'a b' }, 'b a', true],
  [{ scope: 'a b', requestedScope: 'a' }, 'a b', false],
])('a session with %j covers "%s": %s', (session, required, expected) => {
  expect(coversScope(session, required)).toBe(expected);
});
