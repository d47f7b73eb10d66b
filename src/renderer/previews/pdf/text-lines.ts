/** A piece or a line of text, in CSS pixels from the top left of the page's canvas. */
export interface TextBox {
  text: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

/** For each drawn page, finds the line of text at a point. */
export const pdfTextHitTests = new WeakMap<HTMLCanvasElement, (x: number, y: number) => TextBox | undefined>();

/** Joins the pieces that are level with the one at the point. */
export function lineAt(pieces: readonly TextBox[], x: number, y: number): TextBox | undefined {
  const hit = pieces.find((box) => x >= box.x && x <= box.x + box.w && y >= box.y && y <= box.y + box.h);
  if (!hit) return undefined;
  const line = pieces
    .filter((box) => Math.abs(box.y + box.h / 2 - (hit.y + hit.h / 2)) < hit.h / 2)
    .sort((a, b) => a.x - b.x);
  const text = line
    .map((box) => box.text)
    .join('')
    .trim();
  const left = line[0]!.x;
  const top = Math.min(...line.map((box) => box.y));
  const right = Math.max(...line.map((box) => box.x + box.w));
  const bottom = Math.max(...line.map((box) => box.y + box.h));
  return text ? { text, x: left, y: top, w: right - left, h: bottom - top } : undefined;
}
