import { openOfficeArchive } from '../../files/office-archive.ts';
import { computeMissingResults } from '../calculation/missing-results.ts';
import { parseWorkbookArtifacts } from '../drawings/artifacts.ts';
import type { SheetChartModel } from '../drawings/types.ts';
import { loadWorkbook } from '../package/load-workbook.ts';
import { parseThemePalette } from '../theme.ts';

/** Returns the charts of each sheet that has any, by sheet name. */
export async function parseWorkbookCharts(buffer: ArrayBuffer): Promise<Map<string, SheetChartModel[]>> {
  const archive = openOfficeArchive(new Uint8Array(buffer));
  const workbook = loadWorkbook(archive);
  await computeMissingResults(workbook, 60_000, '');
  const sheets = parseWorkbookArtifacts(archive, workbook, parseThemePalette(workbook));
  return new Map([...sheets].filter(([, { charts }]) => charts.length).map(([name, { charts }]) => [name, charts]));
}
