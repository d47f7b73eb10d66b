/*
 * Checks when axis labels are left as they are, wrapped, turned or thinned out.
 */
import { expect, test } from 'vitest';
import { layOutAxisLabels } from './axis-labels.ts';

test.each([
  ['short labels', ['一月', '二月'], 40, 90, {}],
  ['several words', ['North China', 'South'], 60, 90, { width: 56, overflow: 'break' }],
  ['Chinese text', ['华东地区销售', '华南'], 40, 90, { width: 36, overflow: 'break' }],
  ['long words', ['September', 'October'], 60, 90, { rotate: 45, interval: 0 }],
  ['many labels', ['2026-01-01', '2026-01-02'], 5, 90, { rotate: 45, interval: 2 }],
  ['long words in a low chart', ['September', 'October'], 60, 30, { interval: 1 }],
])('lays out %s', (_, texts, room, maxHeight, layout) => {
  // At ten pixels a character, "September" is 90 wide and takes about 64 in height when turned,
  // which fits into 90 but not 30.
  const widthOf = (text: string) => text.length * 10;
  expect(layOutAxisLabels(texts, { room, lineHeight: 13, maxHeight, widthOf })).toEqual(layout);
});
