import { streamXml } from '../package/xml.ts';
import type { DrawingAnchor } from './types.ts';

interface AnchoredObject {
  anchor: DrawingAnchor;
  name: string;
  /** Relationship ids. */
  chart?: string;
  picture?: string;
}

const ANCHOR_ELEMENTS = new Set(['oneCellAnchor', 'twoCellAnchor', 'absoluteAnchor']);
const EMU_PER_PIXEL = 914_400 / 96;

const emuToPixels = (emu: number) => Math.round(emu / EMU_PER_PIXEL) || 0;

export function parseDrawingAnchors(xml: string): AnchoredObject[] {
  const objects: AnchoredObject[] = [];
  let current: AnchoredObject | undefined;
  streamXml(xml, {
    open(name, attributes, parents) {
      if (ANCHOR_ELEMENTS.has(name)) {
        current = { anchor: { fromColumn: 1, fromRow: 1, fromColumnOffset: 0, fromRowOffset: 0 }, name: '' };
      }
      if (!current) return;
      if (name === 'ext' && parents.at(-1)?.endsWith('Anchor')) {
        current.anchor.width = emuToPixels(Number(attributes.cx));
        current.anchor.height = emuToPixels(Number(attributes.cy));
      } else if (name === 'chart') current.chart = attributes.id;
      else if (name === 'blip') current.picture = attributes.embed;
      else if (name === 'cNvPr') current.name = attributes.descr || attributes.name || '';
    },
    close(name, text, parents) {
      if (!current) return;
      const marker = parents.at(-1);
      if (marker === 'from' || marker === 'to') setAnchorMarker(current.anchor, marker, name, Number(text));
      if (!ANCHOR_ELEMENTS.has(name)) return;
      objects.push(current);
      current = undefined;
    },
  });
  return objects;
}

function setAnchorMarker(anchor: DrawingAnchor, marker: 'from' | 'to', element: string, value: number): void {
  if (!Number.isFinite(value)) return;
  if (element === 'col') anchor[`${marker}Column`] = value + 1;
  else if (element === 'row') anchor[`${marker}Row`] = value + 1;
  else if (element === 'colOff') anchor[`${marker}ColumnOffset`] = emuToPixels(value);
  else if (element === 'rowOff') anchor[`${marker}RowOffset`] = emuToPixels(value);
}
