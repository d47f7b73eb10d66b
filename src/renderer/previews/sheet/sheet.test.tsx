import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, test, vi } from 'vitest';
import { parseChart } from '#shared/workbook/drawings/chart';
import type { PreviewSheet, PreviewWorkbook } from '#shared/workbook/preview-model';
import { type SpreadsheetWorkerRequest, packWorkbook } from '#shared/workbook/worker-protocol';
import { clusteredCategoryBand, formatChartDataLabel } from './chart/geometry.ts';
import { placedPoints } from './chart/plot.ts';
import { WorkbookChart } from './chart/workbook-chart.tsx';
import { axisIndexAtOffset, buildAxisMetrics } from './grid/axis.ts';
import { computeOverflowWidth, drawingStyle } from './grid/geometry.ts';
import { buildSpreadsheetLayout } from './grid/layout.ts';
import { estimateCanvasTextLines, estimateTextLines } from './grid/text-height.ts';
import { runInSlices } from './run-in-slices.ts';
import { setCellValueInWorkbook } from './set-cell-value.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const CELL = { row: 1, column: 1, text: '1\n2\n3\n4', formula: 'X()', alignRight: true, styleId: 1 };
const SHEET: PreviewSheet = {
  id: 1,
  name: '汇总',
  state: 'visible',
  rowCount: 3,
  columnCount: 1,
  defaultRowHeight: 20,
  defaultColumnWidth: 100,
  rowSizes: [{ index: 2, size: 0 }],
  columnSizes: [],
  rowStyleIds: [],
  columnStyleIds: [],
  rows: [{ index: 1, styleId: 0, cells: [CELL] }],
  merges: [{ top: 1, left: 1, bottom: 3, right: 1 }],
  showGridLines: true,
  comments: [],
  charts: [],
  images: [],
};
const WORKBOOK: PreviewWorkbook = {
  activeSheetIndex: 0,
  sheets: [SHEET],
  styles: [{}, { whiteSpace: 'normal', lineHeight: 20 }],
};
const ANCHOR = { fromColumn: 2, fromRow: 2, fromColumnOffset: 0, fromRowOffset: 0 };

test('writing a cell keeps its formula, and a new cell extends the sheet', () => {
  const changed = setCellValueInWorkbook(setCellValueInWorkbook(WORKBOOK, '汇总', 'A1', '新'), '汇总', ' c9 ', '远');
  expect(changed.sheets[0]).toMatchObject({
    rowCount: 9,
    columnCount: 3,
    rows: [{ cells: [{ ...CELL, text: '新' }] }, { index: 9, cells: [{ row: 9, column: 3, text: '远' }] }],
  });
  expect(SHEET.rows).toEqual([{ index: 1, styleId: 0, cells: [CELL] }]);
});

test.each(['A0', '1A', '$A$1', 'A1048577', 'XFE1'])('the address %s changes nothing', (address) => {
  expect(setCellValueInWorkbook(WORKBOOK, '汇总', address, '')).toBe(WORKBOOK);
});

test('during a long calculation, the file is shown without it', async () => {
  vi.useFakeTimers();
  const COMPUTED = { ...WORKBOOK, activeSheetIndex: 1 };
  let endsAfterMs = 0;
  const running = new Set<EventTarget>();
  class FakeWorker extends EventTarget {
    postMessage({ isComputed }: SpreadsheetWorkerRequest) {
      running.add(this);
      const send = (reply: object) => this.dispatchEvent(new MessageEvent('message', { data: reply }));
      if (!isComputed) send({ type: 'ready', ...packWorkbook(WORKBOOK) });
      if (!isComputed) return;
      setTimeout(() => send({ type: 'computing' }), 60_000);
      setTimeout(() => running.has(this) && send({ type: 'ready', ...packWorkbook(COMPUTED) }), endsAfterMs);
    }
    terminate() {
      running.delete(this);
    }
  }
  vi.stubGlobal('Worker', FakeWorker);
  vi.stubGlobal('zarn', {});
  const { parseInWorker } = await import('./parse-in-worker.ts');
  const shown = vi.fn();
  for (endsAfterMs of [61_000, 90_000, 300_000]) {
    parseInWorker(new ArrayBuffer(1), new AbortController().signal, shown);
    await vi.advanceTimersByTimeAsync(200_000);
    expect(running.size).toBe(0);
  }
  expect(shown.mock.calls).toEqual([[COMPUTED], [WORKBOOK], [COMPUTED], [WORKBOOK]]);
});

test('a merged area grows its visible rows only', async () => {
  const steps = buildSpreadsheetLayout(SHEET, WORKBOOK.styles);
  const layout = await new Promise((resolve) => runInSlices(steps, new AbortController().signal, resolve));
  expect(layout).toMatchObject({
    rowSizes: [
      { index: 2, size: 0 },
      { index: 1, size: 44 },
      { index: 3, size: 44 },
    ],
  });
});

test('an offset finds its item past hidden ones', () => {
  const { offsets } = buildAxisMetrics(4, 20, [
    { index: 1, size: 0 },
    { index: 2, size: 0 },
  ]);
  expect([-5, 0, 20, 999].map((offset) => axisIndexAtOffset(offsets, offset))).toEqual([3, 3, 4, 4]);
  expect(axisIndexAtOffset([0], 5)).toBe(0);
});

