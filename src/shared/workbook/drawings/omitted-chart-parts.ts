/** What no preview draws in a chart, by its Chinese name. */
export const OMITTED_CHART_PARTS = { 趋势线: 'trendline', 误差线: 'errBars', 对数刻度: 'logBase' };

/** What only slides show: the lines and bars of share prices, and how large the points of a bubble chart are. */
const SLIDE_PARTS = { 高低点连线: 'hiLowLines', '涨/跌柱线': 'upDownBars', 气泡大小: 'bubbleSize' };

/** Looks for them in a chart of a workbook or a Word document. */
export function findOmittedChartParts(xml: string): string[] {
  return Object.entries({ ...OMITTED_CHART_PARTS, ...SLIDE_PARTS }).flatMap(([name, element]) =>
    new RegExp(`<(?:\\w+:)?${element}[\\s/>]`).test(xml) ? name : [],
  );
}
