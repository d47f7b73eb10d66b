// What all patchers share. A patcher returns null when the part lacks the structure that it needs.
import { element } from '../../files/xml-text.ts';
import { cssColorToHex, isNoFill } from '../colors.ts';
import { CANVAS_WIDTH } from '../model.ts';

/** The width of a 16:9 slide, in EMU. */
export const DEFAULT_SLIDE_CX = 12_192_000;
export const EMU_PER_POINT = 12_700;

export const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill'];
// The children of a shape's properties have a fixed order.
export const AFTER_EFFECTS = ['a:scene3d', 'a:sp3d', 'a:extLst'];
export const AFTER_LINE = ['a:effectLst', 'a:effectDag', ...AFTER_EFFECTS];
export const AFTER_FILL = ['a:ln', ...AFTER_LINE];

export const toEmu = (units: number, slideCx: number) => Math.round((units * slideCx) / CANVAS_WIDTH);
export const toAngle = (degrees: number) => Math.round(degrees * 60_000);

/** In hundredths of a point, within the limits of the format. */
export function toFontSize(pixels: number, slideCx: number): number {
  return Math.min(400_000, Math.max(100, Math.round(((pixels * slideCx) / CANVAS_WIDTH / EMU_PER_POINT) * 100)));
}

export const rgb = (color: string, fallback?: string) => element('a:srgbClr', { val: cssColorToHex(color, fallback) });
export const solidFill = (color: string, fallback?: string) => element('a:solidFill', {}, rgb(color, fallback));
export const fillOf = (fill: string, fallback?: string) => (isNoFill(fill) ? '<a:noFill/>' : solidFill(fill, fallback));
export const typefaces = (typeface: string) => element('a:latin', { typeface }) + element('a:ea', { typeface });
export const presetGeometry = (prst: string) => element('a:prstGeom', { prst }, '<a:avLst/>');

/** Runs the steps that apply, each on the result of the last, until one gives up. */
export function applySteps(
  xml: string,
  steps: (((xml: string) => string | null) | false | undefined)[],
): string | null {
  return steps.reduce<string | null>((result, step) => (result !== null && step ? step(result) : result), xml);
}
