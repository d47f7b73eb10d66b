import { MAX_COLUMNS, MAX_ROWS } from '#shared/workbook/address';
import type { GridParts } from './create-grid.ts';

/** The grid holds only some rows and columns beyond the used ones, and grows to reach others. */
export function growTo(
  { api, workbook }: Pick<GridParts, 'api' | 'workbook'>,
  subUnitId: string,
  { row, column }: { row: number; column: number },
): void {
  const sheet = workbook.getSheetBySheetId(subUnitId)!;
  const grow = (axis: string, size: object) =>
    api.syncExecuteCommand(
      `sheet.mutation.set-worksheet-${axis}-count`,
      { unitId: workbook.getId(), subUnitId, ...size },
      { onlyLocal: true },
    );
  if (row >= sheet.getMaxRows()) grow('row', { rowCount: Math.min(row + 1, MAX_ROWS) });
  if (column >= sheet.getMaxColumns()) grow('column', { columnCount: Math.min(column + 1, MAX_COLUMNS) });
}
