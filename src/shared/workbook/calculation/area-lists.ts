import type { Injector } from '@univerjs/core';
import {
  type ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  type FunctionVariantType,
  IDefinedNamesService,
  IFormulaCurrentConfigService,
  IFormulaRuntimeService,
  IFunctionService,
  StringValueObject,
} from '@univerjs/engine-formula';
import { columnLabel } from '../address.ts';
import { type Table, toCellReferences } from '../grid/table-references.ts';
import { type Calculate, SHEET_AT_BOTH_ENDS, isSingle, wrapFunctions } from './repair-functions.ts';
import { listOf } from './repeated-searches.ts';
import { findSheetByName } from './sheet-by-name.ts';

type Area = BaseReferenceObject | ErrorValueObject;

/** What `OFFSET(A1,{1;2},0)` and `INDIRECT({"一月","二月"}&"!A:A")` return. The grid has its own class for the former. */
class AreaList extends BaseReferenceObject {
  constructor(readonly areas: Area[][]) {
    super('');
  }

  getAreas() {
    return this.areas;
  }

  override isMultiArea() {
    return true;
  }

  override toUnitRanges() {
    return this.areas.flat().flatMap((area) => (area instanceof BaseReferenceObject ? area.toUnitRanges() : []));
  }

  /** Other programs don't add up such a list without a function that takes each area by itself. */
  override toArrayValueObject() {
    return listOf(this.areas.map((row) => row.map(() => ErrorValueObject.create(ErrorType.VALUE))));
  }

  /** What a cell shows whose formula returns such a list. It would otherwise be 0. */
  override getFirstCell() {
    return ErrorValueObject.create(ErrorType.VALUE);
  }

  override getCellByPosition() {
    return this.getFirstCell();
  }

  override isCellBlank() {
    return false;
  }

  firstCells() {
    return listOf(this.areas.map((row) => row.map((area) => ('getFirstCell' in area ? area.getFirstCell() : area))));
  }
}

/** The engine tells a reference where to find the workbook only after the function has returned it. */
const CONTEXT = [
  'setForcedSheetId',
  'setUnitData',
  'setArrayFormulaCellData',
  'setArrayFormulaRange',
  'setRuntimeData',
  'setCalculationCache',
  'setRuntimeArrayFormulaCellData',
  'setRuntimeArrayFormulaRange',
  'setRuntimeFeatureCellData',
] as const;
for (const name of CONTEXT) {
  AreaList.prototype[name] = function passOn(this: AreaList, context: never) {
    for (const area of this.areas.flat()) if (area instanceof BaseReferenceObject) area[name](context);
  };
}

/** These return a list with a result for each area, or for each criterion. By the position of their first criterion. */
const TAKES_AREAS = {
  1: 'AVERAGEIF COUNTIF COUNTIFS SUMIF',
  2: 'AVERAGEIFS MAXIFS MINIFS SUMIFS',
  Infinity: 'COUNTBLANK SUBTOTAL',
};

const LINE = String.raw`(\[-?\d+\]|\d*)`;
const CORNER = new RegExp(`^(?=.)(?:R${LINE})?(?:C${LINE})?$`, 'i');
/** Turns `R2C3` into `C2`, and `R[-1]C` into the cell above the given one. The engine would count from A1. */
function toA1(reference: string, row: number, column: number): string {
  const nameOf = (line: string | undefined, own: number, write: (line: number) => string) => {
    if (line === undefined) return '';
    const index = line.startsWith('[') ? own + Number(line.slice(1, -1)) : Number(line || own);
    return index < 1 ? ErrorType.REF : write(index);
  };
  const start = reference.lastIndexOf('!') + 1;
  const corners = reference.slice(start).split(':');
  const names = corners.map((corner) =>
    corner.trim().replace(CORNER, (_, y?: string, x?: string) => {
      const name = nameOf(x, column, columnLabel) + nameOf(y, row, String);
      const isWholeLine = x === undefined || y === undefined;
      return isWholeLine && corners.length === 1 ? `${name}:${name}` : name;
    }),
  );
  return reference.slice(0, start) + names.join(':');
}

const itemsOf = (list: FunctionVariantType) => (list as ArrayValueObject).getArrayValue() as BaseValueObject[][];

/**
 * `SUMPRODUCT(SUMIF(INDIRECT({"一月","二月"}&"!A:A"),"x",INDIRECT({"一月","二月"}&"!B:B")))` adds up several sheets, and
 * `SUBTOTAL(3,OFFSET(A1,ROW(1:9),0))` tells for each row whether a filter has hidden it. The grid would give an error for
 * the first, and forget the filter for the second.
 */
