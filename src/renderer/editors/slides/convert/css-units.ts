/**
 * Turns the point lengths in HTML styles into pixels and finds the smallest font size in the
 * result. Conversion has to come first, because the size search reads only `px` values.
 */
const POINT_LENGTH =
  /(?<![\w-])((?:font-size|line-height|margin-(?:top|bottom|left|right)|text-indent|letter-spacing)\s*:\s*)(-?\d*\.?\d+)pt/gi;

export const roundTo = (value: number, places: number) => Math.round(value * 10 ** places) / 10 ** places;

/** Only tags are changed, because the text itself may quote a style. */
export function convertCssUnits(html: string, factor: number): string {
  // A string with no angle brackets, such as a bare style, is converted whole.
  return html.replace(/<[^<>]*>|^[^<>]+$/g, (tag) =>
    tag.replace(POINT_LENGTH, (_, name: string, points: string) => `${name}${roundTo(Number(points) * factor, 2)}px`),
  );
}

export function minFontSizeFromHtml(html: string): number | undefined {
  const sizes = Array.from(html.matchAll(/font-size\s*:\s*(\d*\.?\d+)px/gi), ([, size]) => Number(size));
  // Zero sizes are dropped, and `Math.min` of an empty list would be Infinity.
  const usable = sizes.filter((size) => size > 0);
  return usable.length > 0 ? roundTo(Math.min(...usable), 2) : undefined;
}
