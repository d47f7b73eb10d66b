import { expect, test } from 'vitest';
import { growRanges } from './grow-ranges.ts';

// The number was typed into C5.
test.each([
  ['=SUM(C2:C4)', '=SUM(C2:C5)'],
  ['=SUBTOTAL(109,$C$2:$C$4)+SUM(B2:B4)&"C2:C4"', '=SUBTOTAL(109,$C$2:$C$5)+SUM(B2:B4)&"C2:C4"'],
  ['=SUM(C2:C4)/C5', undefined],
  ["=SUM(C2:C3)+SUM(B2:C4)+SUM(明细!C2:C4,'C'!C2:C4)", undefined],
])('the total %s becomes %s', (formula, grown) => {
  expect(growRanges(formula, 4, 2)).toBe(grown);
});
