import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { markResults } from '#shared/workbook/package/current-results';
import { chartOf, relationshipsOf, xlsxOf } from '#shared/workbook/testing/xlsx';
import { parseSpreadsheetWorkbook } from './parse-workbook.ts';

async function parse(...args: Parameters<typeof xlsxOf>) {
  const workbook = await parseSpreadsheetWorkbook(xlsxOf(...args).buffer);
  const sheet = workbook.sheets[0]!;
  const cells = sheet.rows.flatMap((row) => row.cells);
  return {
    workbook,
    sheet,
    cells,
    texts: cells.map(({ text }) => text),
    css: cells.map(({ styleId }) => workbook.styles[styleId]!),
  };
}

test.each([
  ['0%', '<v>0.5</v>', '50%'],
  ['0.0\\%', '<v>12.5</v>', '12.5%'],
  ['\\¥#,##0', '<v>1200</v>', '¥1,200'],
  ['¥#,##0.00元', '<v>1200</v>', '¥1,200.00元'],
  ['#,##0.00', '<v>1024.215</v>', '1,024.22'],
  ['000.0', '<v>-12.34</v>', '-012.3'],
  ['0,000.0', '<v>1234567.89</v>', '1,234,567.9'],
  ['0,000', '<v>5</v>', '0,005'],
  ['000.0&quot;m&quot;;(000.0)', '<v>-1.5</v>', '(001.5)'],
  ['0%', '<v>0.285</v>', '29%'],
  ['yyyy.mm.dd', '<v>45000</v>', '2023.03.15'],
  ['[h]:mm', '<v>1.5</v>', '36:00'],
  [31, '<v>45000</v>', '2023年3月15日'],
  ['h:mm;@', '<v>-0.25</v>', '-6:00'],
  ['h:mm', '<v>-5.6E-17</v>', '0:00'],
  ['yyyy/m/d;@', '<v>-3</v>', '########'],
  [14, '<v>20260301</v>', '########'],
  ['0\\.0,&quot;万&quot;', '<v>123456</v>', '12.3万'],
  ['[&gt;=10000]0!.0,&quot;万&quot;;0', '<v>123456</v>', '12.3万'],
  ['[&gt;=10000]0!.0,&quot;万&quot;;0', '<v>5000</v>', '5000'],
  ['[&gt;=10000]0!.0,&quot;万&quot;;0', '<v>-123456</v>', '-123456'],
  ['[&lt;-100]0!.0,&quot;万&quot;;0', '<v>-123456</v>', '12.3万'],
  ['[&gt;100]0;[Red][&lt;60]0.0;0', '<v>-5</v>', '-5.0'],
  ['[&gt;0]+0.0;-0.0', '<v>-5</v>', '-5.0'],
  ['[&gt;=0]0;[Red](0)', '<v>-5</v>', '(5)'],
  ['0-00-00', '<v>20250301</v>', '2025-03-01'],
  ['0\\/00\\/00', '<v>20250301</v>', '2025/03/01'],
  ['0!.0,&quot;万&quot;;@', '<v>-123456</v>', '-12.3万'],
  ['#,##0.##&quot;元&quot;', '<v>-1234567.891</v>', '-1,234,567.89元'],
  [1, '<v>-2.5</v>', '-3'],
  ['\\¥0', '<v>-0.3</v>', '¥0'],
  ['General&quot;元&quot;', '<v>-0.25</v>', '-0.25元'],
  ['General;-General;&quot;无&quot;', '<v>0</v>', '无'],
  ['[$-804]#,##0.00', '<v>1200</v>', '1,200.00'],
  ['[DBNum2][$-804]General&quot;元整&quot;', '<v>12345</v>', '壹万贰仟叁佰肆拾伍元整'],
  ['[DBNum2][$-804]0', '<v>100200300</v>', '壹亿零贰拾万零叁佰'],
  ['[DBNum1][$-804]General', '<v>10.05</v>', '一十.〇五'],
  ['[DBNum1][$-804]yyyy&quot;年&quot;m&quot;月&quot;d&quot;日&quot;', '<v>46387</v>', '二〇二六年十二月三十一日'],
  ['[$-804]aaaa;@', '<v>45352</v>', '星期五'],
  ['[$-411]ggge&quot;年&quot;m&quot;月&quot;d&quot;日&quot;;@', '<v>46386</v>', '令和8年12月30日'],
  ['[$-411]ge.m.d;@', '<v>46386</v>', 'R8.12.30'],
  ['[$-411]ge.m.d', '<v>202603010930</v>', '########'],
  ['[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy', '<v>45352</v>', '2024年3月1日'],
  ['[$-40C]mmmm yyyy', '<v>46143</v>', 'mai 2026'],
  ['[$-419]d mmmm', '<v>46143</v>', '1 мая'],
  ['[$-411]m&quot;月&quot;d&quot;日&quot;(aaa)', '<v>46143</v>', '5月1日(金)'],
  ['#,##0.00;#,##0.00-', '<v>-1234.57</v>', '1,234.57-'],
  ['0.0\\ %', '<v>0.125</v>', '12.5 %'],
  ['CNY #,##0', '<v>-1200</v>', '-1200'],
  ['[&gt;=10000]0!.0,&quot;万&quot;', '<v>5000</v>', '5000'],
  [0, '<f>1+1</f><v>0</v>', '0'],
  [0, '<f>NOSUCH()</f>', '=NOSUCH()'],
  [2, '<f>6*7</f>', '42.00'],
])('the format %s shows %s as %s', async (format, content, text) => {
  const custom = typeof format === 'string' ? `<numFmts><numFmt numFmtId="164" formatCode="${format}"/></numFmts>` : '';
  const styles = `${custom}<cellXfs><xf/><xf numFmtId="${custom ? 164 : format}"/></cellXfs>`;
  expect((await parse([{ rows: [[`<c s="1">${content}</c>`]] }], { styles })).texts).toEqual([text]);
});

