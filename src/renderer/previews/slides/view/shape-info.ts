/*
 * Maps a DOM element on a drawn slide to the shape beneath it, with its position in slide units
 * and on the screen. The element's centre is converted from screen to slide coordinates, looked up
 * layer by layer, and the shape found is converted back.
 */
import type { PptxDocument } from '../document/pptx-document.ts';
import {
  extractPptxNodeRects,
  extractPptxShapeColors,
  extractPptxShapeName,
  findSmallestContainingNode,
  type PptxLayer,
  type PptxShapeColors,
} from '../file/shapes.ts';

/**
 * Counts characters. A longer source is cut wherever this falls, so the result may not parse as
 * JSON.
 */
const MAX_SOURCE_LENGTH = 4000;

export interface PptxShapeInfo {
  slideIndex: number;
  nodeIndex: number;
  layer: PptxLayer;
  name: string;
  pos: { x: number; y: number };
  size: { w: number; h: number };
  colors: PptxShapeColors;
  /** The start of the shape's source, as JSON. */
  xml: string;
  /** On the screen. */
  rect: { left: number; top: number; width: number; height: number };
}

/** Finds the shape under the centre of an element of the shown slide. */
export function resolveShapeInfo(
  doc: Pick<PptxDocument, 'pageSize' | 'getLayers'>,
  slideIndex: number,
  element: Element,
): PptxShapeInfo | undefined {
  // A slide directly inside a thumbnail's view doesn't match, so its elements give undefined.
  const slide = element.closest(':not(.zarn-pptx-thumb-view) > [data-zarn-pptx-content]')?.getBoundingClientRect();
  if (!slide) return undefined;
  // Measured from the drawn box. A slide 960 wide that is drawn 480 wide gives 0.5, so a centre
  // 120 pixels from its left edge is at x 240.
  const scale = slide.width / doc.pageSize.width;
  const { left, top, width, height } = element.getBoundingClientRect();
  const centreX = (left + width / 2 - slide.left) / scale;
  const centreY = (top + height / 2 - slide.top) / scale;
  // The first layer with a hit wins, even if a later one has a smaller shape there.
  const hit = doc
    .getLayers(slideIndex)
    .map(([layer, nodes]) => findSmallestContainingNode(extractPptxNodeRects(nodes, layer), centreX, centreY))
    .find(Boolean);
  if (!hit) return undefined;
  const { x, y, w, h } = hit;
  const { source = {} } = hit.source;
  return {
    slideIndex,
    nodeIndex: hit.index,
    layer: hit.layer,
    name: extractPptxShapeName(source),
    pos: { x, y },
    size: { w, h },
    colors: extractPptxShapeColors(source),
    xml: JSON.stringify(source).slice(0, MAX_SOURCE_LENGTH),
    rect: { left: slide.left + x * scale, top: slide.top + y * scale, width: w * scale, height: h * scale },
  };
}
