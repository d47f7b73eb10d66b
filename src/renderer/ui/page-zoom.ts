/** The font size preference zooms the page. Divide pointer coordinates and client rectangles by this to get CSS pixels. */
export function pageZoom(): number {
  return Number(getComputedStyle(document.documentElement).zoom) || 1;
}

const MENU_MARGIN = 8;

/** Returns where to put the top left corner of a fixed menu that opens at the pointer and stays inside the window. */
export function menuPosition(pointer: { clientX: number; clientY: number }, width: number, height: number) {
  const zoom = pageZoom();
  const place = (at: number, room: number, size: number) =>
    Math.min(Math.max(MENU_MARGIN, at / zoom), room / zoom - size - MENU_MARGIN);
  return { left: place(pointer.clientX, innerWidth, width), top: place(pointer.clientY, innerHeight, height) };
}
