import {
  ArrayValueObject,
  type BaseReferenceObject,
  type BaseValueObject,
  FormulaDataModel,
  type FunctionVariantType,
  IFormulaCurrentConfigService,
  IFormulaRuntimeService,
  IFunctionService,
} from '@univerjs/preset-sheets-core';
import type { ICellData } from '@univerjs/presets';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import { type GridCell, type GridRange, type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { SHIFT, type ValueChange } from './outside-results.ts';

const rangeAt = (row: number, column: number, moreRows: number, moreColumns: number) =>
  `${columnLabel(column + 1)}${row + 1}` +
  (moreRows || moreColumns ? `:${columnLabel(column + 1 + moreColumns)}${row + 1 + moreRows}` : '');

/** Returns the range that the file has for an array formula, at the present place of its cell. */
export function arrayRangeOf({ custom }: ICellData, row: number, column: number): string | undefined {
  const range = matchCellRange(String(custom?.arrayRange ?? ''));
  return range ? rangeAt(row, column, range.bottom - range.top, range.right - range.left) : undefined;
}

type BySheetAndCell<T> = Record<string, Record<number, Record<number, T>>>;

/**
 * The grid keeps the results of array formulas apart from its cells, and moves them with their formula. If they came as
 * values, as in a file, they would stay behind when rows are inserted, and block the formula. Returns a function that
 * hands them over to the grid.
 */
export function takeArrayResults(sheets: GridSheet[]): (parts: Pick<GridParts, 'services' | 'workbook'>) => void {
  const ranges: BySheetAndCell<GridRange> = {};
  const results: BySheetAndCell<Pick<GridCell, 'v' | 't'>> = {};
  for (const { id, cellData } of sheets) {
    for (const [row, cells] of entriesOf(cellData)) {
      for (const key in cells) {
        const cell = cells[key]!;
        const { ref } = cell;
        const range = ref && matchCellRange(ref);
        if (!range) continue;
        Object.assign(cell, { custom: { arrayRange: ref } } satisfies ICellData);
        delete cell.ref;
        const [startColumn, endRow, endColumn] = [Number(key), range.bottom - 1, range.right - 1];
        if (endRow === row && endColumn === startColumn) continue;
        ((ranges[id] ??= {})[row] ??= {})[startColumn] = { startRow: row, startColumn, endRow, endColumn };
        const seen = new Set<unknown>();
        for (let y = row; y <= endRow; y += 1) {
          for (let x = startColumn; x <= endColumn; x += 1) seen.add(cellData[y]?.[x]?.v);
          for (const [x, result] of entriesOf(cellData[y] ?? {})) {
            const isInside = x >= startColumn && x <= endColumn;
            if (!isInside || result.v === undefined || (result.f && result !== cell)) continue;
            ((results[id] ??= {})[y] ??= {})[x] = { v: result.v, t: result.t };
            if (result === cell) continue;
            delete result.v;
            delete result.t;
          }
        }
        if (seen.size === 1) Object.assign(cell, { custom: { arrayRange: ref, isRepeated: true } } satisfies ICellData);
      }
    }
  }
  return ({ services, workbook }) => {
    const model = services.get(FormulaDataModel);
    model.setArrayFormulaRange({ [workbook.getId()]: ranges });
    model.setArrayFormulaCellData({ [workbook.getId()]: results });
  };
}

/**
 * An array formula from a file fills its whole range. The grid would show only the first coefficient of LINEST, and a
 * single result only once.
 */
export function fillArrayRanges({ services }: Pick<GridParts, 'services'>): void {
  const runtime = services.get(IFormulaRuntimeService);
  const config = services.get(IFormulaCurrentConfigService);
  const cellAt = (row: number, column: number) =>
    config.getUnitData()[runtime.currentUnitId]?.[runtime.currentSubUnitId]?.cellData.getValue(row, column);
  const customOfCell = () => cellAt(runtime.currentRow, runtime.currentColumn)?.custom;
  Object.defineProperty(services.get(IFunctionService).getExecutor('LINEST')!, 'returnsLegacyArrayAsScalar', {
    get: () => !/:/.test(String(customOfCell()?.arrayRange)),
  });

  const setResult = runtime.setRuntimeData.bind(runtime);
  runtime.setRuntimeData = (result) => {
    const custom = customOfCell();
    const range = custom?.isRepeated ? matchCellRange(String(custom.arrayRange)) : undefined;
    const value = range && singleValueOf(result);
    if (!value) return setResult(result);
    const { currentRow: row, currentColumn: column, currentUnitId: unitId, currentSubUnitId: sheetId } = runtime;
    const [rowCount, columnCount] = [range.bottom - range.top + 1, range.right - range.left + 1];
    const calculateValueList = Array.from({ length: rowCount }, () => Array<BaseValueObject>(columnCount).fill(value));
    // Other cells may have moved into the range, and would block the formula.
    const isBlocked = calculateValueList.some((line, y) =>
      line.some((_, x) => {
        const cell = x + y > 0 ? cellAt(row + y, column + x) : undefined;
        return cell?.f || (cell?.v ?? '') !== '';
      }),
    );
    if (isBlocked) return setResult(result);
    return setResult(new ArrayValueObject({ calculateValueList, rowCount, columnCount, unitId, sheetId, row, column }));
  };
}

function singleValueOf(result: FunctionVariantType): BaseValueObject | undefined {
  const list = result.isReferenceObject() ? (result as BaseReferenceObject).toArrayValueObject() : result;
  if (!list.isArray()) return list as BaseValueObject;
  const values = list as ArrayValueObject;
  return values.getRowCount() * values.getColumnCount() === 1 ? values.getFirstCell() : undefined;
}

/** The range of an array formula stays with its cell, also when the user enters another formula there. */
export function dropOldRanges({ api, workbook }: Pick<GridParts, 'api' | 'workbook'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params, options }) => {
    if (id !== 'sheet.mutation.set-range-values' || options?.applyFormulaCalculationResult) return;
    const { subUnitId, trigger = '', cellValue } = params as ValueChange;
    if (SHIFT.test(trigger)) return;
    const old = workbook.getWorkbook().getSheetBySheetId(subUnitId)?.getCellMatrix();
    for (const [row, cells] of entriesOf(cellValue)) {
      for (const [column, cell] of entriesOf(cells)) {
        const { f, custom } = old?.getValue(row, column) ?? {};
        if (cell?.f && !(custom && f === cell.f)) Object.assign(cell, { custom: null });
      }
    }
  });
}

