import { contentOf, decodeXmlText, editAll, editChildren, escapeText, findElement } from '#shared/files/xml-text';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import type { KeptSheets } from '#shared/workbook/grid/protocol';

const REFERENCES = ['num', 'str', 'multiLvlStr'].flatMap((kind) => [`c:${kind}Ref`, `${kind}Ref`]);
const CACHES = REFERENCES.map((name) => name.replace('Ref', 'Cache'));
const SHEET = /'((?:[^']|'')+)'!|([^\s'!(),]+)!/g;

export const isChart = (path: string) => /(?:^|\/)charts\/[^/]+\.xml$/.test(path);

/** Charts hold copies of their cells' values, which would hide the new ones. Without them, the cells are read. */
export function dropChartCaches(chart: string, sheets: readonly string[]): string {
  return editAll(chart, REFERENCES, ({ xml }) => {
    const source = decodeXmlText(contentOf(findElement(xml, ['c:f', 'f'])?.xml ?? ''));
    const named = Array.from(source.matchAll(SHEET), ([, quoted, plain]) => quoted?.replaceAll("''", "'") ?? plain!);
    return named.some((name) => sheets.includes(name)) ? editChildren(xml, { remove: CACHES }) : xml;
  });
}

/** A chart names the cells that its data comes from, which may have moved, on a sheet that may have a new name. */
export function followSheets(chart: string, sheets: KeptSheets): string {
  return chart.replace(/(?<=<(?:\w+:)?f>)[^<]+/g, (text) => {
    const source = decodeXmlText(text).replace(
      /(?:'((?:[^']|'')+)'|([^\s'!(),]+))!(\$?[a-z]+\$?\d+(?::\$?[a-z]+\$?\d+)?)?/gi,
      (reference, quoted: string | undefined, plain: string | undefined, cells = '') => {
        const old = quoted?.replaceAll("''", "'") ?? plain!;
        const { name = old, shifts = [] } = sheets.get(old) ?? {};
        const moved = shiftCells(cells as string, shifts);
        if (name === old) return reference.slice(0, reference.length - cells.length) + moved;
        return `'${name.replaceAll("'", "''")}'!${moved}`;
      },
    );
    return escapeText(source);
  });
}

/** `shifts` are the steps of the sheet editor's `ShiftLog`. */
function shiftCells(cells: string, shifts: readonly string[]): string {
  const range = shifts.length > 0 ? matchCellRange(cells) : undefined;
  if (!range) return cells;
  const spans = { row: [range.top - 1, range.bottom - 1], col: [range.left - 1, range.right - 1] };
  for (const shift of shifts) {
    const [, axis, kind, ...lines] = shift.split(' ');
    const span = shiftSpan(spans[axis as 'row' | 'col'], kind!, lines.map(Number));
    if (!span) return '#REF!';
    spans[axis as 'row' | 'col'] = span;
  }
  const corner = (end: 0 | 1) => `$${columnLabel(spans.col[end]! + 1)}$${spans.row[end]! + 1}`;
  return cells.includes(':') ? `${corner(0)}:${corner(1)}` : corner(0);
}

function shiftSpan([first = 0, last = 0]: number[], kind: string, lines: number[]): number[] | undefined {
  const [from = 0, to = 0, end = 0] = lines;
  const count = to - from + 1;
  if (kind === 'insert') return [first < from ? first : first + count, last < from ? last : last + count];
  if (kind === 'remove') {
    const span = [
      first > to ? first - count : Math.min(first, from),
      last > to ? last - count : Math.min(last, from - 1),
    ];
    return span[1]! < span[0]! ? undefined : span;
  }
  // Two neighbouring blocks were swapped, and `to` begins the second one.
  const place = (line: number) =>
    line < from || line >= end ? line : line < to ? line + end - to : line - (to - from);
  return [place(first), place(last)].toSorted((a, b) => a - b);
}
