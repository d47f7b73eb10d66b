import { type PointerEvent, useRef, useState } from 'react';
import { pageZoom } from './page-zoom.ts';

interface ColumnBounds {
  initial: number;
  min: number;
  max: number;
  /** The width that is left for the neighbouring column. */
  reserved: number;
}

/** A column's width, which the user changes by dragging a splitter. Both columns are children of the splitter's parent. */
export function useColumnResize({ initial, min, max, reserved }: ColumnBounds) {
  const [width, setWidth] = useState(initial);
  const [isResizing, setResizing] = useState(false);
  const drag = useRef({ x: 0, width, limit: max });

  const splitter = {
    onPointerDown(event: PointerEvent) {
      event.currentTarget.setPointerCapture(event.pointerId);
      const body = event.currentTarget.parentElement?.clientWidth;
      drag.current = { x: event.clientX, width, limit: body ? Math.min(max, Math.max(min, body - reserved)) : max };
      setResizing(true);
    },
    onPointerMove(event: PointerEvent) {
      if (!isResizing) return;
      const start = drag.current;
      setWidth(Math.min(start.limit, Math.max(min, start.width + (event.clientX - start.x) / pageZoom())));
    },
    onLostPointerCapture: () => setResizing(false),
  };
  return { width, isResizing, splitter };
}
