/*
 * Checks which invisible characters are spelled out and which are left alone because the text
 * needs them.
 */
import { expect, test } from 'vitest';
import { visibleText } from './visible-text.ts';

test.each([
  ['报告\u202Efdp.exe', '报告[U+202E]fdp.exe'],
  ['# 只列出\rrm -rf x', '# 只列出[U+000D]rm -rf x'],
  ['// 注释\u2028evil()', '// 注释[U+2028]evil()'],
  ['to\u200Bken \u001B[8m\u00AD\u3164\uFE0F', 'to[U+200B]ken [U+001B][8m[U+00AD][U+3164][U+FE0F]'],
  ['报\u200C告 to\u200Dken', '报[U+200C]告 to[U+200D]ken'],
  ['a\u{E0041}b', 'a[U+E0041]b'],
])('%j is shown as %j', (text, shown) => {
  expect(visibleText(text)).toBe(shown);
});

// U+200D stays between emoji or Devanagari letters, though it is shown between Latin ones; "\r"
// stays before "\n".
test.each(['ls "שלום"\r\n\tend\n', '👩🏽\u200D💻 ❤\uFE0F\u200D🔥 1\uFE0F\u20E3 ①　é', 'می\u200Cخواهم क्\u200Dष'])(
  '%j stays as it is',
  (text) => {
    expect(visibleText(text)).toBe(text);
  },
);
