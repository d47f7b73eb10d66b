import { expect, test } from 'vitest';
import { clampImageOffset, wheelZoomScale, zoomAtPoint } from './image-view.ts';

test('bounds a wheel step', () => {
  expect(wheelZoomScale(2, Number.NaN)).toBe(2);
  expect(wheelZoomScale(2, -1)).toBeGreaterThan(2);
  expect(wheelZoomScale(2, -9000)).toBe(wheelZoomScale(2, -500));
  expect(wheelZoomScale(2, 3, 1)).toBe(wheelZoomScale(2, 48));
});

test('keeps the point under the pointer in place, and centres an axis that fits', () => {
  const view = zoomAtPoint({ zoom: 1, offsetX: 10, offsetY: 0 }, 2, { x: 200, y: 30 });
  expect(view).toEqual({ zoom: 2, offsetX: -180, offsetY: -30 });
  const contained = clampImageOffset(view, { width: 400, height: 100 }, { width: 500, height: 500 });
  expect(contained).toEqual({ zoom: 2, offsetX: -150, offsetY: 0 });
});
