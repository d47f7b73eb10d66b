import { contentOf, decodeXmlText, editAll, editChildren, escapeText, findElement } from '#shared/files/xml-text';
import { type CellRange, columnLabel, matchCellRange } from '#shared/workbook/address';
import type { KeptSheets } from '#shared/workbook/grid/protocol';
import { shiftRange } from '#shared/workbook/grid/shift-range';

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

function shiftCells(cells: string, shifts: readonly string[]): string {
  const range = shifts.length > 0 ? matchCellRange(cells) : undefined;
  if (!range) return cells;
  const shifted = shiftRange(range, shifts);
  if (!shifted) return '#REF!';
  const [first, last] = absoluteCorners(shifted);
  return cells.includes(':') ? `${first}:${last}` : first;
}

export const absoluteCorners = ({ top, left, bottom, right }: CellRange): [first: string, last: string] => [
  `$${columnLabel(left)}$${top}`,
  `$${columnLabel(right)}$${bottom}`,
];
