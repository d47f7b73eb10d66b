import { expect, test } from 'vitest';
import { orderRanges } from './shift-formula.ts';

test.each([
  ['=SUM(B$5:B1)', '=SUM(B1:B$5)'],
  ['=SUM($C3:A$1)', '=SUM(A$1:$C3)'],
  ['=SUM(A$5:$C1)', '=SUM(A1:$C$5)'],
  ["=SUM('$3:1'!$aa9:B10)+S1!$5:1+C:$A", "=SUM('$3:1'!B9:$aa10)+S1!1:$5+$A:C"],
  ['=== 14:05 ===', '=== 14:05 ==='],
  ['=B$5:INDEX(A:A,2)&"B$5:B1"&T[B$5:B1]&S1!B$5:S1!B1', '=B$5:INDEX(A:A,2)&"B$5:B1"&T[B$5:B1]&S1!B$5:S1!B1'],
])('%s means %s', (typed, ordered) => {
  expect(orderRanges(typed)).toBe(ordered);
});
