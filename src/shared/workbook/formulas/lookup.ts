import FormulaParser from 'fast-formula-parser';
import { type Matrix, isMatrix } from './arrays.ts';
import { wildcardPattern } from './criteria.ts';
import { compareValues } from './operators.ts';

/** "below" takes the last value up to the wanted one, as in a sorted list, and "above" the last one from there on. */
type Mode = 'exact' | 'below' | 'above';

const NOT_FOUND = new FormulaParser.FormulaError('#N/A');
const WRONG_REFERENCE = new FormulaParser.FormulaError('#REF!');

const toMatrix = (value: unknown): Matrix => (isMatrix(value) ? value : [[value]]);
const transposed = (matrix: Matrix): Matrix => matrix[0]!.map((_, x) => matrix.map((row) => row[x]));
/** A blank cell counts as 0 where a formula shows its value. */
const shown = (value: unknown) => value ?? 0;

function findPosition(values: unknown[], wanted: unknown, mode: Mode): number {
  const key = wanted ?? 0;
  const comparable = (value: unknown) => typeof value === typeof key;
  if (mode !== 'exact') {
    const direction = mode === 'below' ? 1 : -1;
    return values.findLastIndex((value) => comparable(value) && compareValues(value, key) * direction <= 0);
  }
  if (typeof key === 'string' && !/[*?]/.test(key)) {
    const lowered = key.toLowerCase();
    return values.findIndex((value) => value === key || (typeof value === 'string' && value.toLowerCase() === lowered));
  }
  const pattern = typeof key === 'string' && /[*?]/.test(key) ? wildcardPattern(key) : undefined;
  return values.findIndex(
    (value) => comparable(value) && (pattern ? pattern.test(String(value)) : compareValues(value, key) === 0),
  );
}

export function match(wanted: unknown, list: unknown, type: unknown = 1): unknown {
  if (wanted instanceof Error) return wanted;
  const mode = Number(type) === 0 ? 'exact' : Number(type) > 0 ? 'below' : 'above';
  const position = findPosition(toMatrix(list).flat(), wanted, mode);
  return position < 0 ? NOT_FOUND : position + 1;
}

export function vlookup(wanted: unknown, table: unknown, column: unknown, isSorted: unknown = true): unknown {
  if (wanted instanceof Error) return wanted;
  const rows = toMatrix(table);
  const place = Math.trunc(Number(column)) - 1;
  if (!(place >= 0 && place < rows[0]!.length)) return WRONG_REFERENCE;
  const firstColumn = rows.map(([first]) => first);
  const position = findPosition(firstColumn, wanted, isSorted ? 'below' : 'exact');
  return position < 0 ? NOT_FOUND : shown(rows[position]![place]);
}

export function hlookup(wanted: unknown, table: unknown, row: unknown, isSorted?: unknown): unknown {
  return vlookup(wanted, transposed(toMatrix(table)), row, isSorted);
}

export function lookup(wanted: unknown, list: unknown, results: unknown): unknown {
  if (wanted instanceof Error) return wanted;
  const values = toMatrix(list);
  // Without a list of results, the last row or column of the table has them.
  const lines = values.length >= values[0]!.length ? values : transposed(values);
  const isTable = results === undefined;
  const position = findPosition(isTable ? lines.map(([first]) => first) : values.flat(), wanted, 'below');
  if (position < 0) return NOT_FOUND;
  return shown(isTable ? lines[position]!.at(-1) : toMatrix(results).flat()[position]);
}

export function xlookup(
  wanted: unknown,
  list: unknown,
  results: unknown,
  otherwise?: unknown,
  mode?: unknown,
): unknown {
  if (wanted instanceof Error) return wanted;
  const values = toMatrix(list);
  const keys = values.flat();
  let position = findPosition(keys, wanted, 'exact');
  const direction = Number(mode ?? 0);
  if (position < 0 && Math.abs(direction) === 1) {
    // The list need not be sorted.
    const candidates = keys.filter((key) => typeof key === typeof wanted && compareValues(key, wanted) * direction > 0);
    const [nearest] = candidates.toSorted((a, b) => compareValues(a, b) * direction);
    position = keys.indexOf(nearest ?? NOT_FOUND);
  }
  if (position < 0) return otherwise === undefined || otherwise === '' ? NOT_FOUND : otherwise;
  const rows = values.length === 1 && values[0]!.length > 1 ? transposed(toMatrix(results)) : toMatrix(results);
  const found = rows[position] ?? [WRONG_REFERENCE];
  return found.length === 1 ? shown(found[0]) : [found];
}
