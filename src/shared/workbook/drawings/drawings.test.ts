/*
 * Checks the way from the XML of drawings, charts and comments to the models that the preview
 * draws. Some tests hand short pieces of XML straight to a parser. Others build a whole workbook
 * with `xlsxOf` and read it with `parseWorkbookCharts`, which is needed where cells, styles,
 * hidden rows or recalculation play a part. Most expectations use `toMatchObject` and name just
 * the fields in question, while `toEqual` also rules out additional ones.
 */
import { expect, test } from 'vitest';
import { parseWorkbookCharts } from '../testing/charts.ts';
import { chartOf, seriesOf, xlsxOf } from '../testing/xlsx.ts';
import { applyTint } from '../theme.ts';
import { parseDrawingAnchors } from './anchors.ts';
import { parseChart } from './chart.ts';
import { parseComments } from './comments.ts';
import { findOmittedChartParts } from './omitted-chart-parts.ts';

// The name joins the cells Q and 3. The empty B3 must stay as a hole, or 5, the result of B2+4,
// would move to the wrong category.
test('series read from cells keep their positions and stop at the used range', async () => {
  const rows = [
    ['Q', 3],
    ['甲', 1],
    ['乙', null],
    ['丙', '=B2+4'],
  ];
  // The values reach to the last cell that a sheet can have, so reading must end where the data
  // does. An apostrophe in a sheet name is doubled within quotes.
  const series = seriesOf("'Bob''s'!A1:B1", "'Bob''s'!$A$2:$A$4", "'Bob''s'!B2:XFD1048576");
  const charts = await parseWorkbookCharts(
    xlsxOf([{ name: "Bob's", rows, charts: [chartOf('doughnutChart', '占比', series)] }, {}]).buffer,
  );
  // The second sheet has no charts and so no entry.
  expect([...charts.keys()]).toEqual(["Bob's"]);
  expect(charts.get("Bob's")).toMatchObject([
    {
      type: 'pie',
      title: '占比',
      legendPosition: 'right',
      anchor: { fromColumn: 4, fromRow: 2, width: 300, height: 200 },
      series: [{ name: 'Q3', categories: ['甲', '乙', '丙'], values: [1, undefined, 5] }],
    },
  ]);
});

// The title has an `overlay` but no `tx`, which marks it as left unchanged. One series lends its
// name, and two give the general text.
test.each([
  ['the name of its only series', 1, '销售额'],
  ['a general one', 2, '图表标题'],
])('a title without a text becomes %s', (_, count, title) => {
  const series = '<ser><tx><v>销售额</v></tx></ser>'.repeat(count);
  const xml = `<chart><title><overlay/></title><plotArea><barChart>${series}</barChart></plotArea></chart>`;
  expect(parseChart(xml, []).title).toBe(title);
});

// `delete` stands in the axis here, not in the labels, so `showVal` has to survive it. The blank
// at the end of the first piece separates the words.
test('a removed axis leaves the data labels, and a title in pieces keeps its blanks', () => {
  const title = '<title><tx><rich><r><t>Sales </t></r><r><t>2024</t></r></rich></tx></title>';
  const plot = '<barChart><dLbls><showVal val="1"/></dLbls></barChart><valAx><delete val="1"/></valAx>';
  const chart = parseChart(`<chart>${title}<plotArea>${plot}</plotArea></chart>`, []);
  expect(chart).toMatchObject({ title: 'Sales 2024', dataLabels: { showValue: true } });
});

// The file has the innermost level first. A group without a name continues the one to its left, so
// the second point is still in 2025 and 上海. The fourth has no name on any level and stays
// undefined, and the fifth joins its own group to 2026.
test('grouped categories have the names of their groups before their own', () => {
  const level = (...names: string[]) =>
    `<lvl>${names.map((name, index) => (name ? `<pt idx="${index}"><v>${name}</v></pt>` : '')).join('')}</lvl>`;
  const levels =
    level('一月', '二月', '一月', '', '') + level('上海', '', '杭州', '', '合计') + level('2025', '', '2026');
  const series = `<ser><cat><multiLvlStrCache>${levels}</multiLvlStrCache></cat></ser>`;
  expect(parseChart(chartOf('barChart', '', series), []).series[0]!.categories).toEqual([
    '2025 上海 一月',
    '2025 上海 二月',
    '2026 杭州 一月',
    undefined,
    '2026 合计',
  ]);
});

