/*
 * Flattens an editor element into a snapshot whose fields can be compared one by one. What can be
 * patched gets readable fields, and the rest is folded into JSON signatures, where any difference
 * shows but can't be written. The key lists decide which property goes where, and one that no list
 * names ends up in `otherSignature`. Numbers, colours and missing values are normalised on the
 * way, so that equal elements give equal snapshots.
 */
import { cssColorToHex } from '../colors.ts';
import type { EditorElement, TextLayout } from '../model.ts';
import { elementText, normalizeLineBreaks, textLayoutOf } from '../text.ts';
import { type FormattedParagraph, readFormatting } from './formatting.ts';
import { type ImageStyle, normalizeImageStyle } from './image-style.ts';
import { type TableCellStyle, snapshotTableStyles, tableStyleFingerprint } from './table-styles.ts';

export interface NewTextSource extends Pick<TextLayout, 'fontSize' | 'textInset' | 'wordWrap' | 'lineHeight'> {
  html: string;
  defaultFontName: string;
  defaultColor: string;
  vAlign?: EditorElement['vAlign'];
}

/** An element in comparable form. Colours are six hex digits, except `fill`. */
export interface ElementSnapshot {
  slideEditorId: string;
  type: string;
  /**
   * Empty for an element that has no identity in the file.
   */
  sourceId: string;
  sourceName: string;
  left: number;
  top: number;
  width: number;
  height: number;
  rotate: number;
  text: string;
  tableText: string;
  fill: string;
  tableCells: string[][];
  tableStyles: TableCellStyle[][];
  tableStyleSignature: string;
  tableThemeSignature: string;
  /**
   * Null for everything but images.
   */
  imageStyle: ImageStyle | null;
  imageStyleSignature: string;
  defaultColor: string;
  defaultFontName: string;
  lineColor: string;
  styleSignature: string;
  contentStyleSignature: string;
  /** Tells a changed format from changed text, which both change `contentStyleSignature`. */
  paragraphs: FormattedParagraph[];
  /** Covers whatever no other field does, so that no change can pass as saved. */
  otherSignature: string;
  groupId?: string;
  src?: string;
  newText?: NewTextSource;
  newImage?: { dataUrl: string };
}

const words = (text: string) => text.split(' ');
const STYLE_KEYS = words(
  'outline opacity lineHeight wordSpace textIndent paragraphSpace textInset wordWrap vAlign fixedHeight gradient flipH flipV shadow viewBox viewBoxOffset path filters clip fixedRatio',
);
const IMAGE_STYLE_KEYS = words('outline flipH flipV shadow filters clip');
const TEXT_STYLE_KEYS = words('textInset wordWrap lineHeight paragraphSpace align');
const TEXT_KEYS = words('content defaultColor defaultFontName');
/**
 * These are left out of `otherSignature` because other fields of the snapshot cover them. A key
 * added here without such a field would let its changes go unnoticed.
 */
const COMPARED_KEYS = words(
  'id type sourceId sourceName groupId left top width height rotate fill color src text theme',
);

/**
 * The keys come in the order of the list, so the JSON doesn't depend on the record's own order. A
 * missing key becomes undefined, which `JSON.stringify` drops, so absent and undefined compare as
 * equal.
 */
const pick = (record: object, keys: string[]) =>
  Object.fromEntries(keys.map((key) => [key, (record as Record<string, unknown>)[key]]));
/**
 * Sorted, because the keys come from the record itself and their order may vary between equal
 * records.
 */
const omit = (record: object, keys: string[]) =>
  pick(
    record,
    Object.keys(record)
      .filter((key) => !keys.includes(key))
      .toSorted(),
  );
const finite = (value: number | undefined) => (Number.isFinite(value) ? value! : 0);
/**
 * Zero, negative and non-finite values become undefined: 18 stays 18, while 0 counts as not set.
 */
const positive = (value: number | undefined) => (finite(value) > 0 ? value : undefined);

