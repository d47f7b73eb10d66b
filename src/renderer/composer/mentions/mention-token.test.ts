import { expect, test } from 'vitest';
import { CHIP_CHARACTER as CHIP } from '../editor/chip-character.ts';
import { parseMentionToken } from './mention-token.ts';

test.each([
  ['a file after a blank', '比较 @汇报', '@汇报'],
  ['a file after a Chinese character', '请比较@汇报', '@汇报'],
  ['a file after a chip', `比较 ${CHIP}@表格`, '@表格'],
  ['the later of two files', '比较@汇报和@表', '@表'],
  ['a file with an "@" in its name', '@logo@2x', '@logo@2x'],
  ['an e-mail address', '发给 li_@example.com', undefined],
  ['a path', '看看 node_modules/@types', undefined],
  ['a skill', '用 /翻译', '/翻译'],
  ['a skill command', '用 /skill 翻译', '/翻译'],
  ['a skill after a chip', `${CHIP}/翻译`, undefined],
  ['a slash within a word', '和/或', undefined],
  ['a path after a blank', '运行 /tmp/a.sh', undefined],
])('the menu knows %s', (_, before, expected) => {
  const token = parseMentionToken(before, before.length);
  expect(token && token.trigger + token.query).toBe(expected);
});
