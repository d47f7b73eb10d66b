import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import { shiftRange } from '#shared/workbook/grid/shift-range';
import { type Table, bracketed, toCellReferences } from '#shared/workbook/grid/table-references';
import type { GridParts } from './create-grid.ts';
import type { ValueChange } from './outside-results.ts';
import { type ShiftLog, historyOf } from './shift-log.ts';

/** The grid isn't told about the tables of the file, so this follows them. Returns what reads them as they are now. */
export function followTables({ api, workbook }: GridParts, loaded: Table[], log: ShiftLog): () => Table[] {
  const sheetIds = loaded.map((table) => workbook.getSheetByName(table.sheetName)!.getSheetId());

  /** Returns the table as it is now, or undefined if it was deleted. */
  function follow(table: Table, sheetId: string): Table | undefined {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const { shifts } = historyOf(sheetId, log.state.split(','));
    const placeOf = (part: Partial<Table['range']>) => shiftRange({ ...table.range, ...part }, shifts);
    const range = placeOf({});
    if (!sheet || !range) return undefined;
    // The log leaves out what is deleted at the end of a sheet.
    const width = Math.min(range.right, sheet.getMaxColumns()) - range.left + 1;
    if (width < 1 || range.top > sheet.getMaxRows()) return undefined;
    const headerRows = placeOf({ bottom: table.range.top }) ? table.headerRows : 0;
    const totalRows = placeOf({ top: table.range.bottom }) ? table.totalRows : 0;
    let columns = Array<string>(width).fill('');
    if (headerRows) {
      columns = sheet
        .getRange(range.top - 1, range.left - 1, 1, width)
        .getDisplayValues()[0]!
        .map(bracketed);
    } else {
      for (const [index, name] of table.columns.entries()) {
        const column = table.range.left + index;
        const place = placeOf({ left: column, right: column });
        if (place) columns[place.left - range.left] = name;
      }
    }
    return { ...table, sheetName: sheet.getSheetName(), range, columns, headerRows, totalRows };
  }

  const readTables = () => loaded.flatMap((table, index) => follow(table, sheetIds[index]!) ?? []);

  // A typed `=SUM(Orders[Amount])` refers to cells, as the formulas of the file do.
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { subUnitId, cellValue } = params as ValueChange;
    let tables: Table[] | undefined;
    for (const [row, cells] of entriesOf((cellValue ?? {}) as GridSheet['cellData'])) {
      for (const [column, cell] of entriesOf(cells)) {
        if (!cell?.f) continue;
        const sheetName = workbook.getSheetBySheetId(subUnitId)!.getSheetName();
        cell.f = toCellReferences(cell.f, (tables ??= readTables()), { sheetName, row: row + 1, column: column + 1 });
      }
    }
  });
  return readTables;
}
