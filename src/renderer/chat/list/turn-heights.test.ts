import { expect, test } from 'vitest';
import { TurnHeights } from './turn-heights.ts';

test('estimates an unmeasured turn at the median height', () => {
  const heights = new TurnHeights();
  expect(heights.estimate('x')).toBeGreaterThan(0);
  for (const [id, height] of Object.entries({ a: 100, b: 300.4, c: 200, report: 20_000, hidden: 0 }))
    heights.remember(id, height);
  expect(['b', 'report', 'hidden', 'x'].map((id) => heights.estimate(id))).toEqual([300, 20_000, 200, 200]);
});
