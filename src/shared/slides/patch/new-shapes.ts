/*
 * Builds the XML of text boxes and pictures that were added in the editor, and puts it among a
 * slide's top-level shapes. For a text box, the editor's HTML is searched with patterns and
 * reduced to one style, which is then repeated for each paragraph. The two create functions only
 * return a string, so the shape id, and for a picture the relationship id, must be chosen before
 * they are called. Insertion works by offsets into the slide's text, which hold only for the very
 * string they were measured in.
 */
import {
  contentOf,
  editChildren,
  editFirst,
  element,
  findElement,
  findElements,
  replaceSpan,
} from '../../files/xml-text.ts';
import { cssColorToHex } from '../colors.ts';
import type { ElementSnapshot, NewTextSource } from '../snapshot/element.ts';
import { decodeHtmlEntities, htmlToText } from '../text.ts';
import { fillOf, presetGeometry, solidFill, toAngle, toEmu, toFontSize, typefaces } from './drawing.ts';
import { shapeIdOf } from './shape.ts';
import { ALIGNMENTS } from './table.ts';
import { paragraphOf } from './text.ts';

export interface NewTextVisualStyle {
  fontSizePx: number;
  color: string;
  fontName: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  align: string;
}

const DEFAULT_INSET = { l: 10, t: 10, r: 10, b: 10 };
/** Alternate content counts as one block, since nothing may be inserted inside it. */
const BLOCKS = ['p:sp', 'p:cxnSp', 'p:pic', 'p:graphicFrame', 'p:grpSp', 'mc:AlternateContent'];

