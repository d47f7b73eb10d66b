import {
  IDefinedNamesService,
  InsertColCommand,
  InsertRowCommand,
  LexerTreeBuilder,
  SetDefinedNameMutation,
  SheetInterceptorService,
  UpdateFormulaController,
} from '@univerjs/preset-sheets-core';
import type { IMutationInfo } from '@univerjs/presets';
import { type GridRange, type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import { shiftRange } from '#shared/workbook/grid/shift-range';
import {
  type Table,
  bracketed,
  growLists,
  growReferences,
  toCellReferences,
} from '#shared/workbook/grid/table-references';
import type { GridParts } from './create-grid.ts';
import type { ValueChange } from './outside-results.ts';
import { findLists } from './plain-lists.ts';
import { type ShiftLog, historyOf } from './shift-log.ts';

interface FormulaUpdater {
  /** Returns the formula as it reads after the command, or null if it stays the same. */
  _getMovedFormula(
    item: { f: string; x?: number; y?: number } | null,
    row: number,
    column: number,
    context: { sheetId: string },
    ...more: unknown[]
  ): string | null;
}

/** The grid knows no tables, and this one follows the tables of the file. */
export function followTables(parts: GridParts, loaded: Table[], log: ShiftLog): void {
  const { api, services, workbook } = parts;
  const sheetIds = loaded.map((table) => workbook.getSheetByName(table.sheetName)!.getSheetId());

  /** Returns the table as it is now, or undefined if it was deleted. */
  function follow(table: Table, sheetId: string): Table | undefined {
    const sheet = workbook.getSheetBySheetId(sheetId);
    const { shifts } = historyOf(sheetId, log.state.split(','));
    const placeOf = (part: Partial<Table['range']>) => shiftRange({ ...table.range, ...part }, shifts);
    const range = placeOf({});
    if (!sheet || !range) return undefined;
    const headerRows = placeOf({ bottom: table.range.top }) ? table.headerRows : 0;
    const totalRows = placeOf({ top: table.range.bottom }) ? table.totalRows : 0;
    const width = range.right - range.left + 1;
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

  /** While the changes that an insertion brings with it are collected. */
  let grow: ((formula: string, sheetName: string, row?: number, column?: number) => string) | undefined;
  const interceptors = services.get(SheetInterceptorService);
  const collect = interceptors.onCommandExecute.bind(interceptors);
  interceptors.onCommandExecute = (command) => {
    const isRow = command.id === InsertRowCommand.id;
    if (!isRow && command.id !== InsertColCommand.id) return collect(command);
    const { range, subUnitId } = command.params as { range: GridRange; subUnitId: string };
    const sheetName = workbook.getSheetBySheetId(subUnitId)!.getSheetName();
    const tables = isRow ? readTables().filter((table) => table.sheetName === sheetName) : [];
    const [start, end] = isRow ? [range.startRow, range.endRow] : [range.startColumn, range.endColumn];
    const count = end - start + 1;
    const lists = findLists(parts, subUnitId, isRow, start + 1);
    if (tables.length === 0 && lists.length === 0) return collect(command);
    grow = (formula, ownSheet, y = -1, x = -1) => {
      const place = { sheetName: ownSheet, row: y + 1, column: x + 1 };
      return growLists(growReferences(formula, place, tables, start + 1, count), place, lists, isRow, count);
    };
    try {
      const { redos, undos, ...more } = collect(command);
      const names = growNames(redos, grow);
      return { ...more, redos: [...redos, ...names.redos], undos: [...undos, ...names.undos] };
    } finally {
      grow = undefined;
    }
  };

  /** `changes` has the names whose cells move. */
  function growNames(changes: IMutationInfo[], growFormula: NonNullable<typeof grow>) {
    const unitId = workbook.getId();
    const redos: IMutationInfo[] = [];
    const undos: IMutationInfo[] = [];
    const { id } = SetDefinedNameMutation;
    for (const name of Object.values(services.get(IDefinedNamesService).getDefinedNameMap(unitId) ?? {})) {
      const change = changes.find((each) => each.id === id && (each.params as typeof name).id === name.id);
      const { formulaOrRefString: moved } = (change?.params ?? name) as typeof name;
      const formulaOrRefString = growFormula(moved, '');
      if (formulaOrRefString === moved) continue;
      redos.push({ id, params: { unitId, ...name, formulaOrRefString } });
      undos.push({ id, params: { unitId, ...name } });
    }
    return { redos, undos };
  }

  const lexer = services.get(LexerTreeBuilder);
  /* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
  const updater = services.get(UpdateFormulaController) as unknown as FormulaUpdater;
  const move = updater._getMovedFormula.bind(updater);
  updater._getMovedFormula = (item, row, column, context, ...more) => {
    const moved = move(item, row, column, context, ...more);
    if (!grow || !item) return moved;
    // A cell that was filled from another one has the formula of that one, and its distance from it.
    const { f, x = 0, y = 0 } = item;
    const formula = moved ?? (x === 0 && y === 0 ? f : lexer.moveFormulaRefOffset(f, x, y));
    const grown = grow(formula, workbook.getSheetBySheetId(context.sheetId)!.getSheetName(), row, column);
    return grown === formula ? moved : grown;
  };
  /* oxlint-enable no-underscore-dangle */
}
