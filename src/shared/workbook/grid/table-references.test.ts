import { expect, test } from 'vitest';
import { growReferences } from './table-references.ts';

test.each([
  ['SUM(三月!$B$2:$B$5)', 'SUM(三月!$B$2:$B$6)'],
  // The other sheets have their totals in row 6.
  ['SUM(一月:三月!$B$2:$B$5)', 'SUM(一月:三月!$B$2:$B$5)'],
  ['SUM([1]三月!$B$2:$B$5)', 'SUM([1]三月!$B$2:$B$5)'],
  ['SUMIFS($B$2:$B$5,F2:F5,"B2:B5")', 'SUMIFS($B$2:$B$6,F2:F6,"B2:B5")'],
  ['SUM(B$2:B5)/SUM($B$2:$B$5)', 'SUM(B$2:B5)/SUM($B$2:$B$6)'],
])('%s grows only where it covers the rows of the table', (formula, grown) => {
  const range = { top: 1, left: 1, bottom: 6, right: 2 };
  const table = { name: 'T', sheetName: '三月', range, columns: ['[品名]', '[额]'], headerRows: 1, totalRows: 1 };
  expect(growReferences(formula, '三月', [table], 6, 1)).toBe(grown);
});

test('the total of a table with one row grows, and a reference to its only cell stays', () => {
  const range = { top: 1, left: 1, bottom: 3, right: 1 };
  const table = { name: 'T', sheetName: 'S1', range, columns: ['[额]'], headerRows: 1, totalRows: 1 };
  const grow = (formula: string) => growReferences(formula, 'S1', [table], 3, 2);
  expect(grow('SUBTOTAL(109,$A$2)')).toBe('SUBTOTAL(109,$A$2:$A$4)');
  expect(grow('$A$2*2')).toBe('$A$2*2');
});