export function computeAreaLists(services: Injector, readTables: () => readonly Table[]): void {
  const functions = services.get(IFunctionService);
  const config = services.get(IFormulaCurrentConfigService);
  const runtime = services.get(IFormulaRuntimeService);
  const names = services.get(IDefinedNamesService);

  // The grid would take the cells of a missing sheet for blank ones, and needs the name in its own letters.
  const findSheet = (found: FunctionVariantType) => {
    const sheet = found instanceof BaseReferenceObject && found.getForcedSheetName();
    if (!sheet) return found as Area;
    const known = findSheetByName(config, found.getUnitId(), sheet);
    if (!known) return ErrorValueObject.create(ErrorType.REF);
    found.setForcedSheetName(known[0]);
    return found;
  };
  const indirect = functions.getExecutor('INDIRECT')!;
  // The engine would take a name that belongs to another sheet, and doesn't know the tables.
  indirect.getDefinedName = (name) => {
    const { currentUnitId, currentSubUnitId, currentRow: row, currentColumn: column } = runtime;
    const found = names.getValueByName(currentUnitId, name, currentSubUnitId) ?? undefined;
    if (found || name.includes('!')) return found;
    const place = { sheetName: '', row: row + 1, column: column + 1 };
    return { id: name, name, formulaOrRefString: toCellReferences(name, readTables(), place) };
  };
  wrapFunctions(functions, 'INDIRECT', (calculate) => (text, style) => {
    // An empty argument, as in `INDIRECT("R1C1",)`, stands for FALSE.
    const countsLines = style && (style.isNull() || indirect.getZeroOrOneByOneDefault(style) === 0);
    const { currentRow, currentColumn } = runtime;
    const find = (item: BaseValueObject) => {
      const name = item.isArray() ? (item as ArrayValueObject).getFirstCell() : item;
      if (name.isError() || style?.isError()) return findSheet(calculate(name, style!) as FunctionVariantType);
      const cells = String(name.getValue()).replace(SHEET_AT_BOTH_ENDS, '$1$2$3');
      const written = countsLines ? toA1(cells, currentRow + 1, currentColumn + 1) : cells;
      return findSheet(calculate(StringValueObject.create(written)) as FunctionVariantType);
    };
    if (!text!.isArray() || isSingle(text!)) return find(text!);
    return new AreaList(itemsOf(text!).map((row) => row.map(find)));
  });
  for (const name of ['N', 'T']) functions.getExecutor(name)!.needsReferenceObject = true;
  wrapFunctions(functions, 'N T', (calculate) => (given) => {
    const value = given as FunctionVariantType;
    if (value instanceof AreaList) return calculate(value.firstCells());
    return calculate(value instanceof BaseReferenceObject ? value.toArrayValueObject() : value);
  });

  const areasOf = (value: FunctionVariantType) =>
    value instanceof BaseReferenceObject && value.isMultiArea() ? (value as AreaList).getAreas() : undefined;
  /** Such as `一月:三月!A1`. */
  const isSheetRange = (value: FunctionVariantType) =>
    areasOf(value) !== undefined && (value as unknown as BaseReferenceObject).getToken() !== '';
  const followFilter = (area: BaseReferenceObject) => {
    const { startRow, endRow } = area.getRangePosition();
    area.setFilteredOutRows(config.getFilteredOutRows(area.getUnitId(), area.getSheetId(), startRow, endRow));
  };
  const forEachArea =
    (first: number) =>
    (calculate: Calculate): Calculate =>
    (...values) => {
      if (!values.some(areasOf)) return calculate(...values);
      // Other programs can't search `一月:三月!A:A` either. A list with a result for each sheet would show the first one's.
      if (values.some(isSheetRange)) return ErrorValueObject.create(ErrorType.VALUE);
      const lists = values.map((value: FunctionVariantType, index) => {
        const isCriterion = index >= first && index % 2 === first % 2;
        const isRange = isCriterion && value instanceof BaseReferenceObject && !areasOf(value);
        const list = isRange ? value.toArrayValueObject() : value;
        return areasOf(list) ?? (list.isArray() ? itemsOf(list) : [[list]]);
      });
      const computeAt = (y: number, x: number) => {
        const items = lists.map((list) => {
          const row = list.length === 1 ? list[0]! : list[y];
          return (row?.length === 1 ? row[0] : row?.[x]) ?? ErrorValueObject.create(ErrorType.NA);
        });
        for (const item of items) if (item instanceof BaseReferenceObject) followFilter(item);
        const result = items.find((item) => item.isError()) ?? calculate(...(items as BaseValueObject[]));
        return (result.isArray() ? ErrorValueObject.create(ErrorType.VALUE) : result) as BaseValueObject;
      };
      const rowCount = Math.max(...lists.map((list) => list.length));
      const columnCount = Math.max(...lists.map((list) => list[0]!.length));
      return listOf(
        Array.from({ length: rowCount }, (_, y) => Array.from({ length: columnCount }, (__, x) => computeAt(y, x))),
      );
    };
  for (const [first, names] of Object.entries(TAKES_AREAS)) wrapFunctions(functions, names, forEachArea(Number(first)));
}
