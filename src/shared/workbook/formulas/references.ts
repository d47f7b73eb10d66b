// Functions that return a reference. The parser's own versions lose the sheet, or are missing.
import FormulaParser, { type Context } from 'fast-formula-parser';
import { type CellRange, MAX_COLUMNS, MAX_ROWS, matchCellAddress, matchCellRange } from '../address.ts';
import { isMatrix } from './arrays.ts';

interface Corner {
  row?: number | null;
  col?: number | null;
}

type Reference = { ref: { sheet?: string } & (Corner | { from: Corner; to: Corner }) };

const errorOf = (code: string) => new FormulaParser.FormulaError(code);
export const isReference = (value: unknown): value is Reference =>
  typeof value === 'object' && value !== null && 'ref' in value;

export function rangeOf({ ref }: Reference): CellRange {
  const [from, to] = 'from' in ref ? [ref.from, ref.to] : [ref, ref];
  return { top: from.row ?? 1, left: from.col ?? 1, bottom: to.row ?? MAX_ROWS, right: to.col ?? MAX_COLUMNS };
}

function referenceTo(sheet: string | undefined, { top, left, bottom, right }: CellRange): Reference | Error {
  if (top < 1 || left < 1 || bottom > MAX_ROWS || right > MAX_COLUMNS) return errorOf('#REF!');
  if (top === bottom && left === right) return { ref: { sheet, row: top, col: left } };
  return { ref: { sheet, from: { row: top, col: left }, to: { row: bottom, col: right } } };
}

/** Reads a number argument, which may be a reference. */
function numberFrom(context: Context, argument: unknown, omitted: number): number {
  if (argument === undefined || argument === null) return omitted;
  const value = [context.retrieveRef(argument)].flat(2)[0];
  if (value instanceof Error) throw value;
  const number = Math.trunc(Number(value ?? 0));
  if (Number.isNaN(number)) throw errorOf('#VALUE!');
  return number;
}

/** 0 stands for the whole row or column. */
export function index(context: Context, area: unknown, rowArgument: unknown, columnArgument?: unknown): unknown {
  if (area instanceof Error) return area;
  let [row, column] = [numberFrom(context, rowArgument, 0), numberFrom(context, columnArgument, 0)];
  const hasOneRow = isReference(area)
    ? rangeOf(area).top === rangeOf(area).bottom
    : isMatrix(area) && area.length === 1;
  if (hasOneRow && columnArgument === undefined) [row, column] = [1, row];
  if (isReference(area)) {
    const range = rangeOf(area);
    const [top, left] = [range.top + Math.max(0, row - 1), range.left + Math.max(0, column - 1)];
    if (row < 0 || column < 0 || top > range.bottom || left > range.right) return errorOf('#REF!');
    // A single column needs no column number.
    const isWholeRow = column === 0 && range.left < range.right;
    const isWholeColumn = row === 0 && range.top < range.bottom;
    const bottom = isWholeColumn ? range.bottom : top;
    return referenceTo(area.ref.sheet, { top, left, bottom, right: isWholeRow ? range.right : left });
  }
  const values = isMatrix(area) ? area : [[area]];
  const rows = row === 0 ? values : [values[row - 1] ?? []];
  const found = column === 0 && values[0]!.length > 1 ? rows : rows.map((each) => [each[Math.max(0, column - 1)]]);
  if (found.flat().includes(undefined) || found.flat().length === 0) return errorOf('#REF!');
  return found.flat().length === 1 ? found[0]![0] : found;
}

export function offset(context: Context, start: unknown, ...sizes: unknown[]): unknown {
  if (!isReference(start)) return errorOf('#VALUE!');
  const range = rangeOf(start);
  const top = range.top + numberFrom(context, sizes[0], 0);
  const left = range.left + numberFrom(context, sizes[1], 0);
  const height = numberFrom(context, sizes[2], range.bottom - range.top + 1);
  const width = numberFrom(context, sizes[3], range.right - range.left + 1);
  if (height < 1 || width < 1) return errorOf('#REF!');
  return referenceTo(start.ref.sheet, { top, left, bottom: top + height - 1, right: left + width - 1 });
}

export function indirect(context: Context, address: unknown): unknown {
  const text = [context.retrieveRef(address)].flat(2)[0];
  const [, quoted, plain, cells = ''] = /^(?:'((?:[^']|'')+)'!|([^'!]+)!)?([^!]+)$/.exec(String(text)) ?? [];
  const single = matchCellAddress(cells);
  const range = single
    ? { top: single.row, left: single.column, bottom: single.row, right: single.column }
    : matchCellRange(cells);
  return range ? referenceTo(quoted?.replaceAll("''", "'") ?? plain, range) : errorOf('#REF!');
}

/** "SUMIF" takes only the first cell of its last argument, and the size of its first one. */
export function resizedLike(model: unknown, target: unknown): unknown {
  if (!isReference(model) || !isReference(target)) return target;
  const [size, { top, left }] = [rangeOf(model), rangeOf(target)];
  const [bottom, right] = [top + size.bottom - size.top, left + size.right - size.left];
  return referenceTo(target.ref.sheet, { top, left, bottom, right });
}
