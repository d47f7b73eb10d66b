/** A desktop rectangle in the system's window coordinates. */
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
  /** The area not covered by the taskbar. */
  workArea: Bounds;
  /** Physical pixels per unit of these rectangles. */
  scaleFactor: number;
}
