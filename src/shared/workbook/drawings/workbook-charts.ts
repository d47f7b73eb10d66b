/*
 * Opens a workbook's bytes as an archive, loads its cells, has missing formula results computed
 * and then gathers the charts from archive and workbook together.
 */
import { openOfficeArchive } from '../../files/office-archive.ts';
import { computeMissingResults } from '../calculation/missing-results.ts';
import { loadWorkbook } from '../package/load-workbook.ts';
import { parseThemePalette } from '../theme.ts';
import { parseWorkbookArtifacts } from './artifacts.ts';
import type { SheetChartModel } from './types.ts';

/** Returns the charts of each sheet that has any, by sheet name. */
export async function parseWorkbookCharts(buffer: ArrayBuffer): Promise<Map<string, SheetChartModel[]>> {
  const archive = openOfficeArchive(new Uint8Array(buffer));
  // Without a chart part, the costlier loading and calculation are skipped.
  if (!archive.names.some((name) => /^xl\/charts\/.+\.xml$/i.test(name))) return new Map();
  const workbook = loadWorkbook(archive);
  // Awaited first, so that the charts are parsed against the workbook with its results.
  await computeMissingResults(workbook, '[spreadsheet-charts] 公式求值不可用，图表只取缓存值');
  const sheets = parseWorkbookArtifacts(archive, workbook, parseThemePalette(workbook), 'charts');
  return new Map([...sheets].filter(([, { charts }]) => charts.length).map(([name, { charts }]) => [name, charts]));
}
