// Values, formulas and names of a file, as the engine reads them.
import { CELL_TYPE, type GridCell } from '../grid/records.ts';
import { type Place, type Table, toCellReferences } from '../grid/table-references.ts';
import type { CellValue, DefinedName, Workbook } from '../model.ts';
import { toGridFormula } from './formula-text.ts';
import { completeSumRanges, isFixedRange, markOwnRows } from './implied-ranges.ts';

const ERROR_CODE = /^#(?:N\/A|[A-Z\d/]+[!?])$/;

type StoredFormula = Place & { formula?: string; arrayRange?: string };

/** `namedRanges` are those of `rangesByName` for the cell's sheet. */
export function toEngineFormula(
  cell: StoredFormula,
  tables: readonly Table[],
  namedRanges: ReadonlyMap<string, string>,
): string | undefined {
  if (!cell.formula) return undefined;
  const formula = completeSumRanges(toGridFormula(toCellReferences(cell.formula, tables, cell)), namedRanges);
  return cell.arrayRange ? formula : markOwnRows(formula, namedRanges);
}

/** Print areas and the like are stored as built-in names, which no formula needs. */
export function toEngineNames({ names, tables, worksheets }: Workbook): DefinedName[] {
  return names.flatMap(({ name, formula, scope }) => {
    const isUsable = name && formula && !name.startsWith('_xl');
    if (!isUsable || (scope !== undefined && !worksheets.some((sheet) => sheet.name === scope))) return [];
    return { name, formula: toGridFormula(toCellReferences(formula, tables)).slice(1), scope };
  });
}

/** Returns the cells that the names stand for in a sheet, by name in lower case. Other names have an empty text. */
export function rangesByName(names: DefinedName[], sheetName: string): Map<string, string> {
  const inScope = [undefined, sheetName].flatMap((wanted) => names.filter(({ scope }) => scope === wanted));
  return new Map(inScope.map(({ name, formula }) => [name.toLowerCase(), isFixedRange(formula) ? formula : '']));
}

export function toGridValue(value: CellValue | undefined): GridCell {
  if (value === undefined) return {};
  if (typeof value === 'number') return { v: value, t: CELL_TYPE.number };
  if (typeof value === 'boolean') return { v: Number(value), t: CELL_TYPE.boolean };
  if (typeof value === 'object') return { v: value.error, t: CELL_TYPE.text };
  // Otherwise the grid would turn "0042" into a number when the cell is edited, and formulas would take "#N/A" for an error.
  const isMisread = ERROR_CODE.test(value) || (value.trim() && Number.isFinite(Number(value)));
  return { v: value, t: isMisread ? CELL_TYPE.forcedText : CELL_TYPE.text };
}
