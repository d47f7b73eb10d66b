import type { Bounds, Display } from '#shell';

const DEFAULT_WINDOW_WIDTH = 1440;
const DEFAULT_WINDOW_HEIGHT = 900;
const DEFAULT_MIN_WINDOW_WIDTH = 1100;
const DEFAULT_MIN_WINDOW_HEIGHT = 650;

const MIN_VISIBLE_WIDTH = 100;
const MIN_VISIBLE_HEIGHT = 50;

/** The window bounds on first launch. */
export function initialWindowLayout(workArea: Bounds): Bounds {
  const fit = (available: number, min: number, preferred: number) =>
    clamp(Math.round(available * 0.85), Math.min(min, available), Math.min(preferred, available));
  return centred(workArea, {
    width: fit(workArea.width, DEFAULT_MIN_WINDOW_WIDTH, DEFAULT_WINDOW_WIDTH),
    height: fit(workArea.height, DEFAULT_MIN_WINDOW_HEIGHT, DEFAULT_WINDOW_HEIGHT),
  });
}

/** Enlarges bounds that are below the minimum size, which is never more than the work area. */
export function withMinimumSize(bounds: Bounds, workArea: Bounds): Bounds {
  const width = Math.max(bounds.width, Math.min(DEFAULT_MIN_WINDOW_WIDTH, workArea.width));
  const height = Math.max(bounds.height, Math.min(DEFAULT_MIN_WINDOW_HEIGHT, workArea.height));
  if (width === bounds.width && height === bounds.height) return bounds;
  return clampBoundsToDevuArea({ ...bounds, width, height }, workArea);
}

export function loginLayout(workArea: Bounds): Bounds {
  return centred(workArea, {
    width: clamp(Math.round((workArea.width / 3.4) * 1.25) + 10, 660, 720),
    height: Math.min(690, workArea.height),
  });
}

export function authorizeLayout(workArea: Bounds): Bounds {
  return centred(workArea, { width: Math.min(1480, workArea.width), height: Math.min(960, workArea.height) });
}

/** Whether enough of the window is on some display for the user to drag it. */
export function isWindowVisibleOnAnyDisplay(bounds: Bounds, displays: Display[]): boolean {
  return displays.some((display) => {
    const shared = overlap(bounds, display.bounds);
    return shared.width >= MIN_VISIBLE_WIDTH && shared.height >= MIN_VISIBLE_HEIGHT;
  });
}

export function clampBoundsToDevuArea(bounds: Bounds, workArea: Bounds): Bounds {
  const width = clamp(bounds.width, 1, workArea.width);
  const height = clamp(bounds.height, 1, workArea.height);
  return {
    x: clamp(bounds.x, workArea.x, workArea.x + workArea.width - width),
    y: clamp(bounds.y, workArea.y, workArea.y + workArea.height - height),
    width,
    height,
  };
}

/** Returns the area for bounds to which a title bar is added. */
export function withoutTitleBar(workArea: Bounds, titleBarHeight = 0): Bounds {
  return { ...workArea, height: workArea.height - titleBarHeight };
}

/** Returns the bounds to which a maximized window goes back. These are on its display, to which it may have moved since. */
export function restoreBounds(normal: Bounds, maximized: Bounds): Bounds {
  const { width, height } = overlap(normal, maximized);
  const isOnDisplay = width >= normal.width / 2 && height >= normal.height / 2;
  return isOnDisplay ? normal : clampBoundsToDevuArea(normal, maximized);
}

/** Returns the work area of the display that overlaps the window most. */
export function workAreaFor(bounds: Bounds, displays: Display[]): Bounds {
  const shared = (display: Display) => {
    const { width, height } = overlap(bounds, display.bounds);
    return Math.max(0, width) * Math.max(0, height);
  };
  return displays.reduce((best, display) => (shared(display) > shared(best) ? display : best)).workArea;
}

function overlap(a: Bounds, b: Bounds): { width: number; height: number } {
  return {
    width: Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x),
    height: Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y),
  };
}

function centred(area: Bounds, { width, height }: { width: number; height: number }): Bounds {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}
