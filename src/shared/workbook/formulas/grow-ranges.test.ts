import { expect, test } from 'vitest';
import { growTotals, isListItem } from './grow-ranges.ts';

// The number was typed into C5, and the first total is in C8.
const place = { row: 5, column: 3, last: 4, next: 8 };

test.each([
  [
    ['=SUM(C2:C4)', '=AVERAGE(C2:C4)', '=C6*2'],
    ['=SUM(C2:C5)', '=AVERAGE(C2:C5)'],
  ],
  [['=sum(c2:c4)+SUBTOTAL(109,$C$2:$C$4)&"C2:C4"'], ['=sum(c2:c5)+SUBTOTAL(109,$C$2:$C$5)&"C2:C4"']],
  // Another total is next, or the list ends elsewhere.
  [['=SUM(C9:C12)', '=SUM(C2:C4)'], []],
  [["=SUM(C2:C3)+SUM(明细!C2:C4,'C'!C2:C4)"], []],
  // It is counted elsewhere.
  [['=SUM(C2:C4)/C5'], []],
  [['=SUM(C2:C4,C5:C5)'], []],
  [['=SUM(C2:C4)', '=C6-C5'], []],
  // The year's total counts the months that are still blank, and that of its first half doesn't.
  [['=SUM(C2:C4)', '=SUM(C2:C7)'], []],
  // The tax belongs to the total.
  [['=SUM(C2:C4)*6%', '=SUM(C2:C8)'], ['=SUM(C2:C5)*6%']],
  // The other column would have to grow too.
  [['=SUM(C2:C4)/SUM(B2:B4)'], []],
  [['=SUMIF(B2:B4,"x",C2:C4)'], []],
  [['=SUM(C2:C4*单价)'], []],
  [['=SORT(C2:C4)'], []],
])('the totals %j become %j', (formulas, grown) => {
  expect(Array.from(growTotals(formulas, '=A4*B4', place).values())).toEqual(grown);
});

test.each([
  ['=SUM(C2:C4)/2', '=SUM(C2:C3)', []],
  ['=SUBTOTAL(9,C2:C4)', '=SUBTOTAL(9,C2:C3)', ['=SUBTOTAL(9,C2:C5)']],
  ['=SUM(C2:C4)/2', '=C3*1.05', ['=SUM(C2:C5)/2']],
])('the total %s with %s above the typed number becomes %j', (total, above, grown) => {
  expect(Array.from(growTotals([total], above, place).values())).toEqual(grown);
});

test.each([
  [
    ['=SUM(C1:C2)', '=MAX(C1:C3)'],
    ['=SUM(C1:C5)', '=MAX(C1:C5)'],
  ],
  [['=SUM(C1:C2)', '=C8-C4'], []],
])('with blank cells in C3 and C4, the totals %j become %j', (formulas, grown) => {
  expect(Array.from(growTotals(formulas, '', { ...place, last: 2 }).values())).toEqual(grown);
});

test.each([
  ['=A5*B5+明细!C9', '', true],
  ['=A5*$E$1', '=A4*$E$1', true],
  ['=C4+B5', '=C3+B4', true],
  ['=SUM(C2:C4)', '=SUM(C2:C3)', false],
  ['=E1', '', false],
  // D5 is computed from the total.
  ['=B5*D5', '=B4*D4', false],
])('%s in C5 is a part of the list with %s above: %s', (formula, above, expected) => {
  const formulas: Record<string, string> = {
    '5 3': formula,
    '4 3': above,
    '5 1': '=A4',
    '5 4': '=F1',
    '1 6': '=C6+D5',
  };
  expect(isListItem(5, 3, (row, column) => formulas[`${row} ${column}`] ?? '')).toBe(expected);
});