test.each([
  ['@&quot;元&quot;', '面议', '面议元'],
  ['0;-0;0;', '隐藏', ''],
  ['0.00;;', '待定', '待定'],
  ['0', '第一行_x000D_\n第二行', '第一行\r\n第二行'],
])('the format %s shows the text %s as %j', async (format, text, shown) => {
  const styles = `<numFmts><numFmt numFmtId="164" formatCode="${format}"/></numFmts><cellXfs><xf/><xf numFmtId="164"/></cellXfs>`;
  const cell = `<c s="1" t="inlineStr"><is><t>${text}</t></is></c>`;
  expect((await parse([{ rows: [[cell]] }], { styles })).texts.join()).toBe(shown);
});

test('a stored empty text is a result, but an empty value without a type is not', async () => {
  const rows = [['<c t="str"><f>NOSUCH()</f><v/></c>', '<c><f>6*7</f><v></v></c>']];
  expect((await parse([{ rows }])).texts).toEqual(['', '42']);
});

test('a date of the strict format is shown as that date', async () => {
  const styles = '<cellXfs><xf/><xf numFmtId="14"/></cellXfs>';
  const rows = [['<c s="1" t="d"><v>2024-03-01</v></c>', '<c s="1" t="d"><f>NOSUCH()</f><v>2024-03-02</v></c>']];
  expect((await parse([{ rows }], { styles })).texts).toEqual(['2024/3/1', '2024/3/2']);
});

const CHAIN = {
  'xl/_rels/workbook.xml.rels': relationshipsOf([
    ['worksheet', 'worksheets/sheet0.xml'],
    ['calcChain', 'calcChain.xml'],
  ]),
};
test.each([
  ['that asks for it', '<calcPr calcId="191029" fullCalcOnLoad="1"/>', CHAIN, '2'],
  ['that a script has changed', '<calcPr calcId="171027"/>', {}, '2'],
  ['from an earlier Excel', '<calcPr calcId="171027"/>', CHAIN, '5'],
  ['from another program', '<calcPr iterate="false"/>', {}, '5'],
])('the results in a file %s are computed anew only if they may be old', async (_, head, parts, sum) => {
  const rows = [['<c><f>1+1</f><v>5</v></c>', '<c><f>NOSUCH()</f><v>5</v></c>']];
  const { texts } = await parse([{ rows }], { head, parts });
  expect(texts).toEqual([sum, sum === '2' ? '=NOSUCH()' : '5']);
});

test('what depends on a pivot table, the name of the file or the looks of a cell is shown as a formula, not as an error', async () => {
  const formulas = ['GETPIVOTDATA("金额",A9)', 'MID(CELL("filename",A9),2,9)', 'CELL("width",A9)'];
  const rows = [formulas.map((formula) => `<c><f>${formula}</f><v>5</v></c>`)];
  const { texts } = await parse([{ rows }], { head: '<calcPr fullCalcOnLoad="1"/>' });
  expect(texts).toEqual(formulas.map((formula) => `=${formula}`));
});

