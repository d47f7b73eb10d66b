import {
  attributeOf,
  contentOf,
  decodeXmlText,
  element,
  escapeText,
  findElement,
  withAttributes,
  withContent,
} from '#shared/files/xml-text';
import { lacksPrefix, toGridFormula, toStoredFormula } from '#shared/workbook/calculation/formula-text';
import type { GridCell, GridStyle } from '#shared/workbook/grid/records';
import { storedValue } from '../stored-values.ts';
import { runProperties } from './style-table.ts';

/** Readers take "_x000D_" for an escaped character. */
const textElement = (text: string) =>
  element('t', { 'xml:space': 'preserve' }, escapeText(text.replace(/_(?=x[\da-f]{4}_)/gi, '_x005F_')));

/** Replaces what a cell element holds, and keeps its address and style. `growingMark` returns the "cm" attribute. */
export function withCellContent(
  xml: string,
  cell: GridCell,
  isResultOnly: boolean | undefined,
  growingMark: () => number,
): string {
  let formula = '';
  if (isResultOnly) formula = readableFormula(findElement(xml, 'f')?.xml ?? '');
  if (cell.f && !formula) {
    formula = element('f', cell.ref ? { t: 'array', ref: cell.ref } : {}, escapeText(toStoredFormula(cell.f)));
  }
  const [t, value] = valueXml(cell);
  // "vm" points to metadata of the old value, and "cm" to that of the formula, which says that its range can grow.
  const cm = isResultOnly || cell.canGrow ? attributeOf(xml, 'cm') : undefined;
  const attributes = { t, vm: undefined, cm: cell.canGrow && !isResultOnly ? (cm ?? growingMark()) : cm };
  return withContent(withAttributes(xml, attributes), formula + value);
}

/** Adds prefixes that a script has forgotten, without which other programs would show "#NAME?" in place of the result. */
function readableFormula(xml: string): string {
  const text = decodeXmlText(contentOf(xml));
  return lacksPrefix(text) ? withContent(xml, escapeText(toStoredFormula(toGridFormula(text)))) : xml;
}

function valueXml(cell: GridCell): [type: string | undefined, xml: string] {
  const value = storedValue(cell);
  const stored = (text: string | number) => `<v>${escapeText(String(text))}</v>`;
  if (value === undefined) return [undefined, ''];
  if (typeof value === 'number') return [undefined, stored(value)];
  if (typeof value === 'boolean') return ['b', stored(Number(value))];
  if (typeof value === 'object') return ['e', stored(value.error)];
  if (cell.f) return ['str', stored(value)];
  const run = (text: string, style?: GridStyle) =>
    element('r', {}, (style ? runProperties(style) : '') + textElement(text));
  return [
    'inlineStr',
    element('is', {}, cell.runs?.map(({ text, style }) => run(text, style)).join('') ?? textElement(value)),
  ];
}
