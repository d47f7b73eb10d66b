/*
 * Checks sizes with no usable amount, both sides of 1024, and one beyond the largest unit.
 */
import { expect, test } from 'vitest';
import { formatBytes } from './format-bytes.ts';

test.each([
  [-1, '0 B'],
  [NaN, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1024 ** 5, '1024.0 TB'],
])('%d bytes: %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});
