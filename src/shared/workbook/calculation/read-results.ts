import type { ICellData, Nullable } from '@univerjs/core';
import { ERROR_TYPE_SET, type ErrorType, type IAllRuntimeData } from '@univerjs/engine-formula';
import { columnLabel } from '../address.ts';
import { CELL_TYPE } from '../grid/records.ts';
import { type CellValue, type WorkbookCell, type Worksheet, findCell } from '../model.ts';

/** Gives each formula without a stored result its result, and the cells that an array formula fills their values. */
export function readResults(sheet: Worksheet, data: IAllRuntimeData, unitId: string, id: string): void {
  const results = data.unitData[unitId]?.[id];
  const ranges = data.arrayFormulaRange[unitId]?.[id];
  for (const { cells } of sheet.rows.values()) {
    for (const cell of cells) {
      if (!cell.formula || cell.value !== undefined) continue;
      const result = results?.getValue(cell.row - 1, cell.column - 1);
      cell.value = readResult(result);
      const range = ranges?.[cell.row - 1]?.[cell.column - 1];
      // If other values are in the way, the formula fills only its own cell.
      if (range && result?.v !== '#SPILL!')
        cell.arrayRange = `${columnLabel(cell.column)}${cell.row}:${columnLabel(range.endColumn + 1)}${range.endRow + 1}`;
    }
  }
  const added: WorkbookCell[] = [];
  data.arrayFormulaCellData[unitId]?.[id]?.forValue((y, x, result) => {
    const [row, column, value] = [y + 1, x + 1, readResult(result)];
    const cell = findCell(sheet, row, column);
    if (!cell) added.push({ ...BLANK, sheetName: sheet.name, row, column, value });
    else if (!cell.formula) cell.value = value;
  });
  addCells(sheet, added);
}

const BLANK = { formula: undefined, hyperlink: undefined, numberFormat: undefined, style: {} };

function addCells(sheet: Worksheet, added: WorkbookCell[]): void {
  if (added.length === 0) return;
  for (const cell of added) {
    const row = sheet.rows.get(cell.row) ?? { index: cell.row, height: undefined, hidden: false, style: {}, cells: [] };
    sheet.rows.set(cell.row, row);
    row.cells.push(cell);
    sheet.rowCount = Math.max(sheet.rowCount, cell.row);
    sheet.columnCount = Math.max(sheet.columnCount, cell.column);
  }
  for (const { cells } of sheet.rows.values()) cells.sort((a, b) => a.column - b.column);
  sheet.rows = new Map([...sheet.rows].toSorted(([a], [b]) => a - b));
}

function readResult(result: Nullable<ICellData>): CellValue | undefined {
  if (!result) return undefined;
  const { v, t, p } = result;
  // A link is a text with a format.
  if (p) return p.body?.dataStream.replace(/[\r\n\x1E\x1F]+/g, '').trim();
  if (typeof v === 'number' && !Number.isFinite(v)) return { error: '#NUM!' };
  if (ERROR_TYPE_SET.has(v as ErrorType)) return { error: String(v) };
  return t === CELL_TYPE.boolean ? Boolean(Number(v)) : (v ?? '');
}
