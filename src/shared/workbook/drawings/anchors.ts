/*
 * Turns the XML of a sheet's drawing into a flat list of its anchored objects, in file order. An
 * anchor element opens an object, the elements inside it add to that object, and its closing tag
 * puts it in the list. Sizes and offsets come out in pixels, while columns and rows count from 1.
 * Charts and pictures are given by relationship id alone, so the caller has to look up their
 * parts.
 */
import { isXmlTrue, streamXml } from '../../files/xml-stream.ts';
import type { DrawingAnchor } from './types.ts';

interface AnchoredObject {
  anchor: DrawingAnchor;
  name: string;
  /** Relationship ids. */
  chart?: string;
  picture?: string;
  /** It is a text box, group, diagram or other shape. A group may hold charts too. */
  isShape?: true;
  /** It is cropped, turned or mirrored. */
  isAltered?: true;
  isHidden?: true;
  /** The Chinese name of what the preview can't draw. */
  omitted?: string;
}

const ANCHOR_ELEMENTS = new Set(['oneCellAnchor', 'twoCellAnchor', 'absoluteAnchor']);
const SHAPES = new Set(['sp', 'cxnSp', 'grpSp']);
const OMITTED = [
  ['chartex', '新式图表'],
  ['slicer', '切片器'],
] as const;
/**
 * An inch has 914,400 EMU and 96 pixels, which makes 9525 EMU a pixel: an offset of 95250 is 10
 * pixels.
 */
const EMU_PER_PIXEL = 914_400 / 96;

/**
 * A missing attribute arrives as NaN, and `|| 0` turns it into 0.
 */
const emuToPixels = (emu: number) => Math.round(emu / EMU_PER_PIXEL) || 0;

export function parseDrawingAnchors(xml: string): AnchoredObject[] {
  const objects: AnchoredObject[] = [];
  // It is undefined outside an anchor, and both handlers then ignore what they are given.
  let current: AnchoredObject | undefined;
  streamXml(xml, {
    open(name, attributes, parents) {
      if (ANCHOR_ELEMENTS.has(name)) {
        current = { anchor: { fromColumn: 1, fromRow: 1, fromColumnOffset: 0, fromRowOffset: 0 }, name: '' };
      }
      if (!current) return;
      // The size counts only directly below the anchor, since an `ext` deeper inside, as in
      // `xfrm`, belongs to the shape itself.
      if (name === 'ext' && parents.at(-1)?.endsWith('Anchor')) {
        current.anchor.width = emuToPixels(Number(attributes.cx));
        current.anchor.height = emuToPixels(Number(attributes.cy));
      } else if (name === 'chart') current.chart = attributes.id;
      else if (name === 'blip') current.picture = attributes.embed;
      else if (name === 'cNvPr') {
        // If an anchor has several of these elements, the last name wins, but a hidden mark stays.
        if (isXmlTrue(attributes.hidden)) current.isHidden = true;
        current.name = attributes.descr || attributes.name || '';
      }
      // The drawing has a hidden copy of each button and check box, which the sheet shows.
      else if (name === 'compatExt') delete current.isHidden;
      else if (SHAPES.has(name) || name === 'relIds') current.isShape = true;
      else if (name === 'srcRect') current.isAltered ||= isChanged(attributes, ['l', 't', 'r', 'b']);
      else if (name === 'xfrm') current.isAltered ||= isChanged(attributes, ['rot', 'flipH', 'flipV']);
      else if (name === 'graphicData') {
        current.omitted ??= OMITTED.find(([part]) => attributes.uri?.includes(part))?.[1];
      } else if (name === 'pos') {
        // An absolute anchor has no cell, so its position is kept as an offset from the first one.
        current.anchor.fromColumnOffset = emuToPixels(Number(attributes.x));
        current.anchor.fromRowOffset = emuToPixels(Number(attributes.y));
      }
    },
    close(name, text, parents) {
      if (!current) return;
      const marker = parents.at(-1);
      // The number is the text of the element and is complete only at its closing tag.
      if (marker === 'from' || marker === 'to') setAnchorMarker(current.anchor, marker, name, Number(text));
      if (!ANCHOR_ELEMENTS.has(name)) return;
      objects.push(current);
      current = undefined;
    },
  });
  return objects;
}

/**
 * A missing attribute counts as 0, and the result is true or undefined because the flag has no
 * false.
 */
const isChanged = (attributes: Record<string, string | undefined>, names: string[]) =>
  names.some((name) => (attributes[name] ?? '0') !== '0') || undefined;

/**
 * The XML counts from 0: `<col>6</col>` becomes column 7. A text that is no number leaves the
 * field as it was.
 */
function setAnchorMarker(anchor: DrawingAnchor, marker: 'from' | 'to', element: string, value: number): void {
  if (!Number.isFinite(value)) return;
  if (element === 'col') anchor[`${marker}Column`] = value + 1;
  else if (element === 'row') anchor[`${marker}Row`] = value + 1;
  else if (element === 'colOff') anchor[`${marker}ColumnOffset`] = emuToPixels(value);
  else if (element === 'rowOff') anchor[`${marker}RowOffset`] = emuToPixels(value);
}