test('the results of a data table are shown unless a script has changed the file', async () => {
  const first = '<c><f t="dataTable" ref="B1:B2" dt2D="0" dtr="0" r1="A1"/><v>102</v></c>';
  const rows = [
    [0.05, first],
    ['=100*(1+A1)', 103],
    ['=SUM(B1:B2)', '=A2*2'],
  ];
  expect((await parse([{ rows }])).texts).toEqual(['0.05', '102', '105', '103', '205', '210']);
  const { texts } = await parse([{ rows }], { head: '<calcPr fullCalcOnLoad="1"/>' });
  expect(texts).toEqual(['0.05', '=TABLE(,A1)', '105', '=TABLE(,A1)', '=SUM(B1:B2)', '210']);
});

test('a workbook without formulas from an earlier Excel keeps the charts whose cells cannot be found', async () => {
  const series = '<c:ser><c:val><c:f>[0]!最近</c:f><c:pt idx="0"><c:v>7</c:v></c:pt></c:val></c:ser>';
  const sheets = [{ rows: [[7]], charts: [chartOf('barChart', '', series)] }];
  const { sheet } = await parse(sheets, { head: '<calcPr calcId="162913"/>' });
  expect(sheet.charts?.map((chart) => chart.series[0]!.values)).toEqual([[7]]);
});

test('a newer function without its prefix is an error, as in other programs', async () => {
  const rows = [
    ['=MAXIFS(A2:B2,A2:B2,">1")', '=A1+1', '=_xlfn.MAXIFS(A2:B2,A2:B2,">1")', '=MAX(A2:B2)'],
    [3, 4],
  ];
  expect((await parse([{ rows }])).texts).toEqual(['#NAME?', '#NAME?', '4', '4', '3', '4']);
});

test('a circular reference is 0, unless it is to be computed in steps', async () => {
  const rows = [['=A1/2+10', '=A1+1']];
  expect((await parse([{ rows }])).texts[0]).toBe('0');
  expect((await parse([{ rows }], { head: '<calcPr iterate="1"/>' })).texts).toEqual(['=A1/2+10', '=A1+1']);
});

test('a number comes along if its text shows only a part of it', async () => {
  const rows = [['<c s="1"><v>1234.5678</v></c>', '<c s="1"><v>1200</v></c>', '<c s="2"><v>46143.5</v></c>']];
  const { cells } = await parse([{ rows }], {
    styles: '<cellXfs><xf/><xf numFmtId="3"/><xf numFmtId="14"/></cellXfs>',
  });
  expect(cells.map(({ text, number }) => [text, number?.value])).toEqual([
    ['1,235', 1234.5678],
    ['1,200', undefined],
    ['2026/5/1', undefined],
  ]);
});

test('text results stay text whatever their format, and dates follow the 1904 system', async () => {
  const rows = [
    ['<c s="1" t="str"><f>X()</f><v>0042</v></c>', '<c t="e"><f>1</f><v>#N/A</v></c>'],
    ['<c s="1"><v>1</v></c>', '<c s="1"><v>-1</v></c>', '<c><f>COUNTIF(A2,"&gt;=1904-1-2")</f></c>'],
  ];
  const options = { styles: '<cellXfs><xf/><xf numFmtId="14"/></cellXfs>', head: '<workbookPr date1904="true"/>' };
  const { texts, cells } = await parse([{ rows }], options);
  expect(texts).toEqual(['0042', '#N/A', '1904/1/2', '-1904/1/2', '1']);
  expect(cells.map(({ alignRight }) => alignRight)).toEqual([false, false, true, true, true]);
});

