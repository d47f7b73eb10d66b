/*
 * Opens generated workbooks in the app and checks the preview by what can be seen, clicked or
 * copied there. The tests share one page and one LinkedFiles helper, created in beforeAll, and
 * provoke reloads by rewriting an open file. Expected values come from the rows handed to xlsxOf,
 * so changing a fixture means redoing the sums, percentages and line counts asserted below it.
 */
import { beforeAll, expect, test } from 'vitest';
import { chartOf, relationshipsOf, seriesOf, xlsxOf } from '#shared/workbook/testing/xlsx';
import { audit } from '../support/audit.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { copiedCells, copiedText, LinkedFiles } from './linked-files.ts';
import { metafile } from './pane-fixtures.ts';

let files: LinkedFiles;

setUpJourney();
beforeAll(async () => {
  files = await LinkedFiles.start(page);
});

/**
 * Both indexes count from 1 and the heading row is included, so cell(5, 2) is B5.
 */
const cell = (row: number, column: number) => page.locator(`[aria-rowindex="${row}"][aria-colindex="${column}"]`);

test('a workbook shows formulas, conditional formats, comments and charts, and reloads', async () => {
  const series = seriesOf('汇总!B1', '汇总!A2:A4', '汇总!B2:B4');
  // B3 is written as raw cell XML to give it style 1. The total uses the stored 1265.4 and not the
  // rounded display: 2140 + 1265.4 + 921 = 4326.4, and 2140 / 4326.4 gives the 49.5% in the pie
  // chart.
  const summary = {
    name: '汇总',
    rows: [
      ['地区', '销售额'],
      ['华东', 2140],
      ['华南', '<c s="1"><v>1265.4</v></c>'],
      ['华北', 921],
      ['合计', '=SUM(B2:B4)'],
    ],
    tail: '<conditionalFormatting sqref="B2:B4"><cfRule type="dataBar"><dataBar><color rgb="FF63C384"/></dataBar></cfRule></conditionalFormatting>',
    comments: '<comments><author>小林</author><comment ref="A2" authorId="0"><t>含上海</t></comment></comments>',
    charts: [
      chartOf('barChart', '各地区销售额', series, '<c:showVal/>'),
      chartOf('pieChart', '占比', series, '<c:showPercent/>'),
      chartOf('barChart', '排名', series, '<c:barDir val="bar"/><c:legendPos val="b"/>'),
    ],
  };
  const details = { name: '明细', rows: Array.from({ length: 5000 }, (_, index) => [`第 ${index + 1} 行`]) };
  // Style indexes start at 0, so style 1 is the second entry. Its number format 1 is the built-in
  // whole-number format, which makes B3 read 1265.
  const styles = '<cellXfs><xf/><xf numFmtId="1"/></cellXfs>';
  await files.open('销售.xlsx', xlsxOf([{ name: '隐藏', state: 'hidden' }, summary, details], { styles }));

  expect(await cell(5, 2).getAttribute('title')).toBe('4326.4\n=SUM(B2:B4)');
  expect(await cell(2, 1).getAttribute('title')).toBe('小林: 含上海');
  expect(await cell(2, 2).getAttribute('style')).toContain('linear-gradient');
  await page.getByRole('img', { name: '占比' }).getByText('49.5%').waitFor();
  await audit('workbook');
  const [number, box] = await Promise.all([cell(2, 2).getByText('2140').boundingBox(), cell(2, 3).boundingBox()]);
  expect(number!.x + number!.width).toBeLessThan(box!.x);

  // The selection starts after the first character of A3 and ends after the second of B5, yet
  // whole cells are expected. execCommand fires the copy event synchronously, so texts is filled
  // before it is returned.
  const copied = await page.getByRole('grid', { name: '汇总' }).evaluate((grid) => {
    const textOf = (row: number, column: number) =>
      grid.querySelector(`[aria-rowindex="${row}"][aria-colindex="${column}"] span`)!.firstChild!;
    getSelection()!.setBaseAndExtent(textOf(3, 1), 1, textOf(5, 2), 2);
    const texts: string[] = [];
    const read = ({ clipboardData }: ClipboardEvent) =>
      texts.push(clipboardData!.getData('text/plain'), clipboardData!.getData('text/html'));
    document.addEventListener('copy', read, { once: true });
    document.execCommand('copy');
    return texts;
  });
  // Plain text carries the displayed 1265, while the HTML form keeps the full 1265.4 in x:num. 921
  // reads the same both ways and gets a bare cell.
  expect(copied[0]).toBe('华南\t1265\n华北\t921\n合计\t4326.4');
  expect(copied[1]).toContain('x:num="1265.4"');
  expect(copied[1]).toContain('<td>921</td>');

  const tabs = page.getByRole('tablist', { name: '工作表' }).getByRole('tab');
  expect(await tabs.allTextContents()).toEqual(['汇总', '明细']);
  await tabs.first().press('ArrowLeft');
  await cell(20, 1).waitFor();
  await page.getByRole('grid', { name: '明细' }).evaluate((grid) => grid.parentElement!.scrollTo(0, grid.scrollHeight));
  await page.getByRole('gridcell', { name: '第 5000 行' }).waitFor();
  // Of 5000 rows only a small part may be in the document, even after scrolling to the end.
  expect(await page.getByRole('row').count()).toBeLessThan(100);

  const changed = { name: '明细', rows: [['第二稿']] };
  await files.write('销售.xlsx', xlsxOf([{ name: '隐藏', state: 'hidden' }, summary, changed]));
  await page.getByRole('gridcell', { name: '第二稿' }).waitFor();
  await page.getByRole('tab', { name: '销售.xlsx' }).click({ button: 'middle' });
});