// Row 2 is hidden, so the values 1, 2, 3 become 1 and 3. The third row still needs its group name
// 2026.
test('filtered rows are left out, also of cached points, and categories keep the names of their groups', async () => {
  const rows = [
    ['2025', '一季度', 1],
    [null, '二季度', 2],
    ['2026', '一季度', 3],
  ];
  const cache = [1, 2, 3].map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`).join('');
  const plain = seriesOf('S1!C9', 'S1!A1:B3', 'S1!C1:C3');
  // The same series is tested without cached values and with them, as both have to lose the hidden
  // point.
  const charts = [plain, plain.replace('</c:f></c:val>', `</c:f>${cache}</c:val>`)].map((series) =>
    chartOf('barChart', '', series),
  );
  const parsed = await parseWorkbookCharts(xlsxOf([{ rows, hidden: [2], charts }]).buffer);
  for (const { series } of parsed.get('S1')!) {
    expect(series).toMatchObject([{ categories: ['2025 一季度', '2026 一季度'], values: [1, 3] }]);
  }
});

// `accent1` and `accent2` are the fifth and sixth colours of the palette.
test('a chart has the theme colours that its author chose, and patterns the colour of their lines', () => {
  const palette = 'FFFFFF 000000 E7E6E6 44546A 4472C4 ED7D31'.split(' ');
  const scheme = (name: string, change = '') => `<solidFill><schemeClr val="${name}">${change}</schemeClr></solidFill>`;
  const pattern = ['fgClr', 'bgClr'].map(
    (part, index) => `<${part}><srgbClr val="${index ? 'FFFFFF' : 'C00000'}"/></${part}>`,
  );
  // `lumMod` and `lumOff` scale and raise the lightness: that of 4472C4 is about 0.518, and 0.518
  // × 0.6 + 0.4 gives 0.711, that of 8FAADC.
  const looks = [
    `<spPr>${scheme('accent1', '<lumMod val="60000"/><lumOff val="40000"/>')}</spPr>`,
    `<spPr><pattFill>${pattern.join('')}</pattFill></spPr><dPt><idx val="1"/><spPr>${scheme('accent2')}</spPr></dPt>`,
  ];
  const chart = parseChart(chartOf('barChart', '', looks.map((look) => `<ser>${look}</ser>`).join('')), palette);
  expect(chart.series).toMatchObject([{ color: '#8FAADC' }, { color: '#C00000', pointColors: { 1: '#ED7D31' } }]);
  // The white fill of the points must not replace the colour that the line already has.
  const line = `<ser><spPr><ln>${scheme('accent2')}</ln></spPr><marker><spPr>${scheme('bg1')}</spPr></marker></ser>`;
  expect(parseChart(chartOf('lineChart', '', line), palette).series).toMatchObject([{ color: '#ED7D31' }]);
});

// 46027 is 5 January 2026. The format of the cache is used first, then that of the axis in its
// place, and "General" leaves the number alone.
test('categories that are dates read as dates', () => {
  const cache = (code: string) => `<formatCode>${code}</formatCode><pt idx="0"><v>46027</v></pt>`;
  const series = (code: string) => `<ser><cat><numRef><numCache>${cache(code)}</numCache></numRef></cat></ser>`;
  const categories = (code: string, axis = '') =>
    parseChart(chartOf('barChart', '', series(code), axis), []).series[0]!.categories;
  expect(categories('yyyy"年"m"月"')).toEqual(['2026年1月']);
  expect(categories('yyyy/m/d', '<dateAx><numFmt formatCode="yyyy-mm" sourceLinked="0"/></dateAx>')).toEqual([
    '2026-01',
  ]);
  expect(categories('General')).toEqual(['46027']);
});

// The cache has no format here, so only the style of the cell tells that 46037 is a date.
test('dates that are cached as plain numbers read as the dates of their cells', async () => {
  const cache = '<c:pt idx="0"><c:v>46037</c:v></c:pt>';
  const series = `<c:ser><c:cat><c:f>S1!A1</c:f>${cache}</c:cat><c:xVal><c:f>S1!A1</c:f>${cache}</c:xVal>
    <c:val><c:f>S1!A1</c:f></c:val></c:ser>`;
  const charts = ['barChart', 'scatterChart'].map((kind) => chartOf(kind, '', series));
  const styles = '<cellXfs><xf/><xf numFmtId="14"/></cellXfs>';
  const parsed = await parseWorkbookCharts(
    xlsxOf([{ rows: [['<c s="1"><v>46037</v></c>']], charts }], { styles }).buffer,
  );
  const [bars, points] = parsed.get('S1')!.map((chart) => chart.series[0]!.categories[0]);
  // A date text isn't a number, hence NaN for the bars, whatever its exact form. The scatter chart
  // needs the number for its position.
  expect([Number(bars), points]).toEqual([Number.NaN, '46037']);
  // The beginning of a bar in a schedule.
  expect(parsed.get('S1')![0]!.series[0]!.values).toEqual([46037]);
});

// 46023 and 46054 are the first days of January and February 2026, 46082 and 46113 those of March
// and April.
test('a chart follows its cells if a script has changed them, or is named as missing', async () => {
  const cache = (...points: (string | number)[]) =>
    points.map((point, index) => `<c:pt idx="${index}"><c:v>${point}</c:v></c:pt>`).join('');
  const series = (values: string) =>
    `<c:ser><c:tx><c:f>S1!B1</c:f>${cache('旧')}</c:tx><c:cat><c:f>S1!A2:A3</c:f><c:formatCode>yyyy-mm</c:formatCode>
    ${cache(46023, 46054)}</c:cat><c:val><c:f>${values}</c:f>${cache(1, 2)}</c:val></c:ser>`;
  // The values are given as a range, as a defined name and as a function. The last can't be
  // followed to its cells.
  const charts = ['S1!B2:B3', 'S1!金额', 'OFFSET(S1!B2,0,0,2)'].map((values) =>
    chartOf('barChart', '', series(values)),
  );
  const rows = [
    [null, '新'],
    [46082, 7],
    [46113, '=B2*2'],
  ];
  const names = '<definedNames><definedName name="金额">S1!$B$2:$B$3</definedName></definedNames>';
  const chartsOf = async (head: string) =>
    (await parseWorkbookCharts(xlsxOf([{ rows, charts }], { head }).buffer)).get('S1')!.map((chart) => chart.series[0]);
  const old = { name: '旧', categories: ['2026-01', '2026-02'], values: [1, 2] };
  const fresh = { name: '新', categories: ['2026-03', '2026-04'], values: [7, 14] };
  // Without `fullCalcOnLoad` the cache counts, even for the function. With it, two charts have the
  // new values, where 14 is 7 × 2, and the third is left out.
  expect(await chartsOf(names)).toMatchObject([old, old, old]);
  expect(await chartsOf(`${names}<calcPr fullCalcOnLoad="1"/>`)).toMatchObject([fresh, fresh]);
});

// The cell is used if there is no copy or an old one. The copy stays if the link leads to another
// file, which can't be read.
test.each([
  ['without a copy', '', '', '新'],
  ['with an old copy', '<c:v>旧</c:v>', '<calcPr fullCalcOnLoad="1"/>', '新'],
  ['with a copy of another file', '<c:v>外部</c:v>', '<calcPr fullCalcOnLoad="1"/>', '外部', '[1]S1!A1'],
  ['with a date', '', '', '2026年1月', 'S1!$B$1'],
])('a title that is linked to a cell %s has its text', async (_, copy, head, expected, cell = 'S1!$A$1') => {
  const title = `<c:title><c:tx><c:strRef><c:f>${cell}</c:f>${copy}</c:strRef></c:tx></c:title>`;
  // The chart and its value axis have the same title, so both ways through the parser are covered.
  const charts = [`<c:chart>${title}<c:plotArea><c:barChart/><c:valAx>${title}</c:valAx></c:plotArea></c:chart>`];
  const styles = `<numFmts><numFmt numFmtId="200" formatCode="yyyy年m月"/></numFmts>
    <cellXfs><xf/><xf numFmtId="200"/></cellXfs>`;
  // B1 has the number 46023, and its style turns it into 2026年1月.
  const rows = [['新', '<c s="1"><v>46023</v></c>']];
  const parsed = await parseWorkbookCharts(xlsxOf([{ rows, charts }], { head, styles }).buffer);
  expect(parsed.get('S1')).toMatchObject([{ title: expected, valueAxisTitle: expected }]);
});

// The cached "General" gives way to the percent format of the cell. The first axis is linked to
// its cells and gets no format, while the second keeps its own.
test('numbers have the format of their cells, and axes their own', async () => {
  const axis = (format: string, isLinked: number) =>
    `<c:valAx><c:numFmt formatCode="${format}" sourceLinked="${isLinked}"/></c:valAx>`;
  const cache =
    '<c:numCache><c:formatCode>General</c:formatCode><c:pt idx="0"><c:v>0.2521541</c:v></c:pt></c:numCache>';
  const series = `<c:ser><c:val><c:numRef><c:f>S1!A1</c:f>${cache}</c:numRef></c:val></c:ser>`;
  const charts = [chartOf('barChart', '', series, axis('0.00', 1) + axis('#,##0', 0))];
  const rows = [['<c s="1"><v>0.2521541</v></c>']];
  const styles = '<cellXfs><xf/><xf numFmtId="10"/></cellXfs>';
  const parsed = await parseWorkbookCharts(xlsxOf([{ rows, charts }], { styles }).buffer);
  const [chart] = parsed.get('S1')!;
  expect([chart!.series[0]!.format, chart!.valueAxisFormat, chart!.secondAxisFormat]).toEqual([
    '0.00%',
    undefined,
    '#,##0',
  ]);
});

test('the lines of share prices and error bars are named as missing', () => {
  expect(findOmittedChartParts('<c:errBars><c:errBarType/></c:errBars><c:logBase val="10"/><c:hiLowLines/>')).toEqual([
    '误差线',
    '对数刻度',
    '高低点连线',
  ]);
});

// The x leaves a hole between 3 and 5, the white outline doesn't colour the bar, `showPercent`
// with 0 sets no flag, and the corner `tr` means no legend.
test('a chart gives its cached values, labels and fill colour', () => {
  const points = ['3', 'x', '5'].map((value, index) => `<pt idx="${index}"><v>${value}</v></pt>`).join('');
  const color = '<spPr><solidFill><srgbClr val="ff0000"/></solidFill><ln><srgbClr val="FFFFFF"/></ln></spPr>';
  const settings =
    '<barDir val="bar"/><grouping val="percentStacked"/><showVal/><showPercent val="0"/><legendPos val="tr"/>';
  const chart = parseChart(chartOf('barChart', '', `<ser>${color}<val>${points}</val></ser>`, settings), []);
  expect(chart).toEqual({
    type: 'bar',
    stacking: 'percent',
    legendPosition: 'none',
    dataLabels: { showValue: true },
    colors: [],
    series: [{ color: '#FF0000', categories: [], values: [3, undefined, 5] }],
  });
});

// Columns and rows gain 1, and 95250 EMU are 10 pixels. The `ext` lies in `xfrm`, so the anchor
// must have no width or height, and `descr` is preferred to `name`.
test('a two-cell anchor has both corners and ignores the extent of its shape', () => {
  const markers = '<from><col>1</col><row>2</row></from><to><col>6</col><colOff>95250</colOff><row>17</row></to>';
  const picture = '<pic><cNvPr name="图" descr="标志"/><blip r:embed="r1"/><xfrm><ext cx="9" cy="9"/></xfrm></pic>';
  const anchor = {
    fromColumn: 2,
    fromRow: 3,
    fromColumnOffset: 0,
    fromRowOffset: 0,
    toColumn: 7,
    toColumnOffset: 10,
    toRow: 18,
  };
  expect(parseDrawingAnchors(`<twoCellAnchor>${markers}${picture}</twoCellAnchor>`)).toEqual([
    { anchor, name: '标志', picture: 'r1' },
  ]);
});

// The empty author has place 0, so id 1 is 小林. Id 5 is outside the list and gives no author, and
// "?" is no cell.
test('an empty author keeps its place, and a comment without a valid cell is skipped', () => {
  const list = [
    ['A1', 1],
    ['B2', 5],
    ['?', 1],
  ].map(([ref, id]) => `<comment ref="${ref}" authorId="${id}"><t>请</t><t>核对</t></comment>`);
  expect(parseComments(`<comments><author/><author>小林</author>${list.join('')}</comments>`)).toEqual([
    { row: 1, column: 1, comment: { author: '小林', text: '请核对' } },
    { row: 2, column: 2, comment: { text: '请核对' } },
  ]);
});

// A positive tint moves the lightness towards white and a negative one towards black: white at
// -0.5 keeps half, which is 808080. The tint of 2 is beyond the range and must end at white.
test.each([
  ['4472C4', 0.4, '8FAADC'],
  ['4472C4', -0.25, '2F5597'],
  ['FFFFFF', -0.5, '808080'],
  ['4472c4', 2, 'FFFFFF'],
])('%s with a tint of %d is %s', (color, tint, expected) => {
  expect(applyTint(color, tint)).toBe(expected);
});