test('text spills, wraps and anchors by the offsets', () => {
  const offsets = [0, 10, 30, 60, 100, 150];
  expect(computeOverflowWidth(offsets, [1, 3], 1, 10)).toBe(30);
  expect(estimateTextLines('字'.repeat(30), 200, 12)).toBe(2);
  expect(estimateCanvasTextLines('abcde\n', 2, { measure: ({ length }) => length, normalLineHeight: 1 })).toBe(4);
  const anchor = { ...ANCHOR, toColumn: 4, toRow: 5, toColumnOffset: 10, toRowOffset: 10 };
  expect(drawingStyle(anchor, offsets, offsets)).toMatchObject({ width: 60, height: 100 });
});

test('bars share their category, and percentages use any total above 0', () => {
  expect(clusteredCategoryBand(1, 2, 1, 2, 0, 200)).toEqual({ start: 150, size: 36 });
  expect(formatChartDataLabel({ showPercent: true }, { value: 0.2, total: 0.5 })).toBe('40%');
  const all = { showSeriesName: true, showCategoryName: true, showValue: true, showPercent: true } as const;
  expect(formatChartDataLabel(all, { seriesName: 'S', category: 'Q1', value: 1200, total: 0 })).toBe(
    'S Q1 1,200 120000%',
  );
});

test.each(['line', 'area', 'scatter', 'radar', 'pie', 'bar', 'column'] as const)(
  'a %s chart draws odd data at any size',
  (type) => {
    for (const values of [[], [0], [5], [-3, undefined, 7], [1e308, -1e308, 5e-324]]) {
      for (const size of [0, 300]) {
        const series = [{ categories: ['甲'], values }];
        const chart = {
          id: '',
          anchor: ANCHOR,
          type,
          legendPosition: 'bottom' as const,
          colors: [],
          series,
          dataLabels: { showValue: true as const },
        };
        expect(renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: size, height: size }} />)).not.toMatch(
          /NaN|Infinity/,
        );
      }
    }
  },
);

test('stacked bars stand on each other, and negative ones hang below', () => {
  const chart = {
    id: 'c',
    anchor: ANCHOR,
    type: 'column' as const,
    legendPosition: 'none' as const,
    colors: [],
    series: [
      [3, -2],
      [1, 6],
      [4, -2],
    ].map((values) => ({ values, categories: [] })),
  };
  const ends = (stacking?: 'values' | 'percent') =>
    placedPoints({ ...chart, stacking }).map((points) => points.map(({ from, to }) => [from, to]));
  expect(ends('values')).toEqual([
    [
      [0, 3],
      [0, -2],
    ],
    [
      [3, 4],
      [0, 6],
    ],
    [
      [4, 8],
      [-2, -4],
    ],
  ]);
  expect(ends('percent')[2]).toEqual([
    [50, 100],
    [-20, -40],
  ]);
  expect(ends()[2]).toEqual([
    [0, 4],
    [0, -2],
  ]);
  // An area ends at the sum of its values.
  const areas = placedPoints({ ...chart, type: 'area', stacking: 'values' });
  expect(areas.map((points) => points[1]!.to)).toEqual([-2, 4, 2]);
});

test('a schedule made of stacked bars begins at the first date, and an outline leaves the bars their colour', () => {
  const series = (look: string, values: number[]) => {
    const points = values.map((value, index) => `<pt idx="${index}"><v>${value}</v></pt>`).join('');
    return `<ser><spPr>${look}</spPr><val>${points}</val></ser>`;
  };
  const outline = '<ln><solidFill><srgbClr val="FFFFFF"/></solidFill></ln>';
  const xml = `<chart><plotArea><barChart><barDir val="bar"/><grouping val="stacked"/>
    ${series('<noFill/>', [46082, 46087])}${series(outline, [5, 35])}</barChart>
    <valAx><scaling><max val="46122"/><min val="46082"/></scaling><numFmt formatCode="m/d" sourceLinked="0"/></valAx>
    </plotArea></chart>`;
  const chart = { id: '', anchor: ANCHOR, ...parseChart(xml, []), legendPosition: 'none' as const };
  const svg = renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: 400, height: 300 }} />);
  const [, start, end] = /d="M([\d.]+) [\d.]+H([\d.]+)v[^"]*" fill="#4472C4"/.exec(svg)!.map(Number);
  expect(end! - start!).toBeGreaterThan(20);
  expect(svg).toContain('>3/9<');
});

test('a doughnut has a ring for each series, and a pie shows only the first', () => {
  const series = [1, 2].map(
    (year) => `<ser><val><pt idx="0"><v>${year}7</v></pt><pt idx="1"><v>9</v></pt></val></ser>`,
  );
  const textsOf = (kind: string) => {
    const xml = `<chart><plotArea><${kind}>${series.join('')}<dLbls><showVal val="1"/></dLbls></${kind}></plotArea></chart>`;
    const chart = { id: '', anchor: ANCHOR, ...parseChart(xml, []), legendPosition: 'none' as const };
    const svg = renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: 400, height: 300 }} />);
    return [...svg.matchAll(/>(\d+)</g)].map(([, text]) => text);
  };
  expect(textsOf('doughnutChart')).toEqual(['27', '9', '17', '9']);
  expect(textsOf('pieChart')).toEqual(['17', '9']);
});