test('styles become CSS and equal ones share an id', async () => {
  const styles = `<fonts><font/><font><b/><i val="0"/><sz val="12"/><color theme="4" tint="0.4"/></font></fonts>
    <fills><fill><patternFill patternType="solid"><fgColor rgb="80FF0000"/></patternFill></fill></fills>
    <borders><border><left style="mediumDashed"><color indexed="12"/></left><top style="thin"/></border></borders>
    <cellXfs><xf/>${'<xf fontId="1" fillId="0" borderId="0"><alignment horizontal="general" wrapText="1" indent="2" textRotation="255"/></xf>'.repeat(2)}</cellXfs>`;
  const { cells, css } = await parse([{ rows: [['<c s="1"/>', '<c s="2"/>', 1]] }], { styles });
  expect(cells.map(({ styleId }) => styleId)).toEqual([1, 1, 0]);
  expect(css[0]).toEqual({
    fontSize: '16px',
    lineHeight: 'normal',
    fontWeight: 700,
    color: '#8FAADC',
    backgroundColor: 'rgba(255, 0, 0, 0.502)',
    whiteSpace: 'normal',
    overflowWrap: 'anywhere',
    paddingLeft: '26px',
    textRotation: 'vertical',
    borderTop: '1px solid #000000',
    borderLeft: '2px dashed #0000FF',
  });
});

test('a row without a height fits a large font, and one with a height keeps it', async () => {
  const styles =
    '<fonts><font><sz val="11"/></font><font><sz val="18"/></font></fonts><cellXfs><xf/><xf fontId="1"/></cellXfs>';
  const row = (number: number, style: number, height = '') =>
    `<row r="${number}"${height}><c r="A${number}" s="${style}" t="str"><v>标题</v></c></row>`;
  const xml = `<worksheet><sheetData>${row(1, 1)}${row(2, 0)}${row(3, 1, ' ht="15"')}</sheetData></worksheet>`;
  const { sheet } = await parse([{}], { styles, parts: { 'xl/worksheets/sheet0.xml': xml } });
  expect(sheet.rowSizes).toEqual([
    { index: 1, size: 32 },
    { index: 3, size: 20 },
  ]);
});

const RED = '#FF0000';
test.each([
  ['#,##0.00;[Red]#,##0.00', [undefined, RED, undefined]],
  ['[Color10]0;[RED]\\-0;[Blue]&quot;;&quot;0', ['#008000', RED, '#0000FF']],
  ['[Red][&gt;=100]0;0', [RED, undefined, undefined]],
])('the format %s colours 100, -5 and 0 as %s', async (format, colors) => {
  const styles = `<numFmts><numFmt numFmtId="164" formatCode="${format}"/></numFmts><cellXfs><xf/><xf numFmtId="164"/></cellXfs>`;
  const row = [100, -5, 0].map((value) => `<c s="1"><v>${value}</v></c>`);
  expect((await parse([{ rows: [row] }], { styles })).css.map(({ color }) => color)).toEqual(colors);
});

test.each([
  [
    'type="cellIs" operator="between"',
    '<formula>10</formula><formula>$B$1</formula>',
    [RED, RED, undefined, undefined],
  ],
  ['type="containsText" text="ok"', '<formula>SEARCH("ok",A1)</formula>', [undefined, undefined, undefined, RED]],
  ['type="containsBlanks"', '<formula>LEN(A1)=0</formula>', [undefined, undefined, undefined, undefined]],
  [
    'type="colorScale"',
    '<colorScale><color rgb="FFFF0000"/><color rgb="FF00FF00"/></colorScale>',
    ['rgb(255, 0, 0)', 'rgb(128, 128, 0)', 'rgb(0, 255, 0)', undefined],
  ],
])('the conditional rule %s colours its cells', async (attributes, content, colors) => {
  const tail = `<conditionalFormatting sqref="A:A A1:XFD1048576"><cfRule dxfId="0" ${attributes}>${content}</cfRule></conditionalFormatting>`;
  const styles =
    '<dxfs><dxf><fill><patternFill patternType="solid"><bgColor rgb="00FF0000"/></patternFill></fill></dxf></dxfs>';
  const { css } = await parse([{ rows: [[10, 20, 30, 'look']], tail }], { styles });
  expect(css.map(({ backgroundColor }) => backgroundColor)).toEqual(colors);
});

