import { expect, test } from 'vitest';
import { openOfficeArchive } from '../../files/office-archive.ts';
import { loadWorkbook } from '../package/load-workbook.ts';
import { xlsxOf } from '../testing/xlsx.ts';
import { computeFormulas } from './compute-formulas.ts';

const array = (formula: string, range: string) => `<c><f t="array" ref="${range}">${formula}</f></c>`;

test.each([
  ['_xlfn._xlws.SORT(D1:D3)', 1],
  ['_xlfn.UNIQUE(D1:D3)', 3],
  ['D1:D3', 2],
  ['$D$1:$F$1', '#VALUE!'],
  ['$B$1:$D$1', 7],
])('the ordinary formula %s gives %s and leaves the cells around it alone', async (formula, expected) => {
  const rows = [
    [null, 7, null, 3],
    [null, `=${formula}`, '右', 2],
    [null, '下', null, 1],
  ];
  const workbook = loadWorkbook(openOfficeArchive(xlsxOf([{ rows }])));
  await computeFormulas(workbook, 120_000);
  const [, [own, right] = [], [below] = []] = Array.from(workbook.worksheets[0]!.rows.values(), ({ cells }) =>
    cells.map(({ value }) => (typeof value === 'object' ? value.error : value)),
  );
  expect([own, right, below]).toEqual([expected, '右', '下']);
});

test('the first value of an ordinary formula is that of the same array formula', async () => {
  const formulas = ['_xlfn._xlws.SORT($F$1:$F$3)', '_xlfn.UNIQUE($F$1:$F$3)', '_xlfn.SEQUENCE(3)'];
  const rows = formulas.map((formula, index) => [`=${formula}`, array(formula, `B${index + 1}`)]);
  for (const [index, value] of [3, 2, 1].entries()) (rows[index] as unknown[]).push(null, null, null, value);
  const workbook = loadWorkbook(openOfficeArchive(xlsxOf([{ rows }])));
  await computeFormulas(workbook, 120_000);
  for (const { cells } of workbook.worksheets[0]!.rows.values()) expect(cells[0]!.value).toEqual(cells[1]!.value);
});
