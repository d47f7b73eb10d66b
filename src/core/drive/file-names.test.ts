import { expect, test } from 'vitest';
import { sanitizeFileName } from './file-names.ts';

test.each([
  ['../../a:b.txt', '_.._a_b.txt'],
  ['. .hidden', 'hidden'],
  ['  ', 'file'],
  [undefined, 'file'],
  ['nul.tar.gz', '_nul.tar.gz'],
  ['CON', '_CON'],
  ['console.txt', 'console.txt'],
  ['报告.docx. .', '报告.docx'],
  [`${'长'.repeat(200)}.txt`, `${'长'.repeat(60)}.txt`],
])('the name %j becomes %j', (name, safe) => {
  expect(sanitizeFileName(name)).toBe(safe);
});