test('a selection is copied with the cells that are no longer in view', async () => {
  const rows = Array.from({ length: 600 }, (_, row) =>
    Array.from({ length: 40 }, (_, column) => `${row + 1}.${column + 1}`),
  );
  await files.open('名单.xlsx', xlsxOf([{ name: '名单', rows }]));
  const scrollTo = (...place: [number, number]) =>
    page.getByRole('grid').evaluate((grid, to) => grid.parentElement!.scrollTo(...to), place);
  await cell(2, 1).click({ position: { x: 2, y: 8 } });
  await scrollTo(1e6, 1e6);
  await cell(599, 40).click({ modifiers: ['Shift'] });
  await scrollTo(1e6, 5000);
  // Once row 599 has left the document, the copy can't be read off its elements. Rows 2 to 599
  // make 598 lines.
  await cell(599, 1).waitFor({ state: 'detached' });
  expect((await copiedText(page)).split('\n')).toHaveLength(598);
  await page.keyboard.press('Control+a');
  expect(await copiedText(page)).toBe(rows.map((row) => row.join('\t')).join('\n'));
});

test('a column or a block of cells is copied as in a spreadsheet program', async () => {
  const rows = [
    ['客户', '笔数', '金额', '备注'],
    ['华东', 3, 1200, '已付'],
    ['华南', 5, '', '未付'],
    ['华北', 7, 900, '已付'],
  ];
  await files.open('客户.xlsx', xlsxOf([{ name: '客户', rows }]));
  await cell(4, 4).waitFor();
  // The empty C3 still takes a line, which keeps the values below it in their rows.
  expect(await copiedCells(page, [2, 3], [4, 3])).toBe('1200\n\n900');
  // Dragged upwards and to the left, the block still comes out in sheet order.
  expect(await copiedCells(page, [4, 3], [2, 2])).toBe('3\t1200\n5\t\n7\t900');
  await cell(2, 3).click();
  expect(await copiedText(page)).toBe('1200');
  await cell(3, 3).click();
  await page.keyboard.press('Control+c');
  // The clipboard still holds 1200 from the copy before, so an empty string shows that copying an
  // empty cell overwrites it.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('');
  await cell(3, 1).getByText('华南').click({ clickCount: 3 });
  expect((await copiedText(page)).trim()).toBe('华南');
});

