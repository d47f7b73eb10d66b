import { openOfficeArchive } from '#shared/files/office-archive';
import { SPREADSHEET_ARCHIVE_LIMITS, verifyOoxmlArchive } from '#shared/files/ooxml-archive';
import { computeMissingResults } from '#shared/workbook/calculation/missing-results';
import { parseWorkbookArtifacts } from '#shared/workbook/drawings/artifacts';
import { loadWorkbook } from '#shared/workbook/package/load-workbook';
import { resolveWorkbookSheets } from '#shared/workbook/package/outline';
import type { PreviewWorkbook } from '#shared/workbook/preview-model';
import { parseThemePalette } from '#shared/workbook/theme';
import { buildChartSheet, buildSheetData } from './sheet-data.ts';
import { StyleRegistry } from './style-registry.ts';
import { styleToCss } from './styles.ts';

export async function parseSpreadsheetWorkbook(
  buffer: ArrayBuffer,
  isComputed = true,
  report: (phase: 'computing' | 'computed') => void = () => undefined,
): Promise<PreviewWorkbook> {
  const bytes = new Uint8Array(buffer);
  await verifyOoxmlArchive(bytes, SPREADSHEET_ARCHIVE_LIMITS);
  const archive = openOfficeArchive(bytes);
  const { tabs, activeTab } = resolveWorkbookSheets(archive);
  if (!tabs.length) throw new Error('The workbook contains no worksheets');
  const workbook = loadWorkbook(archive);
  const palette = parseThemePalette(workbook);
  const registry = new StyleRegistry(palette);
  if (isComputed) {
    report('computing');
    await computeMissingResults(workbook, '[spreadsheet-preview] 公式求值不可用，回退展示公式文本');
    report('computed');
  }
  const artifacts = parseWorkbookArtifacts(archive, workbook, palette);
  const context = { workbook, palette, registry };
  const worksheets = new Map(workbook.worksheets.map((sheet) => [sheet.id, sheet]));
  const sheets = tabs.map((tab) => {
    const worksheet = worksheets.get(tab.id);
    return worksheet
      ? buildSheetData(context, worksheet, artifacts.get(tab.name))
      : buildChartSheet(tab, artifacts.get(tab.name));
  });
  if (!sheets.some(({ state }) => state === 'visible')) throw new Error('The workbook contains no visible worksheets');
  return {
    activeSheetIndex: Math.max(
      0,
      tabs.findIndex((tab) => tab === activeTab),
    ),
    sheets,
    styles: registry.styles,
    defaultFont: styleToCss({ font: workbook.defaultFont }, palette),
  };
}
