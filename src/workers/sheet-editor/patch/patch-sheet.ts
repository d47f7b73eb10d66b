import {
  attributeOf,
  contentOf,
  decodeXmlText,
  element,
  escapeText,
  findElement,
  findElements,
  replaceSpan,
  withAttributes,
  withContent,
} from '#shared/files/xml-text';
import { columnLabel, decodeCellAddress, matchCellRange } from '#shared/workbook/address';
import { shiftFormula } from '#shared/workbook/formulas/shift-formula';
import type { CellChange, LineChange, SheetChanges } from '#shared/workbook/grid/changes';
import { type NamedRanges, asStored } from '../array-formulas.ts';
import { refuseLongText } from '../stored-values.ts';
import { withCellContent } from './cell-xml.ts';
import { patchColumnSizes, patchFreeze, patchMerges, patchRowSize } from './patch-layout.ts';
import type { StyleTable } from './style-table.ts';

/** A formula that other cells share, and the cell that held its text. */
interface SharedFormula {
  text: string;
  row: number;
  column: number;
}

interface RowChange {
  cells: CellChange[];
  line?: LineChange;
}

interface Patching {
  styles(): StyleTable;
  growingMark(): number;
  /** The `col` elements. */
  columns: string[];
  overwritten: Map<string, SharedFormula>;
  ranges: NamedRanges;
}

/** Writes the changes into a worksheet part, and leaves the rest of its text alone. */
export function patchSheet(
  source: string,
  changes: SheetChanges,
  shared: Pick<Patching, 'styles' | 'growingMark' | 'ranges'>,
): string {
  const xml = withAddresses(source);
  const start = xml.indexOf('<sheetData');
  if (start < 0) throw new Error('The worksheet has no sheetData element');
  const closing = xml.lastIndexOf('</sheetData>');
  const end = xml.indexOf('>', closing < 0 ? start : closing) + 1;
  const [head, data, tail] = [xml.slice(0, start), xml.slice(start, end), xml.slice(end)];
  const columns = [...findElements(head, 'col')].map((column) => column.xml);
  const patching: Patching = { ...shared, columns, overwritten: new Map() };

  const byRow = new Map<number, RowChange>();
  const changeOf = (row: number) => byRow.get(row + 1) ?? byRow.set(row + 1, { cells: [] }).get(row + 1)!;
  for (const cell of changes.cells) changeOf(cell.row).cells.push(cell);
  for (const line of changes.rows) changeOf(line.index).line = line;
  const rows = upsert(contentOf(data), 'row', Number, byRow, (row, change, number) =>
    patchRow(row ?? element('row', { r: number }), change, patching),
  );
  const { freeze, merges } = changes;
  const sized = patchColumnSizes(growDimension(head, changes.cells), changes.columns);
  return [
    freeze ? patchFreeze(sized, freeze) : sized,
    withContent(data, unshareFormulas(rows, patching.overwritten)),
    merges ? patchMerges(tail, merges) : tail,
  ].join('');
}

/** Replaces the elements at the positions of `edits`, and inserts those that are missing in order. */
function upsert<T>(
  xml: string,
  name: string,
  positionOf: (address: string) => number,
  edits: Map<number, T>,
  write: (old: string | undefined, edit: T, position: number) => string,
): string {
  const found = [...findElements(xml, [name, 'extLst'])].map((span) => ({
    ...span,
    position: span.name === name ? positionOf(attributeOf(span.xml, 'r')!) : Infinity,
  }));
  const present = new Set(found.map(({ position }) => position));
  const missing = [...edits.keys()].filter((position) => !present.has(position)).toSorted((a, b) => b - a);
  const written = (position: number, old?: string) => write(old, edits.get(position)!, position);
  let result = '';
  let at = 0;
  for (const { position, start, end, xml: old } of found) {
    if (!edits.has(position) && !(missing.at(-1)! < position)) continue;
    result += xml.slice(at, start);
    while (missing.at(-1)! < position) result += written(missing.pop()!);
    result += edits.has(position) ? written(position, old) : old;
    at = end;
  }
  return (
    result +
    xml.slice(at) +
    missing
      .toReversed()
      .map((position) => written(position))
      .join('')
  );
}