test('of two rules that match, the one with the higher priority wins, and an unknown one is named', async () => {
  const rule = (type: string, priority: number, limit: number) =>
    `<cfRule type="${type}" dxfId="${priority - 1}" priority="${priority}" operator="greaterThan"><formula>${limit}</formula></cfRule>`;
  const fill = (color: string) => `<dxf><fill><patternFill><bgColor rgb="FF${color}"/></patternFill></fill></dxf>`;
  const styles = `<dxfs>${fill('00B050')}${fill('FFC000')}${fill('FF0000')}</dxfs>`;
  const format = (rules: string) => `<conditionalFormatting sqref="A1:B1">${rules}</conditionalFormatting>`;
  const known = rule('cellIs', 1, 90) + rule('cellIs', 2, 60);
  const { css, sheet } = await parse([{ rows: [[95, 70]], tail: format(known) }], { styles });
  expect(css.map(({ backgroundColor }) => backgroundColor)).toEqual(['#00B050', '#FFC000']);
  expect(sheet.omitted).toBeUndefined();
  const unknown = await parse([{ rows: [[95, 70]], tail: format(rule('expression', 3, 1)) }], { styles });
  expect(unknown.sheet.omitted).toEqual(['部分条件格式']);
});

test('dates are compared with a date, and a comparison with TODAY() is named', async () => {
  const styles = `<cellXfs><xf/><xf numFmtId="14"/></cellXfs><dxfs><dxf><fill><patternFill><bgColor rgb="FFFF0000"/>
    </patternFill></fill></dxf></dxfs>`;
  const rows = [[46000, 46020, 46010].map((day) => `<c s="1"><v>${day}</v></c>`)];
  const overdue = async (limit: string) => {
    const rule = `<cfRule type="cellIs" operator="lessThan" dxfId="0"><formula>${limit}</formula></cfRule>`;
    const tail = `<conditionalFormatting sqref="A1:B1">${rule}</conditionalFormatting>`;
    const { css, sheet } = await parse([{ rows, tail }], { styles });
    return [css.map(({ backgroundColor }) => backgroundColor), sheet.omitted];
  };
  expect(await overdue('$C$1')).toEqual([[RED, undefined, undefined], undefined]);
  expect((await overdue('TODAY()'))[1]).toEqual(['部分条件格式']);
});

test("results for today are named if they are another day's", async () => {
  const omitted = async (savedAt: number, cell: string) => {
    const modified = `<dcterms:modified>${new Date(savedAt).toISOString()}</dcterms:modified>`;
    return (await parse([{ rows: [[cell]] }], { parts: { 'docProps/core.xml': modified } })).sheet.omitted;
  };
  const daysLeft = '<c><f>46387-TODAY()</f><v>20</v></c>';
  expect(await omitted(Date.now() - 24 * 3600 * 1000, daysLeft)).toEqual(['按今天日期计算的结果']);
  expect(await omitted(Date.now(), daysLeft)).toBeUndefined();
  // Without a stored result, it is computed now.
  expect(await omitted(0, '=46387-TODAY()')).toBeUndefined();
});

test.each([
  ["46387-'封 面'!$B$1", true],
  ['46387-今天', true],
  ['截止-1', true],
  ["46387-'封 面'!B10", false],
  ["'封 面'!A1&\"'封 面'!B1\"", false],
  // They read the date through other cells.
  ["'封 面'!D1-1", true],
  ["MAX('封 面'!C:E)", true],
  ["SUM('封 面'!A1:A9,'封 面'!E1:F9)", false],
  ['VLOOKUP("日期",\'封 面\'!$A:$F,6,0)', false],
  ['VLOOKUP("日期",\'封 面\'!A1:F9,3,FALSE)', true],
  ['IFERROR(VLOOKUP("日期",台账!A:D,4,0)-\'封 面\'!$B$1,0)', true],
  ['SUM(S1:三月!B1)', true],
  ["SUM('S1:封 面'!B2,二月:三月!B1)", false],
  ['INDIRECT("\'封 面\'!B"&amp;1)', true],
  ['SUM(ROW(INDIRECT("1:9")))', false],
  ["SUM(OFFSET('封 面'!A1,0,0,1,2))", true],
  ['SUM(OFFSET(三月!A1,0,0,1,2))', false],
])('%s is a result for today: %s', async (formula, isForToday) => {
  const head = `<definedNames><definedName name="截止">今天+7</definedName><definedName name="今天">'封 面'!$B$1</definedName>
    </definedNames>`;
  const cell = (text: string) => `<c><f>${text}</f><v>46000</v></c>`;
  const cover = { name: '封 面', rows: [['日期', cell('TODAY()'), cell('D1+1'), cell('SUM($B$1:B1)'), cell('F1'), 1]] };
  const others = [cover, { name: '二月' }, { name: '三月' }];
  const bytes = xlsxOf([{ rows: [[`<c><f>${formula}</f><v>387</v></c>`]] }, ...others], { head });
  const { sheets } = await parseSpreadsheetWorkbook(bytes.buffer);
  expect(sheets.map(({ omitted }) => omitted !== undefined)).toEqual([isForToday, true, false, false]);
});

