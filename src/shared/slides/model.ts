// The slide editor's model. Lengths are in canvas units, of which a slide is 1000 wide, and angles in degrees.

export const CANVAS_WIDTH = 1000;

export interface TextInset {
  l: number;
  t: number;
  r: number;
  b: number;
}

export interface TextLayout {
  /** Rich text as HTML. */
  content?: string;
  defaultColor?: string;
  defaultFontName?: string;
  textInset?: TextInset;
  wordWrap?: boolean;
  fontSize?: number;
  lineHeight?: number;
  paragraphSpace?: number;
}

export interface EditorCell {
  text: string;
  colspan?: number;
  rowspan?: number;
  style?: {
    color?: string;
    fontname?: string;
    backcolor?: string;
    bold?: boolean;
    em?: boolean;
    underline?: boolean;
    strikethrough?: boolean;
    /** In canvas pixels, such as "18px". */
    fontsize?: string;
    align?: string;
  };
}

export interface ImageShadow {
  h: number;
  v: number;
  blur: number;
  color: string;
}

/** Left and top, then right and bottom, in percent of the picture. */
export type ClipRange = [[number, number], [number, number]];

export interface EditorElement extends TextLayout {
  id: string;
  type: 'text' | 'shape' | 'line' | 'image' | 'table' | 'chart' | 'latex' | 'video' | 'audio';
  /** The shape's id in its slide part. An element that was added in the editor has none until it is saved. */
  sourceId?: string;
  sourceName?: string;
  groupId?: string;
  /** Members of a group are placed on the slide too, not within their group. */
  left: number;
  top: number;
  width: number;
  /** A line has none. */
  height?: number;
  rotate?: number;
  fill?: string;

  vAlign?: 'top' | 'middle' | 'bottom';
  fixedHeight?: boolean;
  wordSpace?: number;
  textIndent?: number;
  /** A shape's text. */
  text?: TextLayout & { align?: 'top' | 'middle' | 'bottom' };

  /** A line's colour and end points. */
  color?: string;
  start?: [number, number];
  end?: [number, number];

  src?: string;
  flipH?: boolean;
  flipV?: boolean;
  outline?: { style?: string; width?: number; color?: string };
  shadow?: ImageShadow;
  clip?: { shape?: string; range: ClipRange };
  /** CSS filter values by name, such as "50%". */
  filters?: Record<string, string | undefined>;

  data?: EditorCell[][];
  theme?: Record<string, unknown>;
}

export interface SlideBackground {
  type: 'solid' | 'image' | 'gradient';
  color?: string;
  image?: string;
  imageSize?: 'cover' | 'contain' | 'repeat';
  gradientType?: 'linear' | 'radial';
  gradientColor?: string[];
  gradientRotate?: number;
}

export interface SlideAnimation {
  id?: string;
  /** The `id` of the animated element. */
  elId: string;
  effect: string;
  type?: 'in' | 'out' | 'attention';
  /** In milliseconds. */
  duration?: number;
  trigger?: 'click' | 'meantime' | 'auto';
}

export interface EditorSlide {
  id: string;
  /** "slide-" and the slide's position in the file when it was loaded. */
  sourceId?: string;
  /** From back to front. */
  elements: EditorElement[];
  remark?: string;
  background?: SlideBackground;
  turningMode?: string;
  animations?: SlideAnimation[];
}

export interface EditorDeck {
  slides: EditorSlide[];
  /** The slide's height divided by its width. */
  viewportRatio: number;
}

export interface PptTheme {
  themeColor: string;
  fontColor: string;
  backgroundColor: string;
  fontName: string;
}

/** Its colours are six upper-case hex digits. */
export type PptThemeDelta = Partial<PptTheme>;

/** A change for the local office application. Positions are in canvas units, and cells count from 1. */
export type PptEditOperation = { slideIndex: number; sourceId: string } & (
  | { kind: 'text'; text: string }
  | { kind: 'geometry'; left: number; top: number; width: number; height?: number; rotate: number }
  | { kind: 'fill'; fill: string }
  | { kind: 'table-cell'; row: number; col: number; text: string }
);
