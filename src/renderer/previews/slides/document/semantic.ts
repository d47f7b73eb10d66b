import type { SlideElement } from './page-elements.ts';

export interface XmlElement {
  readonly localName: string;
  children(localName: string): XmlElement[];
  allChildren(): XmlElement[];
  attr(name: string): string | undefined;
}

export interface SemanticExtras {
  paragraphIndex?: number;
  fill?: string;
  line?: string;
  fontColor?: string;
}

/** The first colour in the subtree. Theme colours are named, not resolved. */
export function colorValueOf(element: XmlElement | undefined): string | undefined {
  if (!element) return undefined;
  const rgb = element.children('srgbClr')[0]?.attr('val');
  if (rgb) return `#${rgb.toUpperCase()}`;
  const scheme = element.children('schemeClr')[0]?.attr('val');
  return scheme ? `主题色:${scheme}` : element.allChildren().map(colorValueOf).find(Boolean);
}

/** The fill of the element, or else of one of its children. */
export function extractFillColor(element: XmlElement | undefined): string | undefined {
  if (!element) return undefined;
  return [element, ...element.allChildren()]
    .map((one) => (one.children('noFill').length > 0 ? '无' : colorValueOf(one.children('solidFill')[0])))
    .find(Boolean);
}

/** Describes the element for the agent. */
export function serializeElementSemantic(element: SlideElement, extras: SemanticExtras = {}): string {
  const { x, y, width, height } = element.bounds;
  const node = {
    id: element.nodeId,
    name: element.nodeName,
    type: element.nodeType,
    path: element.nodePath || undefined,
    bounds: { x: Math.round(x), y: Math.round(y), w: Math.round(width), h: Math.round(height) },
    zIndex: element.zIndex,
    rowIndex: element.rowIndex,
    cellIndex: element.cellIndex,
    text: element.text || undefined,
    paragraphIndex: extras.paragraphIndex,
    fill: extras.fill || undefined,
    line: extras.line || undefined,
    fontColor: extras.fontColor || undefined,
  };
  return JSON.stringify({ slide: { index: element.slideIndex, part: element.slidePart }, node }, undefined, 2);
}