test("the sheet editor's results for another day are computed anew", async () => {
  const parts = {
    'docProps/app.xml': '<Properties/>',
    'docProps/core.xml': '<dcterms:modified>2026-01-01T00:00:00Z</dcterms:modified>',
  };
  const series = '<c:ser><c:val><c:f>S1!A1</c:f><c:pt idx="0"><c:v>20</c:v></c:pt></c:val></c:ser>';
  const head = `<definedNames><definedName name="截止">今天+7</definedName><definedName name="今天">TODAY()</definedName>
    </definedNames>`;
  for (const formula of ['TODAY()-TODAY()+7', '截止-今天']) {
    const sheet = { rows: [[`<c><f>${formula}</f><v>20</v></c>`]], charts: [chartOf('barChart', '', series)] };
    const saved = markResults(xlsxOf([sheet], { head, parts }));
    const { sheets } = await parseSpreadsheetWorkbook(saved.slice().buffer);
    expect(sheets[0]).toMatchObject({ rows: [{ cells: [{ text: '7' }] }], charts: [{ series: [{ values: [7] }] }] });
    expect(sheets[0]!.omitted).toBeUndefined();
  }
});

test('old results for another day stay if there are too many formulas to compute them anew', async () => {
  const parts = { 'docProps/app.xml': '<Properties/>' };
  const many = Array.from({ length: 13 }, () => Array<string>(16_000).fill('<c><f>1+1</f><v>2</v></c>'));
  const saved = markResults(xlsxOf([{ rows: [['<c><f>TODAY()-TODAY()+7</f><v>20</v></c>'], ...many] }], { parts }));
  const [sheet] = (await parseSpreadsheetWorkbook(saved.slice().buffer)).sheets;
  expect(sheet!.rows.slice(0, 2).map(({ cells }) => cells[0]!.text)).toEqual(['20', '2']);
  expect(sheet!.omitted).toEqual(['按今天日期计算的结果']);
});

test('a data bar follows its fixed limits', async () => {
  const limits = '<cfvo type="num" val="0"/><cfvo type="num" val="100"/>';
  const rule = `<cfRule type="dataBar"><dataBar>${limits}<color rgb="FF638EC6"/></dataBar></cfRule>`;
  const tail = `<conditionalFormatting sqref="A1:B1">${rule}</conditionalFormatting>`;
  const { css } = await parse([{ rows: [[37, 5]], tail }]);
  expect(css.map(({ backgroundImage }) => /0 (\S+)%/.exec(String(backgroundImage))?.[1])).toEqual(['37', '5']);
});

test('negative data bars hang left of the zero line', async () => {
  const rule = '<cfRule type="dataBar"><dataBar><color rgb="FF638EC6"/></dataBar></cfRule>';
  const tail = `<conditionalFormatting sqref="A1:C1">${rule}</conditionalFormatting>`;
  const { css } = await parse([{ rows: [[-10, -5, 30]], tail }]);
  expect(css.map(({ backgroundImage }) => /#\w+ \S+ \S+%/.exec(String(backgroundImage))?.[0])).toEqual([
    '#FF0000 0 25%',
    '#FF0000 12.5% 25%',
    '#638EC6 25% 100%',
  ]);
});

test('merges, columns and links shape the sheet, and a huge merge costs nothing', async () => {
  const { sheet, cells } = await parse(
    [
      {
        head: '<sheetViews><sheetView showGridLines="false"/></sheetViews><cols><col min="2" max="99999999" hidden="1"/></cols>',
        rows: [
          ['网站', '脚本'],
          ['标题', '被盖住'],
        ],
        tail: '<autoFilter ref="A1:B1"/><mergeCells><mergeCell ref="A2:XFD1048576"/></mergeCells><hyperlinks><hyperlink ref="A1" r:id="r0"/><hyperlink ref="B1" r:id="r1"/></hyperlinks>',
      },
    ],
    {
      parts: {
        'xl/worksheets/_rels/sheet0.xml.rels': relationshipsOf([
          ['hyperlink', 'https://a.example/'],
          ['hyperlink', 'javascript:1'],
        ]),
      },
    },
  );
  expect(sheet).toMatchObject({
    rowCount: 1_048_576,
    columnCount: 16_384,
    showGridLines: false,
    autoFilter: { right: 2 },
  });
  expect(sheet.columnSizes[0]).toEqual({ index: 2, size: 0 });
  expect(cells.map(({ text, hyperlink }) => [text, hyperlink])).toEqual([
    ['网站', 'https://a.example/'],
    ['脚本', undefined],
    ['标题', undefined],
  ]);
});

