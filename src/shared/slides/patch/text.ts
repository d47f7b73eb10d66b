import {
  type XmlSpan,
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
import { type RetypedPiece, retype } from '../retype.ts';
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

const LINKS = ['a:hlinkClick', 'a:hlinkMouseOver'];
const AFTER_FONTS = ['a:cs', 'a:sym', ...LINKS, 'a:rtl', 'a:extLst'];
const AFTER_RUN_FILL = [
  ...'effectLst effectDag highlight uLnTx uLn uFillTx uFill latin ea'.split(' ').map((name) => `a:${name}`),
  ...AFTER_FONTS,
];

/** The runs, fields, breaks and whatever else stands between a paragraph's properties. */
const piecesOf = (paragraph: string) =>
  childrenOf(paragraph).filter(({ name }) => name !== 'a:pPr' && name !== 'a:endParaRPr');

function spanText({ name, xml }: XmlSpan): string {
  if (name === 'a:br') return '\n';
  return Array.from(findElements(xml, 'a:t'), (text) => decodeXmlText(contentOf(text.xml))).join('');
}

/** What the old and the new text share keeps its runs, with their formats and links. */
export function patchShapeText(block: string, text: string): string | null {
  return editFirst(block, ['p:txBody', 'a:txBody'], (body) => {
    const old = [...findElements(body, 'a:p')];
    if (old.length === 0) return null;
    const pieces = old.map(({ xml }) => piecesOf(xml));
    const texts = pieces.map((paragraph) => paragraph.map(spanText));
    const write = ({ text: words, from }: RetypedPiece, template: string) => {
      const piece = from && pieces[from.paragraph]![from.piece]!;
      const old = from && texts[from.paragraph]![from.piece]!;
      if (piece && words === old) return piece.xml;
      if (words === '\n') return '<a:br/>';
      const properties = piece ? (findElement(piece.xml, 'a:rPr')?.xml ?? '') : runPropertiesOf(template);
      // Text that is typed beside a page number doesn't become a part of it.
      const at = piece?.name === 'a:fld' && old ? words.indexOf(old) : -1;
      if (at < 0) return runOf(properties, words);
      return runOf(properties, words.slice(0, at)) + piece!.xml + runOf(properties, words.slice(at + old!.length));
    };
    const paragraphs = retype(texts, text).map((entry) => {
      if ('kept' in entry) return old[entry.kept]!.xml;
      const template = old[entry.template]!.xml;
      return buildParagraph(template, entry.pieces.map((piece) => write(piece, template)).join(''));
    });
    return replaceSpan(body, { start: old[0]!.start, end: old.at(-1)!.end }, paragraphs.join(''));
  });
}

/** The format of a line that is added after the paragraph. A link isn't continued. */
function runPropertiesOf(paragraph: string): string {
  const runs = piecesOf(paragraph).filter(({ name }) => name === 'a:r' || name === 'a:fld');
  const run = runs.findLast((each) => spanText(each).trim()) ?? runs[0];
  const properties = run && findElement(run.xml, 'a:rPr')?.xml;
  if (run) return properties ? editChildren(properties, { remove: LINKS }) : '';
  // An empty paragraph keeps its format there.
  return (findElement(paragraph, 'a:endParaRPr')?.xml ?? '').replaceAll('a:endParaRPr', 'a:rPr');
}

const runOf = (properties: string, text: string) =>
  text && element('a:r', {}, properties + element('a:t', {}, escapeText(text)));

function buildParagraph(template: string, content: string): string {
  const child = (name: string) => childrenOf(template).find((each) => each.name === name)?.xml ?? '';
  const end = content ? child('a:endParaRPr') : runPropertiesOf(template).replaceAll('a:rPr', 'a:endParaRPr');
  return element('a:p', {}, child('a:pPr') + content + end);
}

export function paragraphOf(properties: string, runProperties: string, line: string, endProperties: string): string {
  return element('a:p', {}, properties + runOf(runProperties, line) + endProperties);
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
