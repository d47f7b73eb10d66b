import { expect, test } from 'vitest';
import { positionFor } from './position.ts';

test.each([
  ['below the anchor', { x: 100, y: 100, height: 20 }, { left: 100, top: 128 }],
  ['above an anchor near the bottom', { x: 100, y: 500, height: 20 }, { left: 100, top: 296 }],
  ['inside the right edge', { x: 950, y: 0 }, { left: 672, top: 8 }],
  ['at the margin when neither side has room', { x: -40, y: 50, height: 520 }, { left: 8, top: 8 }],
])('places the popup %s', (_name, anchor, expected) => {
  expect(positionFor(anchor, { width: 1000, height: 600 })).toEqual(expected);
});