test('prefixed tags, missing addresses and the name "History" are read', async () => {
  const part =
    '<x:worksheet xmlns:x="x"><x:sheetData><x:row/><x:row><x:c/><x:c><x:v>7</x:v></x:c></x:row></x:sheetData></x:worksheet>';
  const { cells } = await parse([{ name: 'History' }], { parts: { 'xl/worksheets/sheet0.xml': part } });
  expect(cells).toMatchObject([{ row: 2, column: 2, text: '7' }]);
});

test('texts are read wherever a file keeps them, without their pronunciation', async () => {
  const part = `<x:sst xmlns:x="x"><x:si><x:t>甲 &amp; 乙</x:t></x:si><x:si/><x:si><x:r><x:rPr><x:color rgb="FF0000"/></x:rPr>
    <x:t xml:space="preserve">东 </x:t></x:r><x:r><x:t>京</x:t></x:r><x:rPh sb="0" eb="2"><x:t>とうきょう</x:t></x:rPh></x:si></x:sst>`;
  const inline = '<is><r><rPr><color rgb="FF0000"/></rPr><t>红</t></r><r><t><![CDATA[<b>]]></t></r></is>';
  const rows = [
    ['<c t="s"><v>0</v></c>', '<c t="s"><v>1</v></c>', '<c t="s"><v>2</v></c>', `<c t="inlineStr">${inline}</c>`],
  ];
  expect((await parse([{ rows }], { parts: { 'xl/sharedStrings.xml': part } })).texts).toEqual([
    '甲 & 乙',
    '东 京',
    '红<b>',
  ]);
});

test('a raised digit stays an exponent, and formulas take it for a plain one', async () => {
  const raised = (text: string) => `<r><rPr><vertAlign val="superscript"/></rPr><t>${text}</t></r>`;
  const cell = (text: string) => `<c t="inlineStr"><is>${text}</is></c>`;
  const rows = [
    [cell(`<r><t>10</t></r>${raised('5')}<r><t> 1/mL</t></r>`), cell(`<r><t>10</t></r>${raised('&#45;3a')}`)],
    [cell(`<r><t>m</t></r>${raised('2')}`), '=IF(A2="m2","面积","")'],
  ];
  expect((await parse([{ rows }])).texts).toEqual(['10⁵ 1/mL', '10⁻³a', 'm²', '面积']);
});

test('a shared formula applies to each of its cells, and rows and cells in disorder are sorted', async () => {
  const sheet = `<worksheet><sheetData>
    <row r="2"><c r="B2"><f t="shared" ref="B1:B2" si="0">A2*2&amp;"A2"</f></c><c r="A2"><v>5</v></c></row>
    <row r="1"><c r="B1"><f t="shared" si="0"/></c><c r="A1"><v>1</v></c></row>
  </sheetData></worksheet>`;
  const { texts } = await parse([{}], { parts: { 'xl/worksheets/sheet0.xml': sheet } });
  expect(texts).toEqual(['1', '2A2', '5', '10A2']);
});

test('damaged comments, charts and drawings are named, and the rest is shown', async () => {
  const { sheet, texts } = await parse([
    { rows: [[1]], comments: '<a>', charts: ['<a></b>', chartOf('lineChart', '好', '')] },
  ]);
  expect(texts).toEqual(['1']);
  expect(sheet).toMatchObject({
    comments: [],
    charts: [{ title: '好', id: 'xl/drawings/0.xml:chart:1' }],
    rowCount: 23,
    omitted: ['批注', '部分图表'],
  });
  const damaged = await parse([{ rows: [[1]], charts: [''] }], { parts: { 'xl/drawings/0.xml': '<wsDr><sp>' } });
  expect(damaged.texts).toEqual(['1']);
  expect(damaged.sheet.omitted).toEqual(['图片、图表和形状']);
});

