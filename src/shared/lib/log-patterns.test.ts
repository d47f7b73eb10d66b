/*
 * Runs sample texts through the whole rule list, before and after neutralizing.
 */
import { expect, test } from 'vitest';
import { LOG_PATTERNS, neutralizeLogText } from './log-patterns.ts';

/**
 * Drops the "log-" prefix that the ids share.
 */
const matches = (text: string) => LOG_PATTERNS.filter(({ pattern }) => pattern.test(text)).map(({ id }) => id.slice(4));

test.each([
  ['a\nb', ['crlf-injection']],
  ['%0a %0D', ['url-encoded-crlf']],
  ['a\u2028b', ['unicode-newline']],
  ['${JNDI :ldap', ['log4shell-jndi']],
  ['${::-j}', ['log4shell-obfuscated']],
  ['${env:HOME}', ['log4j-lookup']],
  [`{{{${'x'.repeat(80)}}}`, ['ssti-double-brace']],
  ['#{#{1}}', ['ssti-hash-brace']],
  ['${a.b()}', ['ssti-dollar-brace']],
  ['<%= 1 %>', ['ssti-percent-tag']],
  ['a\0 %00', ['null-byte']],
  ['\u001B[31m', ['ansi-escape']],
  [`%0b \${PATH} {{${'x'.repeat(81)}}}`, []],
])('%j matches %j, and nothing once it is neutralized', (text, ids) => {
  expect(matches(text)).toEqual(ids);
  // "#{#{1}}" holds two overlapping matches, so both of its "#" signs must be escaped to pass.
  expect(matches(neutralizeLogText(text))).toEqual([]);
  // A text without a match, like the near misses in the last row, must come back unchanged.
  expect(neutralizeLogText(text) === text).toBe(ids.length === 0);
});
