import { expect, test } from 'vitest';
import { cleanFileName, sanitizeFileName } from './file-names.ts';

test.each([
  ['../../a:b.txt', '_.._a_b.txt'],
  ['. .hidden', 'hidden'],
  ['  ', 'file'],
  [undefined, 'file'],
  ['nul.tar.gz', '_nul.tar.gz'],
  ['CON', '_CON'],
  ['console.txt', 'console.txt'],
  ['报告.docx. .', '报告.docx'],
  [`${'长'.repeat(70)}.txt`, `${'长'.repeat(70)}.txt`],
])('the name %j becomes %j', (name, safe) => {
  expect([sanitizeFileName(name), cleanFileName(name)]).toEqual([safe, safe]);
});

test('only a name for the disk is cut, and leaves room for a number', () => {
  const name = `${'长'.repeat(200)}.txt`;
  expect(cleanFileName(name)).toBe(name);
  expect(sanitizeFileName(name)).toMatch(/^长{73,120}\.txt$/);
});
