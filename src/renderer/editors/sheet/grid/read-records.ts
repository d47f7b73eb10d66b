import type { ICellData, IWorksheetData } from '@univerjs/presets';
import { columnLabel } from '#shared/workbook/address';
import { isMistyped } from '#shared/workbook/calculation/mistyped-formulas';
import {
  CELL_TYPE,
  type GridCell,
  type GridLine,
  type GridSheet,
  type GridStyle,
  type GridWorkbook,
  WRAP,
  entriesOf,
} from '#shared/workbook/grid/records';
import { hasTableReference } from '#shared/workbook/grid/table-references';
import { addArrayResults, arrayRangeOf } from './array-results.ts';
import { type GridParts, WORKBOOK_SCOPE } from './create-grid.ts';
import { readRichText, withoutTypingColor } from './rich-text.ts';

/** Copies what the grid holds now. Its own snapshot is a deep copy that takes ten times as long. */
export function readRecords(parts: GridParts): GridWorkbook {
  const { workbook } = parts;
  const data = workbook.getWorkbook().getSnapshot();
  const stored = Object.entries(workbook.getWorkbook().getStyles().toJSON() as GridWorkbook['styles']);
  const styles = Object.fromEntries(stored.map(([key, style]) => [key, withoutTypingColor(style)]));
  const defaultStyle = data.defaultStyle as GridStyle;
  const styleKey = (style: ICellData['s']) => {
    if (!style || typeof style === 'string') return style || undefined;
    const json = JSON.stringify(style);
    styles[json] ??= withoutTypingColor(JSON.parse(json) as GridStyle);
    return json;
  };
  const copyLines = (lines: IWorksheetData['rowData'] | IWorksheetData['columnData']) => {
    const copy: Record<number, GridLine> = {};
    for (const [index, line] of entriesOf(lines)) if (line) copy[index] = { ...line, s: styleKey(line.s) } as GridLine;
    return copy;
  };

  const sheets = workbook.getSheets().map((sheet): GridSheet => {
    const config = sheet.getSheet().getConfig();
    const cellData: GridSheet['cellData'] = {};
    for (const [row, cells] of entriesOf(sheet.getSheet().getCellMatrix().getMatrix())) {
      const copies: Record<number, GridCell> = (cellData[row] = {});
      for (const key in cells) {
        const cell = cells[key];
        if (!cell) continue;
        // A cell that was filled from another one holds only the id of that formula.
        const f = cell.f || (cell.si && sheet.getRange(row, Number(key)).getFormula()) || undefined;
        // Other programs would take a file with such a formula for damaged. Those of the file itself are marked.
        const isError = String(cell.v).startsWith('#');
        if (f && !cell.custom && (hasTableReference(f) || (isError && isMistyped(parts.services, f)))) {
          copies[key] = { v: f, t: CELL_TYPE.text, s: styleKey(cell.s) };
          continue;
        }
        const canGrow = f && cell.custom?.canGrow ? true : undefined;
        const copy: GridCell = {
          v: cell.v ?? undefined,
          t: cell.t ?? undefined,
          f,
          // The range of one that can grow is added below, unless another value is in its way.
          ref: canGrow ? columnLabel(Number(key) + 1) + (row + 1) : f && arrayRangeOf(cell, row, Number(key)),
          canGrow,
          s: styleKey(cell.s),
        };
        if (!cell.p?.body || f) {
          copies[key] = copy;
          continue;
        }
        const style = styles[copy.s ?? ''];
        const text = readRichText(cell.p.body, { ...defaultStyle, ...style });
        copies[key] = { ...copy, ...text };
        // The grid shows line breaks in any cell, other programs only in those that wrap their text.
        if (String(text.v).includes('\n')) copies[key].s = styleKey({ ...style, tb: WRAP } as ICellData['s']);
      }
    }
    addArrayResults(parts, config.id, cellData);
    return {
      id: config.id,
      name: config.name,
      hidden: config.hidden,
      tabColor: config.tabColor ?? '',
      showGridlines: config.showGridlines,
      freeze: { ...config.freeze },
      defaultRowHeight: config.defaultRowHeight,
      defaultColumnWidth: config.defaultColumnWidth,
      mergeData: sheet
        .getSheet()
        .getMergeData()
        .map((range) => ({ ...range })),
      rowData: copyLines(config.rowData),
      columnData: copyLines(config.columnData),
      cellData,
    };
  });
  return {
    sheets,
    styles,
    defaultStyle,
    names: workbook.getDefinedNames().map((name) => ({
      name: name.getName(),
      formula: name.getFormulaOrRefString().replace(/^=/, ''),
      sheetId: name.getLocalSheetId() === WORKBOOK_SCOPE ? undefined : name.getLocalSheetId(),
    })),
    date1904: String(data.dateSystem) === 'date1904',
    activeSheetId: workbook.getActiveSheet().getSheetId(),
  };
}
