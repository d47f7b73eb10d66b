export const MIN_ZOOM = 0.5;
export const MAX_ZOOM = 2.5;
const ZOOM_STEP = 0.15;
const SCROLL_PAD_X = 32;
const MIN_AVAILABLE_WIDTH = 120;
const MIN_FIT_SCALE = 0.2;

/** The scale at which a page, measured in points, fills the container. */
export function fitScaleForWidth(pageWidth: number, containerWidth: number): number {
  if (pageWidth <= 0) return 1;
  return Math.max(MIN_FIT_SCALE, Math.max(MIN_AVAILABLE_WIDTH, containerWidth - SCROLL_PAD_X) / pageWidth);
}

export function stepZoom(zoom: number, direction: 1 | -1): number {
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Math.round((zoom + direction * ZOOM_STEP) * 100) / 100));
}
