import {
  childrenOf,
  contentOf,
  decodeXmlText,
  editAll,
  editChildren,
  editFirst,
  element,
  escapeText,
  findElement,
  findElements,
  replaceSpan,
  withAttributes,
} from '../../files/xml-text.ts';
import { alignParagraphs } from '../text.ts';
import { DEFAULT_SLIDE_CX, FILLS, solidFill, toFontSize, typefaces } from './drawing.ts';

export interface TextStylePatch {
  color?: string;
  fontName?: string;
}

export interface RunAttributePatch {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  /** In canvas pixels, such as "18px". */
  fontSize?: string;
}

const AFTER_FONTS = ['a:cs', 'a:sym', 'a:hlinkClick', 'a:hlinkMouseOver', 'a:rtl', 'a:extLst'];
const AFTER_RUN_FILL = [
  ...'effectLst effectDag highlight uLnTx uLn uFillTx uFill latin ea'.split(' ').map((name) => `a:${name}`),
  ...AFTER_FONTS,
];

export function linesOf(paragraph: string): string[] {
  const pieces = Array.from(findElements(paragraph, ['a:t', 'a:br']), ({ name, xml }) =>
    name === 'a:br' ? '\n' : decodeXmlText(contentOf(xml)),
  );
  return pieces.join('').split(/\r\n?|\n/);
}

/** Paragraphs whose text is unchanged stay as they are. Each of the others becomes one run. */
export function patchShapeText(block: string, text: string): string | null {
  return editFirst(block, ['p:txBody', 'a:txBody'], (body) => {
    const old = [...findElements(body, 'a:p')];
    if (old.length === 0) return null;
    const paragraphs = alignParagraphs(
      old.map(({ xml }) => linesOf(xml)),
      text,
    ).map((entry) => ('kept' in entry ? old[entry.kept]!.xml : buildParagraph(old[entry.template]!.xml, entry.line)));
    return replaceSpan(body, { start: old[0]!.start, end: old.at(-1)!.end }, paragraphs.join(''));
  });
}

export function buildParagraph(template: string, line: string): string {
  const children = childrenOf(template);
  const child = (...names: string[]) => children.find(({ name }) => names.includes(name))?.xml ?? '';
  const firstRun = child('a:r', 'a:fld');
  // An empty paragraph keeps the format for typed text in its end properties.
  const properties = firstRun
    ? (findElement(firstRun, 'a:rPr')?.xml ?? '')
    : child('a:endParaRPr').replaceAll('a:endParaRPr', 'a:rPr');
  return paragraphOf(child('a:pPr'), properties, line, child('a:endParaRPr'));
}

export function paragraphOf(properties: string, runProperties: string, line: string, endProperties: string): string {
  const run = line && element('a:r', {}, runProperties + element('a:t', {}, escapeText(line)));
  return element('a:p', {}, properties + run + endProperties);
}

/** A run without properties gets some, or the change would be reported as saved without being in the file. */
function editRunProperties(block: string, edit: (properties: string) => string): string {
  const complete = editAll(block, ['a:r', 'a:fld'], ({ xml }) =>
    findElement(xml, 'a:rPr') ? xml : editChildren(xml, { insert: '<a:rPr/>', before: 'all' }),
  );
  return editAll(complete, ['a:rPr', 'a:endParaRPr'], ({ xml }) => edit(xml));
}

export function patchRunProperties(block: string, { color, fontName }: TextStylePatch): string {
  const font = fontName?.trim();
  if (!color && !font) return block;
  return editRunProperties(block, (xml) => {
    const filled = color ? editChildren(xml, { remove: FILLS, insert: solidFill(color), before: AFTER_RUN_FILL }) : xml;
    if (!font) return filled;
    return editChildren(filled, { remove: ['a:latin', 'a:ea'], insert: typefaces(font), before: AFTER_FONTS });
  });
}

const EMPHASES = [
  { key: 'bold', name: 'b', on: '1', off: '0' },
  { key: 'italic', name: 'i', on: '1', off: '0' },
  { key: 'underline', name: 'u', on: 'sng', off: 'none' },
  { key: 'strike', name: 'strike', on: 'sngStrike', off: 'noStrike' },
] as const;

/**
 * An emphasis is switched off explicitly. Without the attribute, the run would inherit it from its list or table style,
 * as in the header of most tables.
 */
export function patchRunAttributes(block: string, patch: RunAttributePatch, slideCx = DEFAULT_SLIDE_CX): string {
  const { fontSize } = patch;
  const changed = EMPHASES.filter(({ key }) => patch[key] !== undefined);
  if (changed.length === 0 && fontSize === undefined) return block;
  const pixels = Number.parseFloat(fontSize ?? '');
  return editRunProperties(block, (run) => {
    const emphases = changed.map(({ key, name, on, off }) => [name, patch[key] ? on : off]);
    const size = fontSize !== undefined && { sz: pixels > 0 ? toFontSize(pixels, slideCx) : undefined };
    return withAttributes(run, { ...Object.fromEntries(emphases), ...size });
  });
}