/**
 * Adds the results of formulas that fill several cells, which the grid keeps apart from its cells. `saved` are the cells
 * of the file: an ordinary formula there has a single result, even where the grid computes a list.
 */
export function addArrayResults(
  { services, workbook }: GridParts,
  sheetId: string,
  cells: GridSheet['cellData'],
  saved: GridSheet['cellData'] = {},
): void {
  const model = services.get(FormulaDataModel);
  const results = model.getArrayFormulaCellData()[workbook.getId()]?.[sheetId] ?? {};
  for (const [row, ranges] of entriesOf(model.getArrayFormulaRange()[workbook.getId()]?.[sheetId] ?? {})) {
    for (const [column, range] of entriesOf(ranges)) {
      const formula = cells[row]?.[column];
      // A blocked formula fills no cells, and its range would overlap others.
      if (!range || !formula?.f || formula.v === '#SPILL!') continue;
      const { f, ref, v, t } = saved[row]?.[column] ?? {};
      if (f === formula.f && !ref && v !== '#SPILL!') {
        Object.assign(formula, { v, t });
        continue;
      }
      formula.ref = rangeAt(row, column, range.endRow - row, range.endColumn - column);
      for (let y = row; y <= range.endRow; y += 1) {
        for (let x = column; x <= range.endColumn; x += 1) {
          const { v, t } = results[y]?.[x] ?? {};
          if (v !== undefined && v !== null) (cells[y] ??= {})[x] = { ...cells[y]?.[x], v, t: t ?? undefined };
        }
      }
    }
  }
}
