import type { Size } from '../use-element-size.ts';

/** Zoom 1 fits the image into the viewport. The offsets move its centre away from the viewport's centre. */
export interface ImageView {
  zoom: number;
  offsetX: number;
  offsetY: number;
}

export const FITTED: ImageView = { zoom: 1, offsetX: 0, offsetY: 0 };
export const MIN_IMAGE_ZOOM = 0.25;
export const MAX_IMAGE_ZOOM = 16;
const WHEEL_LINE_PX = 16;
const WHEEL_DELTA_LIMIT = 120;
const WHEEL_SENSITIVITY = 0.002;
const DELTA_IN_LINES = 1;

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
/** Turns -0 and NaN into 0. */
const zeroSafe = (value: number) => value || 0;

export function clampImageZoom(zoom: number): number {
  return clamp(zoom, MIN_IMAGE_ZOOM, MAX_IMAGE_ZOOM);
}

export function wheelZoomScale(zoom: number, deltaY: number, deltaMode = 0): number {
  if (!Number.isFinite(deltaY) || deltaY === 0) return clampImageZoom(zoom);
  const pixels = deltaMode === DELTA_IN_LINES ? deltaY * WHEEL_LINE_PX : deltaY;
  return clampImageZoom(zoom * Math.exp(-clamp(pixels, -WHEEL_DELTA_LIMIT, WHEEL_DELTA_LIMIT) * WHEEL_SENSITIVITY));
}

/** Keeps the part of the image that is at `point`, measured from the viewport's centre, in place. */
export function zoomAtPoint(view: ImageView, nextZoom: number, point: { x: number; y: number }): ImageView {
  const zoom = clampImageZoom(nextZoom);
  const current = clampImageZoom(view.zoom);
  if (Math.abs(zoom - current) < 1e-6) return { ...view, zoom };
  const ratio = zoom / current;
  return {
    zoom,
    offsetX: point.x - (point.x - view.offsetX) * ratio,
    offsetY: point.y - (point.y - view.offsetY) * ratio,
  };
}

export function clampImageOffset(view: ImageView, base: Size, viewport: Size): ImageView {
  const zoom = clampImageZoom(view.zoom);
  const maxX = Math.max(0, (base.width * zoom - viewport.width) / 2);
  const maxY = Math.max(0, (base.height * zoom - viewport.height) / 2);
  return {
    zoom,
    offsetX: zeroSafe(clamp(view.offsetX, -maxX, maxX)),
    offsetY: zeroSafe(clamp(view.offsetY, -maxY, maxY)),
  };
}

export function canPan(zoom: number, base: Size, viewport: Size): boolean {
  return base.width * zoom > viewport.width || base.height * zoom > viewport.height;
}

const FIT_MARGIN_PX = 32;

/** The image's size at zoom 1. A small image is not enlarged. */
export function fittedSize(natural: Size, viewport: Size): Size {
  const room = Math.min(
    (viewport.width - FIT_MARGIN_PX) / natural.width,
    (viewport.height - FIT_MARGIN_PX) / natural.height,
  );
  const scale = clamp(room, 0, 1);
  return { width: natural.width * scale, height: natural.height * scale };
}