test('a reader stays on their sheet when it gets smaller and another is added in front', async () => {
  // Anchors count rows and columns from 0, so note(3) begins at B4. 9525 of these units make one
  // pixel at 96 dpi, which gives 100 by 20 pixels.
  const note = (row: number) =>
    `<oneCellAnchor><from><col>1</col><row>${row}</row></from><ext cx="952500" cy="190500"/><sp><spPr/><txBody><bodyPr/><p><r><t>附注 ${row}</t></r></p></txBody></sp></oneCellAnchor>`;
  const month = (name: string, rows: (string | number)[][]) => ({
    name,
    rows,
    head: `<cols><col min="1" max="${rows[0]!.length}" width="20" customWidth="1"/></cols>`,
    charts: [''],
  });
  const march = (text: string) => page.getByRole('grid', { name: '三月' }).getByRole('gridcell', { name: text });
  const january = month('一月', [['房租', 100]]);
  const full = month('三月', [
    ['项目', '金额', '备注'],
    ['房租', 300, '已付'],
  ]);
  const notes = `<wsDr>${note(3)}${note(5)}</wsDr>`;
  // Drawing numbers follow the sheet order from 0. 三月 is the second sheet here and uses 1.xml;
  // with 汇总 in front it becomes the third and uses 2.xml.
  await files.open('月报.xlsx', xlsxOf([january, full], { parts: { 'xl/drawings/1.xml': notes } }));
  await page.getByRole('tab', { name: '三月' }).click();
  await march('300').waitFor();
  await page.getByText('附注 5').waitFor();

  const summary = month('汇总', [['合计', 400]]);
  const smaller = month('三月', [['房租', 350]]);
  const parts = { 'xl/drawings/2.xml': `<wsDr>${note(3)}</wsDr>` };
  // The second position now belongs to 一月, so the open sheet has to be found again by its name. It
  // also loses a row and a column.
  await files.rewrite('月报.xlsx', xlsxOf([summary, january, smaller], { parts }), march('350'));
  await page.getByText('附注 3').waitFor();
  expect(await page.getByText('附注 5').count()).toBe(0);
});

test('a tab with only a chart, a metafile picture and a text box are shown', async () => {
  const anchored = (row: number, object: string) =>
    `<oneCellAnchor><from><col>1</col><row>${row}</row></from><ext cx="952500" cy="476250"/>${object}</oneCellAnchor>`;
  const picture = '<pic><cNvPr name="公章"/><blip r:embed="r0"/></pic>';
  const note = '<sp><spPr/><txBody><bodyPr/><p><r><t>月底前填写</t></r></p></txBody></sp>';
  const chart = chartOf('lineChart', '走势', seriesOf('数据!A1', '数据!A1', '数据!B1:B2'));
  await files.open(
    '走势.xlsx',
    xlsxOf(
      [
        {
          name: '数据',
          rows: [
            ['月', 3],
            [null, 5],
          ],
          charts: [''],
        },
        { isChart: true, charts: [chart] },
      ],
      {
        parts: {
          'xl/drawings/0.xml': `<wsDr>${anchored(1, picture)}${anchored(5, note)}</wsDr>`,
          'xl/drawings/_rels/0.xml.rels': relationshipsOf([['image', '../media/seal.emf']]),
          'xl/media/seal.emf': metafile(),
        },
      },
    ),
  );
  const seal = page.getByRole('img', { name: '公章' });
  // naturalWidth stays 0 until the browser has decoded the picture, so a broken image can't pass.
  await expect.poll(() => seal.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  const [box, corner] = await Promise.all([page.getByText('月底前填写').boundingBox(), cell(6, 2).boundingBox()]);
  expect(box!.x).toBeGreaterThan(corner!.x);
  expect(box!.y).toBeGreaterThan(corner!.y);
  // The text box has no fill, so the cells below its text can be clicked.
  await cell(7, 2).click();
  // The chart tab is given no name in the fixture, and S2 is what it gets as the second sheet.
  await page.getByRole('tab', { name: 'S2' }).click();
  await page.getByRole('img', { name: '走势' }).waitFor();
  await audit('chart tab');
});

test('a damaged workbook and one that unpacks too large are refused with a message', async () => {
  await files.open('损坏.xlsx', xlsxOf([{ tail: '<unclosed>' }]));
  await page.getByRole('alert').getByText('表格无法预览').waitFor();
  // The part unpacks to 129 MiB of zeros. Its message differs from the one for a damaged file, so
  // the two refusals can't be confused.
  await files.open('膨胀.xlsx', xlsxOf([{}], { parts: { 'xl/media/a.png': new Uint8Array(129 * 1024 * 1024) } }));
  await page.getByRole('alert').getByText('表格结构超出预览限制').waitFor();
});
