import type { TextPiece } from './page-text.ts';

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

/**
 * Finds the blanks between the cells of a table, which become tabs when copied, and the tabs of each. The rows with the
 * most cells show where the columns end, so that blank cells in other rows get tabs, too.
 */
export function findCellGaps(pieces: readonly TextPiece[]): Map<TextPiece, string> {
  const lines: TextPiece[][] = [[]];
  for (const piece of pieces) {
    const { str, width, transform } = piece.item;
    // Between words, a blank is narrower than a letter is high.
    if (str === ' ' && width > Math.hypot(transform[2], transform[3])) lines.at(-1)!.push(piece);
    if (piece.isLineEnd) lines.push([]);
  }
  const startOf = ({ item }: TextPiece) => Number(item.transform[4]);
  const endOf = (piece: TextPiece) => startOf(piece) + piece.item.width;
  const most = lines.reduce((count, { length }) => Math.max(count, length), 0);
  const full = lines.filter(({ length }) => length === most);
  const columnEnds = Array.from({ length: most }, (_, column) => {
    const gaps = full.map((line) => line[column]!);
    return (Math.max(...gaps.map(startOf)) + Math.min(...gaps.map(endOf))) / 2;
  });
  const tabsOf = (gap: TextPiece) => columnEnds.filter((end) => end > startOf(gap) && end < endOf(gap)).length;
  const others = lines.filter(({ length }) => length < most).flat();
  // Justified text has wide blanks too, but anywhere.
  const isTable = others.filter((gap) => tabsOf(gap) > 0).length > others.length / 2;
  return new Map(
    lines.flatMap((line) => {
      if (line.length === most) return line.map((gap) => [gap, '\t'] as const);
      return isTable ? line.map((gap) => [gap, '\t'.repeat(tabsOf(gap))] as const) : [];
    }),
  );
}
