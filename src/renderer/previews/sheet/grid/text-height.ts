import type { PreviewStyle } from '#shared/workbook/preview-model';

export interface MeasureContext {
  measure(text: string): number;
  normalLineHeight: number;
}

const fontSizeOf = (style: PreviewStyle) => Number.parseFloat(String(style.fontSize)) || 12;

export const wrapsText = (style: PreviewStyle) => style.whiteSpace === 'normal';

export function createCanvasMeasureContext(style: PreviewStyle): MeasureContext | undefined {
  try {
    const surface = new OffscreenCanvas(1, 1).getContext('2d');
    if (!surface) return undefined;
    const size = fontSizeOf(style);
    const slant = style.fontStyle === 'italic' ? 'italic' : 'normal';
    surface.font = `${slant} ${style.fontWeight === 700 ? 700 : 400} ${size}px ${style.fontFamily ?? 'sans-serif'}`;
    surface.letterSpacing = String(style.letterSpacing ?? 'normal');
    const sample = surface.measureText('中文示例 Arial');
    const height = (sample.fontBoundingBoxAscent ?? 1.15 * size) + (sample.fontBoundingBoxDescent ?? 0.35 * size);
    return { measure: (text) => surface.measureText(text).width, normalLineHeight: Math.max(height, 1.2 * size) };
  } catch {
    return undefined;
  }
}

export function estimateCanvasTextLines(text: string, width: number, context: MeasureContext): number {
  let lines = 0;
  for (const piece of text.split('\n')) {
    lines++;
    if (context.measure(piece) <= width) continue;
    let line = '';
    for (const character of piece) {
      const fits = !line || context.measure(line + character) <= width;
      if (!fits) lines++;
      line = fits ? line + character : character;
    }
  }
  return lines;
}

export function estimateTextLines(text: string, width: number, fontSize: number): number {
  let [lines, used] = [1, 0];
  for (const character of text) {
    used += character >= '\u4e00' && character <= '\u9fff' ? fontSize : 0.55 * fontSize;
    if (character === '\n' || used > Math.max(20, width)) [lines, used] = [lines + 1, 0];
  }
  return lines;
}

export function resolveLineHeight({ lineHeight }: PreviewStyle, fontSize: number, measured?: number): number {
  if (typeof lineHeight === 'number') return lineHeight;
  const pixels = /px$/i.test(lineHeight ?? '') ? Number.parseFloat(lineHeight!) : Number.NaN;
  return Number.isNaN(pixels) ? (measured ?? 1.35 * fontSize) : pixels;
}

/** Returns the height that a row of `rowSize` needs for one cell. */
export function estimateRecordHeight(
  rowSize: number,
  style: PreviewStyle,
  text: string,
  columnWidth: number,
  context?: MeasureContext,
): number {
  if (!wrapsText(style) || style.textRotation || !text) return rowSize;
  const width = Math.max(20, columnWidth - 18);
  const fontSize = fontSizeOf(style);
  const lines = context ? estimateCanvasTextLines(text, width, context) : estimateTextLines(text, width, fontSize);
  return Math.max(rowSize, lines <= 1 ? 24 : lines * resolveLineHeight(style, fontSize, context?.normalLineHeight) + 8);
}
