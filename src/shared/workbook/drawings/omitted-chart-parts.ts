/** What no preview draws in a chart, by its Chinese name. */
export const OMITTED_CHART_PARTS = { 趋势线: 'trendline', 误差线: 'errBars' };

export function findOmittedChartParts(xml: string): string[] {
  return Object.entries(OMITTED_CHART_PARTS).flatMap(([name, element]) =>
    new RegExp(`<(?:\\w+:)?${element}>`).test(xml) ? name : [],
  );
}
