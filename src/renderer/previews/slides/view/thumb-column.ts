import { type PointerEvent, useRef, useState } from 'react';
import { pageZoom } from '../../../ui/page-zoom.ts';

const THUMB_COLUMN_KEY = 'zarn.pptxThumbColumnWidth';
const MIN_THUMB_COLUMN = 148;
const MAX_THUMB_COLUMN = 360;
const DEFAULT_THUMB_COLUMN = 156;
/** The column's padding and the thumbnail's border. */
const THUMB_COLUMN_CHROME = 18;

export function clampThumbColumn(width: number): number {
  return Math.min(MAX_THUMB_COLUMN, Math.max(MIN_THUMB_COLUMN, Math.round(width)));
}

export function readStoredThumbColumn(): number {
  try {
    const width = Number(localStorage.getItem(THUMB_COLUMN_KEY));
    if (width >= MIN_THUMB_COLUMN && width <= MAX_THUMB_COLUMN) return Math.round(width);
  } catch {
    // The default applies.
  }
  return DEFAULT_THUMB_COLUMN;
}

/** The width of a thumbnail in a column of the given width. */
export function fitThumbnails(columnWidth: number): number {
  return Math.max(80, columnWidth - THUMB_COLUMN_CHROME);
}

/** The column's width, which the user changes by dragging the splitter. */
export function useThumbColumn() {
  const [width, setWidth] = useState(readStoredThumbColumn);
  const [isResizing, setResizing] = useState(false);
  const drag = useRef({ x: 0, from: width, to: width });

  function startThumbResize(event: PointerEvent): void {
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, from: width, to: width };
    setResizing(true);
  }

  function resize(event: PointerEvent): void {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    drag.current.to = clampThumbColumn(drag.current.from + (event.clientX - drag.current.x) / pageZoom());
    setWidth(drag.current.to);
  }

  function finish(): void {
    setResizing(false);
    try {
      localStorage.setItem(THUMB_COLUMN_KEY, String(drag.current.to));
    } catch {
      // The width then lasts only until the file is closed.
    }
  }

  const splitter = { onPointerDown: startThumbResize, onPointerMove: resize, onLostPointerCapture: finish };
  return { width, isResizing, splitter };
}
