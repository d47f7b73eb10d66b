/*
 * Pins down the text helpers of the log: reading a category and a conversation id from a message,
 * naming log files, masking secrets, formatting times and cutting down audit values. The cases
 * compare fixed inputs with exact results and share no state.
 */
import { expect, test } from 'vitest';
import { sanitizeAuditValue } from './audit.ts';
import { conversationLogFileName, inferConversationId, splitLogCategory } from './lines.ts';
import { formatError, maskCredentialInJson, maskIdentifier, maskSecret } from './masks.ts';
import { formatLogPipeTime } from './times.ts';

// Only the first bracket becomes the category. A name with a blank or with 33 letters is not
// accepted, so the whole message stays as text under "app".
test.each([
  ['  [a] x', 'a', 'x'],
  ['[E2A][stdio] x', 'E2A', '[stdio] x'],
  ['[with blank] x', 'app', '[with blank] x'],
  [`[${'a'.repeat(33)}] x`, 'app', `[${'a'.repeat(33)}] x`],
])('extracts the category from %j', (message, category, text) => {
  expect(splitLogCategory(message)).toEqual({ category, text });
});

// The id ends at a blank or a bar, even inside quotes, and placeholders for an empty value count
// as no id.
test.each([
  ['conversationId=cloud-1-ab|more', 'cloud-1-ab'],
  ['session="x y"', 'x'],
  ['session= x', undefined],
  ['sessionid=(空)', undefined],
  ['session_id=(None)', undefined],
])('extracts the conversation id from %j', (message, id) => {
  expect(inferConversationId(message)).toBe(id);
});

// The two dots shrink to one underscore, but each Chinese character gets its own.
test.each([
  [' a/b..c ', 'a_b_c'],
  ['任务', '__'],
  ['  ', 'unknown'],
  ['a'.repeat(60), 'a'.repeat(48)],
])('names the log file for conversation %j', (id, readable) => {
  expect(conversationLogFileName(id)).toMatch(new RegExp(`^conversation-${readable}-[0-9a-f]{12}\\.log$`));
});

test('masks secrets and identifiers', () => {
  // A masked secret reveals only its length, an identifier at most its first four characters.
  expect([maskSecret(''), maskSecret('abcdef'), maskIdentifier('ab'), maskIdentifier('12345678')]).toEqual([
    '(空)',
    '***_6',
    'ab****',
    '1234****',
  ]);
  expect(maskCredentialInJson({ accessToken: 'abc', uid: '12345678', a: [{ Authorization: 'Bearer x' }] })).toBe(
    '{"accessToken":"***_3","uid":"1234****","a":[{"Authorization":"***_8"}]}',
  );
  // With its two quotes the JSON text has 2500 characters. The 2000 that are kept are the opening
  // quote and 1999 letters.
  expect(maskCredentialInJson('x'.repeat(2498))).toBe(`"${'x'.repeat(1999)}…(truncated 2500)`);
  expect([formatError(new TypeError('no')), formatError({ a: 1 }), formatError(undefined)]).toEqual([
    'TypeError: no',
    '{"a":1}',
    'undefined',
  ]);
  expect(formatLogPipeTime(new Date('2024-03-06T16:00:00Z'))).toBe('20240307T000000');
});

test('limits the length, item count and depth of audit values', () => {
  // Seven nested objects are one too many, so the innermost is replaced.
  const deep = { a: { a: { a: { a: { a: { a: { a: 1 } } } } } } };
  expect(
    sanitizeAuditValue({ refresh_token: 'x', 'X-Password': { a: 1 }, messageLength: 3, long: 'x'.repeat(600), deep }),
  ).toEqual({
    refresh_token: '[redacted]',
    'X-Password': '[redacted]',
    messageLength: 3,
    long: `${'x'.repeat(512)}…`,
    deep: { a: { a: { a: { a: { a: { a: '[truncated]' } } } } } },
  });
  expect(sanitizeAuditValue(Array(60).fill(null))).toHaveLength(50);
});