/** The one style that the whole of a new text box gets. */
export function newTextVisualStyle(html: string, source: NewTextSource): NewTextVisualStyle {
  // Gathers the style attributes of all tags in document order, so for each property the first one
  // found decides for the whole box.
  const styles = Array.from(
    html.matchAll(/<[^<>]*?\sstyle=(?:"([^"]*)"|'([^']*)')/gi),
    (match) => match[1] ?? match[2],
  );
  // The leading semicolon lets every property be matched right after one, which keeps "color" from
  // matching inside "background-color". Entities are decoded first because the semicolon of an
  // escaped quote around a font name would otherwise end the value early.
  const css = `;${decodeHtmlEntities(styles.join(';'))}`;
  const read = (property: string, value: string) =>
    new RegExp(`;\\s*${property}\\s*:\\s*(${value})`, 'i').exec(css)?.[1];
  // The character after the name keeps "b" from matching a br tag and "i" from matching an img
  // tag.
  const hasTag = (names: string) => new RegExp(`<(?:${names})[\\s>]`, 'i').test(html);
  // Only pixel sizes are read. A missing or zero size falls back to the source's, and if that
  // isn't positive either, 20 is used below.
  const size = Number.parseFloat(read('font-size', '[\\d.]+px') ?? '') || source.fontSize!;
  const align = read('text-align', '[a-z]+')?.toLowerCase() ?? '';
  // A typeface is one name, not a list of fallbacks.
  const fontName = (read('font-family', '[^;,]+') ?? source.defaultFontName).replace(/["']/g, '').trim();
  return {
    fontSizePx: size > 0 ? size : 20,
    color: cssColorToHex(read('color', '#[\\da-f]{3,8}|rgba?\\([^)]*\\)') ?? source.defaultColor, source.defaultColor),
    fontName: fontName || '微软雅黑',
    bold: hasTag('strong|b') || !!read('font-weight', 'bold|[6-9]00'),
    italic: hasTag('em|i') || !!read('font-style', 'italic'),
    underline: hasTag('u') || !!read('text-decoration(?:-line)?', '[^;]*underline'),
    align: align === 'justify' ? 'just' : (ALIGNMENTS[align] ?? ''),
  };
}

function placement({ left, top, width, height, rotate }: ElementSnapshot, slideCx: number): string {
  const offset = element('a:off', { x: toEmu(left, slideCx), y: toEmu(top, slideCx) });
  // An extent is at least one canvas unit, which is 12192 EMU on a slide of the default width, so
  // a flat element still gets a size.
  const extent = element('a:ext', { cx: toEmu(Math.max(1, width), slideCx), cy: toEmu(Math.max(1, height), slideCx) });
  return element('a:xfrm', { rot: toAngle(rotate) }, offset + extent) + presetGeometry('rect');
}

function paragraphsOf(source: NewTextSource, slideCx: number): string {
  const { fontSizePx, color, fontName, bold, italic, underline, align } = newTextVisualStyle(source.html, source);
  // A line height of 1.5 becomes 150000. With none, or 0, no spacing is written.
  const spacing = source.lineHeight
    ? `<a:lnSpc><a:spcPct val="${Math.round(source.lineHeight * 100_000)}"/></a:lnSpc>`
    : '';
  const properties = align || spacing ? element('a:pPr', { algn: align || undefined }, spacing) : '';
  const base = { lang: 'zh-CN', sz: toFontSize(fontSizePx, slideCx) };
  const flags = { b: bold ? 1 : undefined, i: italic ? 1 : undefined, u: underline ? 'sng' : undefined };
  const run = element('a:rPr', { ...base, ...flags }, solidFill(color) + typefaces(fontName));
  const lines = htmlToText(source.html).split('\n');
  // Every line of the text becomes a paragraph of its own. The end mark is given the same size as
  // the run, so that an empty line is as tall as the others.
  return lines.map((line) => paragraphOf(properties, run, line, element('a:endParaRPr', base))).join('');
}

/**
 * The snapshot must have `newText`, which isn't checked here.
 */
export function createNewTextShapeXml(snapshot: ElementSnapshot, id: string, slideCx: number): string {
  const source = snapshot.newText!;
  const { l, t, r, b } = source.textInset ?? DEFAULT_INSET;
  // An inset of 10 units is 121920 EMU on a slide of the default width.
  const [lIns, tIns, rIns, bIns] = [l, t, r, b].map((inset) => toEmu(inset, slideCx));
  const anchor = source.vAlign === 'middle' ? 'ctr' : source.vAlign === 'bottom' ? 'b' : 't';
  const layout = { wrap: source.wordWrap === false ? 'none' : 'square', lIns, tIns, rIns, bIns, anchor };
  return [
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="TextBox ${id}"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr>`,
    `<p:spPr>${placement(snapshot, slideCx)}${fillOf(snapshot.fill)}<a:ln w="0"><a:noFill/></a:ln></p:spPr>`,
    `<p:txBody>${element('a:bodyPr', layout, '<a:spAutoFit/>')}<a:lstStyle/>${paragraphsOf(source, slideCx)}</p:txBody></p:sp>`,
  ].join('');
}

/**
 * `relId` must name an image relationship of the same slide part, since the picture refers to its
 * file only through that id.
 */
export function createNewImageShapeXml(snapshot: ElementSnapshot, id: string, relId: string, slideCx: number): string {
  return [
    `<p:pic><p:nvPicPr><p:cNvPr id="${id}" name="Picture ${id}"/>`,
    '<p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr>',
    `<p:blipFill><a:blip r:embed="${relId}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>`,
    `<p:spPr>${placement(snapshot, slideCx)}</p:spPr></p:pic>`,
  ].join('');
}

export function topLevelShapeBlocks(slide: string): { start: number; end: number; id: string }[] {
  const tree = findElement(slide, 'p:spTree');
  if (!tree || !contentOf(tree.xml)) return [];
  // The offsets found are relative to the shape tree, so the tree's own start is added to make
  // them count from the start of the slide.
  return Array.from(findElements(tree.xml, BLOCKS), ({ start, end, xml }) => ({
    start: tree.start + start,
    end: tree.start + end,
    id: shapeIdOf(xml),
  }));
}

/** A neighbour inside a group doesn't count. Without one, the shape goes to the front. */
export function insertShapeBlock(slide: string, shape: string, previousId?: string, nextId?: string): string | null {
  const blocks = topLevelShapeBlocks(slide);
  // Right after the previous shape is preferred, then right before the next one. Block ids are
  // strings, so a neighbour that isn't given matches none.
  const at = blocks.find(({ id }) => id === previousId)?.end ?? blocks.find(({ id }) => id === nextId)?.start;
  if (at !== undefined) return replaceSpan(slide, { start: at, end: at }, shape);
  // The extension list has to remain the last child of the tree, so the shape goes in front of it.
  return editFirst(slide, 'p:spTree', (tree) => editChildren(tree, { insert: shape, before: ['p:extLst'] }));
}
