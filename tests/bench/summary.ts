/*
 * Measures how long a workbook with 600 formulas takes to show when their results have to be
 * calculated, against the same workbook with results stored in the file. Both files are written
 * first and then opened in turn in one window. After each opening a cell is checked and the tab is
 * closed, so every opening starts from the link again.
 */
import ExcelJS from 'exceljs';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { stopBridgeReports } from './bridge-reports.ts';
import type { Row } from './measure.ts';
import { timeOpening } from './workbook.ts';

const RUNS = 5;
const ROWS = 12_000;
const CUSTOMERS = 50;

/** Measures opening a summary by customer and month from a script, which has formulas without results. */
export async function measureSummary(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  const files = await LinkedFiles.start(page);
  await stopBridgeReports(page);
  await files.write('汇总.xlsx', await buildSummary(false));
  await files.write('已计算.xlsx', await buildSummary(true));
  // The keys are the names of the files as well, so a name here must match one written above.
  const times: Record<string, number[]> = { '汇总.xlsx': [], '已计算.xlsx': [] };
  for (let run = 0; run < RUNS; run += 1) {
    for (const [name, list] of Object.entries(times)) {
      const link = await files.linkTo(name);
      list.push(await link.evaluate(timeOpening));
      const cell = page.locator('[role="gridcell"][aria-rowindex="20"][aria-colindex="3"]');
      const text = await cell.textContent();
      // An empty cell or an error text fails the measurement, so a sheet that appears quickly but
      // without its numbers can't count as fast.
      if (!/^\d+$/.test(text ?? '')) throw new Error(`${name} shows "${text}" instead of a number`);
      await page.getByRole('tab', { name }).click({ button: 'middle' });
    }
  }
  await computer.closeWindow(page);
  return [
    {
      what: 'workbook: 600 SUMIFS over 12,000 rows shown',
      unit: 'ms',
      figures: times['汇总.xlsx']!,
      floor: 'with stored results',
      floors: times['已计算.xlsx']!,
      aim: { timesFloor: 4 },
    },
  ];
}

async function buildSummary(hasResults: boolean): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  const summary = workbook.addWorksheet('汇总');
  const list = workbook.addWorksheet('明细');
  for (let row = 0; row < ROWS; row += 1) {
    // Customers repeat every 50 rows and day numbers every 366, and the amount is the row itself:
    // row 400 is 客户 0 with 45,326 and 400.
    list.addRow([`客户 ${row % CUSTOMERS}`, 45_292 + (row % 366), row]);
  }
  // Column C gives 明细!$C$1:$C$12000. The range starts at row 1 because the list has no heading.
  const column = (letter: string) => `明细!$${letter}$1:$${letter}$${ROWS}`;
  for (let row = 1; row <= CUSTOMERS; row += 1) {
    const months = Array.from({ length: 12 }, (_, month) => {
      // From the first day of a month up to, but without, the first of the next. The last month
      // asks for DATE(2024,13,1), which spreadsheets read as January 1, 2025.
      const [start, end] = [`">="&DATE(2024,${month + 1},1)`, `"<"&DATE(2024,${month + 2},1)`];
      const criteria = `${column('A')},$A${row},${column('B')},${start},${column('B')},${end}`;
      // Spreading false adds nothing, so the formula then has no result at all. A stored result
      // only has to be a whole number to pass the check after opening: row 20 with month 2 stores
      // 40.
      return { formula: `SUMIFS(${column('C')},${criteria})`, ...(hasResults && { result: row * month }) };
    });
    // Rows count from 1 and customers from 0. The name lands in column A of the same row, where
    // the formulas look for it with $A.
    summary.addRow([`客户 ${row - 1}`, ...months]);
  }
  return Buffer.from(await workbook.xlsx.writeBuffer());
}