test('a long title and long names continue on the next line', () => {
  const title = '2026年上半年各地区销售额与去年同期相比的变化情况（单位：万元）';
  const names = ['西北地区销售办事处', '东北地区销售办事处'];
  const chart = {
    id: '',
    anchor: ANCHOR,
    type: 'column' as const,
    title,
    series: [{ categories: names, values: [1, 2] }],
    colors: [],
    legendPosition: 'none' as const,
  };
  const svg = renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: 240, height: 300 }} />);
  const text = svg.replace(/<[^>]*>/g, '');
  for (const whole of [title, ...names]) expect(text).toContain(whole);
});

test('a stacked area falls to the one below where its value is missing', () => {
  const series = [
    [10, '', 15],
    [5, 7, 9],
  ].map((values) => {
    const points = values.map((value, index) => (value ? `<pt idx="${index}"><v>${value}</v></pt>` : ''));
    return `<ser><val>${points.join('')}</val></ser>`;
  });
  const xml = `<chart><plotArea><areaChart><grouping val="stacked"/>${series.join('')}</areaChart></plotArea></chart>`;
  const ends = placedPoints({ id: '', anchor: ANCHOR, ...parseChart(xml, []) }).map((points) =>
    points.map(({ to }) => to),
  );
  expect(ends).toEqual([
    [10, 0, 15],
    [15, 7, 24],
  ]);
});

test('a combined chart draws each series in its own way and on its own axis', () => {
  const plot = (kind: string, name: string, values: number[], format: string, settings: string) => {
    const points = values.map((value, index) => `<pt idx="${index}"><v>${value}</v></pt>`).join('');
    const cache = `<val><formatCode>${format}</formatCode>${points}</val>`;
    return `<${kind}>${settings}<ser><tx><v>${name}</v></tx>${cache}</ser></${kind}>`;
  };
  const xml = `<chart><plotArea>
    ${plot('barChart', '销售额', [1_200_000, 1_700_000], '#,##0', '<barDir val="col"/><axId val="1"/><axId val="2"/>')}
    ${plot('lineChart', '增长率', [-0.05, 0.17], '0%', '<axId val="3"/><axId val="4"/>')}
    <valAx><axId val="2"/></valAx><valAx><axId val="4"/></valAx>
  </plotArea></chart>`;
  const chart = { id: '', anchor: ANCHOR, ...parseChart(xml, []) };
  const svg = renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: 400, height: 300 }} />);
  expect(svg).toContain('>1,500,000<');
  expect(svg).toContain('>15%<');
  // The growth ends far above its start, not flat beside the sales.
  const [, start, end] = /d="M[\d.]+ ([\d.]+)L[\d.]+ ([\d.]+)" fill="none"/.exec(svg)!.map(Number);
  expect(start! - end!).toBeGreaterThan(100);
});

test('labels and colours of single points are shown, and areas without a fill are not', () => {
  const series = (name: string, values: number[], look: string) => {
    const points = values.map((value, index) => `<pt idx="${index}"><v>${value}</v></pt>`).join('');
    return `<ser><tx><v>${name}</v></tx>${look}<val><formatCode>0.0%</formatCode>${points}</val></ser>`;
  };
  const solid = (color: string) => `<spPr><solidFill><srgbClr val="${color}"/></solidFill></spPr>`;
  const written = '<dLbl><idx val="0"/><tx><rich><p><r><t>最高</t></r></p></rich></tx><showVal val="1"/></dLbl>';
  const removed = '<dLbl><idx val="1"/><delete val="1"/></dLbl>';
  const xml = `<chart><plotArea><barChart><grouping val="stacked"/>
    ${series('占位', [0.5, 0.5, 0.5], '<spPr><noFill/></spPr>')}
    ${series(
      '金额',
      [0.1, 0.2, 0.3],
      `${solid('112233')}<dPt><idx val="2"/>${solid('FFEEDD')}</dPt><dLbls>${written}${removed}<showVal val="1"/></dLbls>`,
    )}</barChart></plotArea></chart>`;
  const chart = { id: '', anchor: ANCHOR, ...parseChart(xml, []) };
  const svg = renderToStaticMarkup(<WorkbookChart chart={chart} style={{ width: 400, height: 300 }} />);
  const fills = [...svg.matchAll(/<path d="M[^"]*Z" fill="([^"]*)"/g)].map(([, fill]) => fill);
  expect(fills).toEqual(['none', '#112233', '#FFEEDD']);
  // Dark text can be read on a light bar only.
  const labels = [...svg.matchAll(/text-anchor="middle" fill="(#\w+)">([^<]*)</g)].map(([, fill, text]) => [
    text,
    fill,
  ]);
  expect(labels).toEqual([
    ['最高', '#fff'],
    ['30.0%', '#333'],
  ]);
});