test.each([
  ['<c t="str"><f>_xlfn.DISPIMG("ID_1",1)</f><v>=DISPIMG("ID_1",1)</v></c>', ['单元格内的图片']],
  ['<c t="e" vm="1"><v>#VALUE!</v></c>', ['单元格内的图片']],
  ['<c t="e"><f>"a"+1</f><v>#VALUE!</v></c>', undefined],
])('the picture in a cell %s is named as missing', async (cell, omitted) => {
  expect((await parse([{ rows: [[cell]] }])).sheet.omitted).toEqual(omitted);
});

test('shapes are packed with their cells, and what has no drawing is named', async () => {
  const anchored = (object: string) =>
    `<absoluteAnchor><pos x="95250" y="0"/><ext cx="9" cy="9"/>${object}</absoluteAnchor>`;
  const shape = (id: number, attributes: string, text: string) =>
    `<sp><cNvPr id="${id}" name="框"${attributes}<txBody><p><r><t>${text}</t></r></p></txBody></sp>`;
  const drawing = [
    shape(1, '/>', '说明'),
    shape(2, ' hidden="1"/>', '看不见'),
    shape(3, ' hidden="1"><compatExt/></cNvPr>', '同意'),
    `<Choice><graphicData uri="chartex"/></Choice><Fallback>${shape(4, '/>', '需要新版本')}</Fallback>`,
  ];
  const controls =
    '<controls><control shapeId="3" r:id="r2"/><control shapeId="5" r:id="r3"/></controls><a:sparkline></a:sparkline>';
  const parts = {
    'xl/drawings/0.xml': `<wsDr>${drawing.map(anchored).join('')}</wsDr>`,
    'xl/worksheets/_rels/sheet0.xml.rels': relationshipsOf([
      ['comments', ''],
      ['drawing', '/xl/drawings/0.xml'],
      ['ctrlProp', '/xl/ctrlProp1.xml'],
      ['control', '/xl/activeX1.xml'],
    ]),
    'xl/ctrlProp1.xml': '<formControlPr objectType="CheckBox" checked="Checked"/>',
  };
  const head = '<sheetViews><sheetView showGridLines="1" rightToLeft="1"/></sheetViews>';
  const { sheet } = await parse([{ head, tail: controls, charts: [''] }], { parts });
  expect(sheet.omitted).toEqual(['从右到左的布局', '迷你图', 'ActiveX 控件', '新式图表']);
  expect(sheet.images).toEqual([]);
  expect(sheet.shapes!.anchors).toMatchObject([{ fromColumnOffset: 10 }, { fromColumnOffset: 10 }]);
  const slide = strFromU8(unzipSync(sheet.shapes!.presentation)['ppt/slides/slide1.xml']!);
  expect(slide.match(/(?<=<t>)[^<]+/g)).toEqual(['说明', '☑ ', '同意']);
  expect(slide.match(/(?<=anchor=")\d/g)).toEqual(['0', '1']);
});

test('the active tab is clamped to the sheets', async () => {
  const { workbook } = await parse([{}, {}, {}], { head: '<bookViews><workbookView activeTab="7"/></bookViews>' });
  expect(workbook.activeSheetIndex).toBe(2);
});

test('a tab that holds only a chart keeps its place, and can be the active one', async () => {
  const series = '<ser><val><f>S3!A1:B1</f></val></ser>';
  const chart = { isChart: true, charts: [chartOf('lineChart', '走势', series)] };
  const { workbook } = await parse([{}, chart, { rows: [[3, 4]] }], {
    head: '<bookViews><workbookView activeTab="1"/></bookViews>',
  });
  expect(workbook).toMatchObject({
    activeSheetIndex: 1,
    sheets: [
      { name: 'S1' },
      { name: 'S2', isChart: true, charts: [{ title: '走势', series: [{ values: [3, 4] }] }] },
      { name: 'S3', rows: [{ index: 1 }] },
    ],
  });
  expect((await parse([chart])).sheet).toMatchObject({ isChart: true, charts: [{ title: '走势' }] });
});

test.each([
  [[], 'The workbook contains no worksheets'],
  [[{ state: 'hidden' }], 'The workbook contains no visible worksheets'],
  [[{ tail: '<mergeCells><mergeCell ref="C3:B2"/></mergeCells>' }], 'Invalid spreadsheet range: C3:B2'],
])('%j is refused', async (sheets, message) => {
  await expect(parse(sheets)).rejects.toThrow(message);
});