function patchRow(source: string, { cells: changes, line }: RowChange, patching: Patching): string {
  const row = line ? patchRowSize(source, line) : source;
  if (changes.length === 0) return row;
  const byColumn = new Map(changes.map((change) => [change.column + 1, change]));
  const columnOf = (address: string) => decodeCellAddress(address).column;
  const cells = upsert(contentOf(row), 'c', columnOf, byColumn, (cell, change, column) => {
    const blank = () =>
      element('c', { r: columnLabel(column) + (change.row + 1), s: inheritedStyle(row, column, patching.columns) });
    return patchCell(cell ?? blank(), change, patching);
  });
  return withContent(withAttributes(row, { spans: undefined }), cells);
}

/** An empty cell looks as its row or else its column says. */
function inheritedStyle(row: string, column: number, columns: string[]): string | undefined {
  if (/^(?:1|true)$/.test(attributeOf(row, 'customFormat') ?? '')) return attributeOf(row, 's');
  const covers = (xml: string) =>
    Number(attributeOf(xml, 'min')) <= column && column <= Number(attributeOf(xml, 'max'));
  return attributeOf(columns.find(covers), 'style');
}

function patchCell(old: string, { row, column, content, isResultOnly, style }: CellChange, patching: Patching): string {
  const formula = content && !isResultOnly ? findElement(old, 'f')?.xml : undefined;
  if (formula && attributeOf(formula, 't') === 'shared' && attributeOf(formula, 'ref')) {
    const text = decodeXmlText(contentOf(formula));
    patching.overwritten.set(attributeOf(formula, 'si')!, { text, row: row + 1, column: column + 1 });
  }
  if (content) refuseLongText(content, row, column);
  const cell = content
    ? withCellContent(old, asStored(content, row, column, patching.ranges), isResultOnly, patching.growingMark)
    : old;
  if (!style) return cell;
  return withAttributes(cell, {
    s: patching.styles().derive(Number(attributeOf(cell, 's') ?? 0), style.before, style.after),
  });
}

/** Gives each cell that shared an overwritten formula its own text. */
function unshareFormulas(rows: string, overwritten: Map<string, SharedFormula>): string {
  if (overwritten.size === 0) return rows;
  return rows.replace(/(<c\s[^<>]*>)\s*(<f\s[^<>]*?(?:\/>|>[^<]*<\/f>))/g, (whole, cell: string, formula: string) => {
    const shared = attributeOf(formula, 't') === 'shared' && overwritten.get(attributeOf(formula, 'si')!);
    if (!shared) return whole;
    const { row, column } = decodeCellAddress(attributeOf(cell, 'r')!);
    return cell + element('f', {}, escapeText(shiftFormula(shared.text, row - shared.row, column - shared.column)));
  });
}

/** Some readers skip the cells outside the declared extent. */
function growDimension(head: string, changes: CellChange[]): string {
  const dimension = findElement(head, 'dimension');
  const range = matchCellRange(attributeOf(dimension?.xml, 'ref') ?? '');
  if (!dimension || !range) return head;
  let { top, left, bottom, right } = range;
  for (const { row, column } of changes) {
    [top, bottom] = [Math.min(top, row + 1), Math.max(bottom, row + 1)];
    [left, right] = [Math.min(left, column + 1), Math.max(right, column + 1)];
  }
  const ref = `${columnLabel(left)}${top}:${columnLabel(right)}${bottom}`;
  return replaceSpan(head, dimension, withAttributes(dimension.xml, { ref }));
}

/** A row or cell may leave out its address when it follows the previous one. */
function withAddresses(xml: string): string {
  if (!/<(?:row|c)(?=[\s>/])(?![^<>]*\sr=)/.test(xml)) return xml;
  let [row, column] = [0, 0];
  return xml.replace(/<(row|c)(?=[\s>/])([^<>]*)>/g, (tag, name: string, attributes: string) => {
    const given = /\sr=["']([^"']*)/.exec(attributes)?.[1];
    if (name === 'row') [row, column] = [given ? Number(given) : row + 1, 0];
    else column = given ? decodeCellAddress(given).column : column + 1;
    return given ? tag : `<${name} r="${name === 'row' ? '' : columnLabel(column)}${row}"${attributes}>`;
  });
}
