import { expect, test } from 'vitest';
import { layOutAxisLabels } from './axis-labels.ts';

test.each([
  ['short labels', ['一月', '二月'], 40, {}],
  ['several words', ['North China', 'South'], 60, { width: 56, overflow: 'break' }],
  ['Chinese text', ['华东地区销售', '华南'], 40, { width: 36, overflow: 'break' }],
  ['long words', ['September', 'October'], 60, { rotate: 45, interval: 0 }],
  ['many labels', ['2026-01-01', '2026-01-02'], 5, { rotate: 45, interval: 2 }],
])('lays out %s', (_, texts, room, layout) => {
  const widthOf = (text: string) => text.length * 10;
  expect(layOutAxisLabels(texts, { room, lineHeight: 13, widthOf })).toEqual(layout);
});
