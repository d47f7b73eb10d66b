/** A rectangle of the desktop, in the pixels in which the system places windows. */
export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen';

export interface WindowPlacement {
  bounds: Bounds;
  state: WindowState;
}

export interface Display {
  bounds: Bounds;
  /** The part that no task bar covers. */
  workArea: Bounds;
  /** Pixels of the screen for each pixel of these rectangles. */
  scaleFactor: number;
}
