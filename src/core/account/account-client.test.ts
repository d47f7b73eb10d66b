/*
 * Checks how a uid is read from a reply: trimmed if text, exact beyond the safe integers, and
 * empty for null.
 */
import { expect, test } from 'vitest';
import { readUid } from './account-client.ts';

test.each([
  ['{"uid":" 12 "}', '12'],
  ['{"uid":12}', '12'],
  ['{"a":1, "uid" : 9007199254740993123}', '9007199254740993123'],
  ['{"uid":null}', ''],
])('reads the uid from %s', (text, expected) => {
  expect(readUid((JSON.parse(text) as { uid: unknown }).uid, text)).toBe(expected);
});