export function styleSignature(element: EditorElement): string {
  // An image's outline, flips, shadow, filters and clip are compared through `imageStyle`. If they
  // were in this signature too, each edit of them would be refused as a changed style.
  const keys = element.type === 'image' ? STYLE_KEYS.filter((key) => !IMAGE_STYLE_KEYS.includes(key)) : STYLE_KEYS;
  // A shape gets its text record when the user first types in it, which is no change of style.
  const text = element.type === 'shape' ? pick(element.text ?? {}, TEXT_STYLE_KEYS) : undefined;
  return JSON.stringify({ base: pick(element, keys), text });
}

function otherSignature(element: EditorElement): string {
  const rest = omit(element, [...COMPARED_KEYS, ...STYLE_KEYS, ...TEXT_KEYS]);
  // Cell texts and styles have fields of their own. Only the other properties of a cell stay here,
  // or else typing in a cell would count as a change that can't be written.
  if (element.type === 'table')
    rest.data = element.data?.map((row) => row.map((cell) => omit(cell, ['text', 'style'])));
  return JSON.stringify([rest, omit(element.text ?? {}, [...TEXT_STYLE_KEYS, ...TEXT_KEYS])]);
}

export function snapshotElement(element: EditorElement): ElementSnapshot {
  const { type, src, groupId } = element;
  // Numbers become strings and a missing id becomes empty, so ids can be compared with `===` and
  // tested for presence.
  const sourceId = String(element.sourceId ?? '');
  const layout = textLayoutOf(element);
  const text = elementText(element);
  const tableStyles = snapshotTableStyles((type === 'table' && element.data) || []);
  const imageStyle = type === 'image' ? normalizeImageStyle(element) : null;
  const paragraphs = readFormatting(layout?.content);
  // Spreading a falsy value adds nothing, so the last four fields exist only if they apply.
  // `newText` and `newImage` need an empty source id, which keeps elements of the file from being
  // added again. An image whose source isn't an image data URL gets no `newImage`, and so can't be
  // created by a save.
  return {
    slideEditorId: element.id,
    type,
    sourceId,
    sourceName: element.sourceName ?? '',
    left: finite(element.left),
    top: finite(element.top),
    width: finite(element.width),
    height: finite(element.height),
    rotate: finite(element.rotate),
    text,
    tableText: type === 'table' ? normalizeLineBreaks(text) : '',
    fill: element.fill ?? '',
    tableCells: tableStyles.map((row) => row.map((cell) => cell.text)),
    tableStyles,
    tableStyleSignature: tableStyleFingerprint(tableStyles),
    tableThemeSignature: type === 'table' && element.theme ? JSON.stringify(element.theme) : '',
    imageStyle,
    imageStyleSignature: imageStyle?.signature ?? '',
    defaultColor: layout?.defaultColor === undefined ? '' : cssColorToHex(layout.defaultColor),
    defaultFontName: layout?.defaultFontName ?? '',
    lineColor: element.color === undefined ? '' : cssColorToHex(element.color),
    styleSignature: styleSignature(element),
    contentStyleSignature: JSON.stringify(paragraphs),
    paragraphs,
    otherSignature: otherSignature(element),
    ...(groupId && { groupId }),
    ...(src && { src }),
    ...(!sourceId && type === 'text' && { newText: newTextOf(element) }),
    ...(!sourceId && type === 'image' && src?.startsWith('data:image/') && { newImage: { dataUrl: src } }),
  };
}

/**
 * The defaults replace undefined only, so an empty string or a zero inset is kept as it is.
 */
function newTextOf(element: EditorElement): NewTextSource {
  const { content = '', defaultFontName = '', defaultColor = '#000000', textInset, wordWrap, vAlign } = element;
  const [fontSize, lineHeight] = [positive(element.fontSize), positive(element.lineHeight)];
  return { html: content, defaultFontName, defaultColor, fontSize, textInset, wordWrap, vAlign, lineHeight };
}
