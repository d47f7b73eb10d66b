import { NumberValueObject } from '@univerjs/engine-formula';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openOfficeArchive } from '../../files/office-archive.ts';
import { loadWorkbook } from '../package/load-workbook.ts';
import { xlsxOf } from '../testing/xlsx.ts';
import { computeFormulas } from './compute-formulas.ts';

const ROWS = 60;
const REGIONS = ['华东', 'AB 2', '华东*', '', '3', null];
const AMOUNTS = [3, -1.5, 0.1 + 0.2, 0.3, null, '7', '<c t="b"><v>1</v></c>', 45_000, '2024-02-01'];

/** Columns of texts, numbers and all that can be between them. */
const list = Array.from({ length: ROWS }, (_, row) => [
  REGIONS[row % REGIONS.length]!,
  AMOUNTS[row % AMOUNTS.length]!,
  45_000 + row,
  row === 20 ? '无' : row % 7,
]);

/** Computes the formulas in a workbook of their own, where no other one has searched the range before. */
async function compute(formulas: string[]): Promise<unknown[]> {
  const data = { name: '明细', rows: list };
  const workbook = loadWorkbook(openOfficeArchive(xlsxOf([{ rows: formulas.map((each) => [`=${each}`]) }, data])));
  await computeFormulas(workbook, 120_000);
  return Array.from(workbook.worksheets[0]!.rows.values(), ({ cells }) => cells[0]!.value);
}

const [REGION, AMOUNT, DATE, COUNT] = ['A', 'B', 'C', 'D'].map((column) => `明细!${column}1:${column}${ROWS}`);

test.each([
  `COUNTIF(${REGION},"华东")`,
  `COUNTIF(${REGION},"ab 2")`,
  `COUNTIF(${REGION},"3")`,
  `COUNTIF(${REGION},"华*")`,
  `COUNTIF(${AMOUNT},0.3)`,
  `COUNTIF(${AMOUNT},">=0.3")`,
  `COUNTIF(${AMOUNT},"<0.3")`,
  `COUNTIF(${AMOUNT},"<=7")`,
  `COUNTIF(${AMOUNT},">=2024-2-1")`,
  `COUNTIFS(${DATE},">="&DATE(2023,3,20),${DATE},"<"&DATE(2023,4,1))`,
  `SUMIF(${AMOUNT},">0")`,
  `SUMIF(${AMOUNT},">0",${COUNT})`,
  `SUMIF(${AMOUNT},">0",明细!D1)`,
  `SUMIFS(${COUNT},${REGION},"华东",${AMOUNT},">0",${DATE},"<45050")`,
  `SUMIFS(${COUNT},${REGION},"<>华东",${AMOUNT},">0")`,
  `SUMIFS(${COUNT},${REGION},"华*",${AMOUNT},">0",${DATE},"<45010")`,
  `COUNTIFS(${REGION},"<>华东",${DATE},DATE(2023,3,17))`,
  `COUNTIFS(${COUNT},0,${AMOUNT},"<>3")`,
  `AVERAGEIFS(${COUNT},${AMOUNT},">1")`,
  `AVERAGEIFS(${COUNT},${AMOUNT},">99999")`,
  `_xlfn.MAXIFS(${AMOUNT},${COUNT},">=5")`,
  `_xlfn.MINIFS(${AMOUNT},${COUNT},">9")`,
  `RANK(明细!D3,${COUNT})`,
])('%s has the same result when other formulas have searched the range', async (formula) => {
  const [alone] = await compute([formula]);
  expect(alone).toBeDefined();
  expect(await compute([formula, formula, formula])).toEqual([alone, alone, alone]);
});

test('formulas that search the same column share the work', async () => {
  const compare = vi.spyOn(NumberValueObject.prototype, 'compare');
  onTestFinished(() => compare.mockRestore());
  const limits = Array.from({ length: 20 }, (_, index) => 45_000.5 + index);
  expect(await compute(limits.map((limit) => `COUNTIF(${DATE},">${limit}")`))).toEqual(
    limits.map((_, index) => ROWS - 1 - index),
  );
  // The engine compares each row for the first formula only.
  expect(compare).toHaveBeenCalledTimes(ROWS);
});
