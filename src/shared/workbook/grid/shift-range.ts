import type { CellRange } from '../address.ts';

type Span = [first: number, last: number];

/**
 * Follows a range through the steps of the sheet editor's `ShiftLog`. Returns undefined if all its rows or columns were
 * deleted.
 */
export function shiftRange(range: CellRange, shifts: readonly string[]): CellRange | undefined {
  const spans: Record<string, Span> = {
    row: [range.top - 1, range.bottom - 1],
    col: [range.left - 1, range.right - 1],
  };
  for (const shift of shifts) {
    const [, axis, kind, ...lines] = shift.split(' ');
    const span = shiftSpan(spans[axis!]!, kind!, lines.map(Number));
    if (!span) return undefined;
    spans[axis!] = span;
  }
  const [[top, bottom], [left, right]] = [spans.row!, spans.col!];
  return { top: top + 1, left: left + 1, bottom: bottom + 1, right: right + 1 };
}

function shiftSpan([first, last]: Span, kind: string, lines: number[]): Span | undefined {
  const [from = 0, to = 0, end = 0] = lines;
  const count = to - from + 1;
  if (kind === 'insert') return [first < from ? first : first + count, last < from ? last : last + count];
  if (kind === 'remove') {
    const start = first > to ? first - count : Math.min(first, from);
    const stop = last > to ? last - count : Math.min(last, from - 1);
    return stop < start ? undefined : [start, stop];
  }
  // Two neighbouring blocks were swapped, and `to` begins the second one.
  const place = (line: number) =>
    line < from || line >= end ? line : line < to ? line + end - to : line - (to - from);
  const edges = [first, last, from, to - 1, to, end - 1].filter((line) => line >= first && line <= last).map(place);
  return [Math.min(...edges), Math.max(...edges)];
}
