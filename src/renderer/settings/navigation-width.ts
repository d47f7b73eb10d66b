import { type PointerEvent, useState } from 'react';
import { readStored, writeStored } from '../store/page-storage.ts';
import { pageZoom } from '../ui/page-zoom.ts';

const SUBNAV_WIDTH_KEY = 'zarn.settings-navigation-width';
const SUBNAV_WIDTH_MIN = 160;
const SUBNAV_WIDTH_MAX = 320;
const DEFAULT_WIDTH = 200;

/** The persisted, resizable width of the settings navigation. */
export function useNavigationWidth() {
  const [width, setWidth] = useState(readWidth);

  function startResize(start: PointerEvent<HTMLElement>): void {
    start.preventDefault();
    const divider = start.currentTarget;
    let last = width;
    divider.setPointerCapture(start.pointerId);
    divider.onpointermove = ({ clientX }) => {
      last = clampWidth(width + (clientX - start.clientX) / pageZoom());
      setWidth(last);
    };
    divider.onlostpointercapture = () => {
      divider.onpointermove = null;
      writeStored(localStorage, SUBNAV_WIDTH_KEY, last);
    };
  }

  return { width, startResize };
}

function clampWidth(width: number): number {
  return Math.min(SUBNAV_WIDTH_MAX, Math.max(SUBNAV_WIDTH_MIN, width));
}

function readWidth(): number {
  return clampWidth(Number(readStored(localStorage, SUBNAV_WIDTH_KEY)) || DEFAULT_WIDTH);
}
