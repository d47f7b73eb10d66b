/** The font size preference zooms the page. Divide pointer coordinates and client rectangles by this to get CSS pixels. */
export function pageZoom(): number {
  return Number(getComputedStyle(document.documentElement).zoom) || 1;
}
