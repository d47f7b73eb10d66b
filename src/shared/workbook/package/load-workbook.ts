import ExcelJS from 'exceljs';
import { MAX_ROWS, matchCellRange } from '../address.ts';
import type { CellValue, Workbook, WorkbookCell, Worksheet, WorksheetRow } from '../model.ts';
import { builtInNumberFormat } from '../number-format.ts';
import { type WorkbookArchive, readArchiveText, readRelationships } from './archive.ts';
import { type SheetEntry, parseSheetReferences, resolveWorkbookSheets } from './outline.ts';
import { EMPTY_RESULT, numberFormatId, stripWorkbookDrawings } from './reading-copy.ts';
import { streamXml } from './xml.ts';

/** These are read from the package instead, or not needed. */
const IGNORED_NODES = ['drawing', 'tableParts', 'picture', 'dataValidations', 'mergeCells', 'hyperlinks', 'autoFilter'];

export async function loadWorkbook(archive: WorkbookArchive): Promise<Workbook> {
  const outline = resolveWorkbookSheets(archive);
  const source = new ExcelJS.Workbook();
  const copy = stripWorkbookDrawings(archive, outline);
  await source.xlsx.load(copy as unknown as ExcelJS.Buffer, { ignoreNodes: IGNORED_NODES });
  const { formats, defaultFont } = readStyleTables(readArchiveText(archive, outline.partPath('styles')));
  const worksheets = outline.sheets.map((entry, index) =>
    readWorksheet(archive, entry, source.getWorksheet(index + 1)!, formats, outline.needsCalculation),
  );
  if (outline.needsCalculation) dropPlaceholders(worksheets);
  return {
    worksheets,
    activeTab: Math.max(
      0,
      outline.sheets.findIndex((sheet) => sheet === outline.activeTab),
    ),
    date1904: outline.date1904,
    themeXml: readArchiveText(archive, outline.partPath('theme')),
    defaultFont,
  };
}

/** Zeros are likely to be results if other formulas have one, since the file was calculated once. */
function dropPlaceholders(worksheets: Worksheet[]): void {
  const formulas = worksheets.flatMap(({ rows }) =>
    [...rows.values()].flatMap(({ cells }) => cells.filter(({ formula }) => formula)),
  );
  if (formulas.some(({ value }) => value !== undefined)) return;
  for (const cell of formulas) cell.fallback = undefined;
}

function readStyleTables(xml: string | undefined) {
  const formats = new Map<number, string | undefined>();
  const defaultFont: Workbook['defaultFont'] = {};
  let fonts = 0;
  streamXml(xml || '<styleSheet/>', {
    open(name, { numFmtId, formatCode, val }, parents) {
      const id = Number(numFmtId);
      if (name === 'numFmt' && parents.at(-1) === 'numFmts') formats.set(id, formatCode);
      else if (name === 'xf' && id && !formats.has(id)) formats.set(id, builtInNumberFormat(id));
      else if (name === 'font') fonts++;
      else if (name === 'sz' && fonts === 1) defaultFont.size = Number(val);
      else if (name === 'name' && fonts === 1) defaultFont.name = val;
    },
  });
  return { formats, defaultFont };
}

/** Scripts often write a title without a height for its row, and leave it to the reader to fit it to the text. */
function fittedHeight(cells: WorkbookCell[], defaultHeight = 15): number | undefined {
  let size = 0;
  for (const { value, style } of cells) if (value !== undefined) size = Math.max(size, style.font?.size ?? 0);
  // Rows in the workbook's usual font keep their height.
  return 1.15 * size > defaultHeight ? Math.ceil(1.3 * size) : undefined;
}

function readWorksheet(
  archive: WorkbookArchive,
  { id, name, state, path }: SheetEntry,
  source: ExcelJS.Worksheet,
  formats: Map<number, string | undefined>,
  needsCalculation: boolean,
): Worksheet {
  if (source.rowCount > MAX_ROWS) throw new Error(`Invalid spreadsheet cell address: A${source.rowCount}`);
  const references = parseSheetReferences(readArchiveText(archive, path)!);
  const targets = new Map(readRelationships(archive, path).map((part) => [part.id, part.target]));
  const links = new Map(
    references.hyperlinks.map((link) => {
      const range = matchCellRange(link.ref);
      return [`${range?.top}:${range?.left}`, targets.get(link.id)];
    }),
  );

  const defaultRowHeight = source.properties.defaultRowHeight || undefined;
  const rows = new Map<number, WorksheetRow>();
  let columnCount = 0;
  for (let index = 1; index <= source.rowCount; index++) {
    const row = source.findRow(index);
    if (!row) continue;
    const cells: WorkbookCell[] = [];
    for (let column = 1; column <= row.cellCount; column++) {
      const cell = row.findCell(column);
      if (!cell) continue;
      const isFormula = cell.type === ExcelJS.ValueType.Formula;
      // Some programs write a 0 in place of every result.
      const isPending = isFormula && needsCalculation && cell.result === 0;
      cells.push({
        sheetName: name,
        row: index,
        column,
        // The value of a formula cell leaves out a result of 0 or false.
        value: isPending ? undefined : plainValue(isFormula ? cell.result : cell.value),
        fallback: isPending ? 0 : undefined,
        formula: isFormula ? cell.formula?.replace(/^=/, '') || undefined : undefined,
        isArrayFormula: isFormula && (cell.value as { shareType?: string }).shareType === 'array',
        hyperlink: links.size ? links.get(`${index}:${column}`) : undefined,
        numberFormat: formats.get(numberFormatId(cell.numFmt)),
        style: cell.style,
      });
    }
    columnCount = Math.max(columnCount, row.cellCount);
    const { style } = row as unknown as Pick<WorksheetRow, 'style'>;
    const height = row.height ?? fittedHeight(cells, defaultRowHeight);
    rows.set(index, { index, height, hidden: row.hidden, style, cells });
  }

  const { conditionalFormattings } = source as unknown as { conditionalFormattings?: Worksheet['conditionalFormats'] };
  return {
    id,
    name,
    state,
    rowCount: source.rowCount,
    columnCount,
    defaultRowHeight,
    defaultColumnWidth: source.properties.defaultColWidth || undefined,
    showGridLines: references.showGridLines ?? true,
    autoFilter: references.autoFilter,
    merges: references.merges,
    rows,
    columns: (source.columns ?? [])
      .map(({ width, hidden = false, style = {} }, index) => ({ index: index + 1, width, hidden, style }))
      .filter(({ width, hidden }) => width !== undefined || hidden),
    // The library drops a rule's text and gives several kinds of rule the same type.
    conditionalFormats: (conditionalFormattings ?? []).map(({ ref, rules }, format) => ({
      ref: ref ?? '',
      rules: rules.map((rule, index) => ({ ...rule, ...references.rules[format]?.[index] })),
    })),
  };
}

function plainValue(value: ExcelJS.CellValue): CellValue | undefined {
  if (value === EMPTY_RESULT) return '';
  if (value === null || Number.isNaN(value)) return undefined;
  if (typeof value !== 'object' || 'error' in value) return value;
  return 'richText' in value ? value.richText.map((run) => run.text ?? '').join('') : undefined;
}
