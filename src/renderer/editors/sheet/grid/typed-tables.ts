import { RefRangeService } from '@univerjs/preset-sheets-core';
import type { IRange, Nullable } from '@univerjs/presets';
import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import { type Table, bracketed, toCellReferences } from '#shared/workbook/grid/table-references';
import type { GridParts } from './create-grid.ts';
import type { ValueChange } from './outside-results.ts';

/** Makes a typed `=SUM(Orders[Amount])` refer to cells, as the formulas of the file do. */
export function readTypedTables({ api, services, workbook }: GridParts, loaded: Table[]): void {
  const places = loaded.map((table) => {
    const sheetId = workbook.getSheetByName(table.sheetName)!.getSheetId();
    const { top, left, bottom, right } = table.range;
    const range = { startRow: top - 1, startColumn: left - 1, endRow: bottom - 1, endColumn: right - 1 };
    const place = { table, sheetId, range: range as Nullable<IRange> };
    services.get(RefRangeService).watchRange(workbook.getId(), sheetId, range, (_, moved) => (place.range = moved));
    return place;
  });
  const readTables = () =>
    places.flatMap(({ table, sheetId, range }): Table[] => {
      const sheet = workbook.getSheetBySheetId(sheetId);
      if (!sheet || !range) return [];
      const { startRow, startColumn, endRow, endColumn } = range;
      const headers = sheet.getRange(startRow, startColumn, 1, endColumn - startColumn + 1).getDisplayValues()[0]!;
      return [
        {
          ...table,
          sheetName: sheet.getSheetName(),
          range: { top: startRow + 1, left: startColumn + 1, bottom: endRow + 1, right: endColumn + 1 },
          columns: table.headerRows ? headers.map(bracketed) : table.columns,
        },
      ];
    });

  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (places.length === 0 || id !== 'sheet.mutation.set-range-values') return;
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
}
