const WIDTH = 320;
const ESTIMATED_HEIGHT = 196;
const GAP = 8;
const MARGIN = 8;

const within = (start: number, room: number) => Math.max(MARGIN, Math.min(start, room - MARGIN));

/** Places the popup below the anchor, or above it if there is no room, and keeps it inside the viewport. */
export function positionFor(
  anchor: { x: number; y: number; height?: number },
  viewport: { width: number; height: number },
): { left: number; top: number } {
  const below = anchor.y + Math.max(0, anchor.height ?? 0) + GAP;
  const top = below + ESTIMATED_HEIGHT > viewport.height - MARGIN ? anchor.y - ESTIMATED_HEIGHT - GAP : below;
  return { left: within(anchor.x, viewport.width - WIDTH), top: within(top, viewport.height - ESTIMATED_HEIGHT) };
}
