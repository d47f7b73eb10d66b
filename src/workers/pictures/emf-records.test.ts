import { expect, test } from 'vitest';
import { withoutSecondDrawing } from './emf-records.ts';

const header = [1, 0, 0, 0, 8, 0, 0, 0];
const line = [54, 0, 0, 0, 12, 0, 0, 0, 5, 5, 5, 5];
const comment = (isDual: number) => [70, 0, 0, 0, 20, 0, 0, 0, 8, 0, 0, 0, 0x45, 0x4d, 0x46, 0x2b, 1, 0x40, isDual, 0];

test.each([
  ['a second drawing is left out', [...header, ...comment(1), ...line], [...header, ...line]],
  ['the only drawing stays', [...header, ...comment(0), ...line], undefined],
  ['a damaged picture stays as it is', [...header, ...comment(1), ...line.slice(0, -1)], undefined],
  ['another format stays as it is', [0xd7, 0xcd, 0xc6, 0x9a, 8, 0, 0, 0], undefined],
])('%s', (_, picture, expected) => {
  expect([...withoutSecondDrawing(new Uint8Array(picture))]).toEqual(expected ?? picture);
});
