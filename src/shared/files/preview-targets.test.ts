/*
 * Pins sizes at the unit borders: the unit is picked before rounding, hence "1024KB".
 */
import { expect, test } from 'vitest';
import { formatFileSize } from './preview-targets.ts';

test.each([
  [-1, '0B'],
  [1023, '1023B'],
  [1536, '2KB'],
  [1024 ** 2 - 1, '1024KB'],
  [1.5 * 1024 ** 2, '1.5MB'],
  [3 * 1024 ** 3, '3GB'],
])('%d bytes are shown as %s', (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text);
});
