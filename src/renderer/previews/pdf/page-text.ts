import type { PDFPageProxy } from 'pdfjs-dist';
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts';
import { symbolText } from '../symbols/symbol-fonts.ts';
import { structuredText } from './structured-text.ts';
import { findCellGaps } from './text-lines.ts';

export interface TextPiece {
  item: TextItem;
  text: string;
  /** What a gap between cells is copied as if the page doesn't tell its tables. */
  tabs?: string;
  isLineEnd: boolean;
  /** The piece's name in the page's structure. */
  mark?: string;
  /** Headers and page numbers aren't part of the document's text. */
  isDecoration: boolean;
}

/** Each of these radicals is followed by the letter that looks like it. Unicode itself knows the letters of the others. */
const RADICALS =
  '⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻬齐⻮齿⻰龙';

/** In printed web pages, some letters have the codes of radicals, so that nobody would find a copied name again. */
function withoutRadicals(text: string): string {
  return text.replace(/[\u2e80-\u2fd5]/g, (sign) => {
    const index = RADICALS.indexOf(sign);
    return index < 0 ? sign.normalize('NFKC') : RADICALS[index + 1]!;
  });
}

/** Returns a page's text, from left to right in each line. */
export async function readPageText(page: PDFPageProxy): Promise<TextPiece[]> {
  const { items } = await page.getTextContent({ includeMarkedContent: true });
  const open: { tag?: string; id?: string }[] = [];
  const lines: Omit<TextPiece, 'isLineEnd'>[][] = [[]];
  for (const item of items) {
    if ('str' in item) {
      const mark = open.findLast(({ id }) => id)?.id;
      const isDecoration = open.some(({ tag }) => tag === 'Artifact');
      // The end of a line may be an item of its own, which is placed in the next line.
      const text = withoutRadicals(item.str);
      if (text) lines.at(-1)!.push({ item: { ...item, str: text }, text, mark, isDecoration });
      if (item.hasEOL) lines.push([]);
    } else if (item.type === 'endMarkedContent') open.pop();
    else open.push(item);
  }
  const pieces = lines.flatMap((line, index) =>
    inOrder(line).map((piece, at) => ({ ...piece, isLineEnd: at === line.length - 1 && index < lines.length - 1 })),
  );
  const gaps = findCellGaps(pieces);
  for (const [index, piece] of pieces.entries()) {
    piece.tabs = gaps.get(piece);
    if (isSpacing(piece.item, pieces[index - 1]?.text, pieces[index + 1]?.text)) piece.text = '';
  }
  return pieces;
}

/** A sign that the font lacks may come before the text at its left: "用于 −20" would be read as "−用于 20". */
function inOrder<T extends Pick<TextPiece, 'item'>>(line: T[]): T[] {
  const isPlain = line.every(({ item: { dir, transform } }) => dir === 'ltr' && transform[0] > 0 && transform[1] === 0);
  return isPlain ? line.toSorted((a, b) => a.item.transform[4] - b.item.transform[4]) : line;
}

/** LibreOffice sets Chinese letters and digits apart by this share of their height, which is less than a blank. */
const SPACING = 0.2;
/** In points. */
const ROUNDING = 0.15;
const HAN = /\p{Script=Han}/u;

function isSpacing({ str, width, transform }: TextItem, before = '', after = ''): boolean {
  if (str !== ' ' || width > SPACING * Math.hypot(transform[2], transform[3]) + ROUNDING) return false;
  return HAN.test(before.slice(-1)) !== HAN.test(after.slice(0, 1));
}

/** The names of symbol fonts in a PDF, such as "ABCDEF+Wingdings-Regular". */
const SYMBOL_FONT = /(?:^|\+)(Symbol|Webdings|Wingdings ?([23]?))/;
const SYMBOL_CODE = /[\uf020-\uf0ff]/;

/** Replaces the codes of bullets and ticks, which mean nothing in another font. */
async function readSymbols(page: PDFPageProxy, pieces: readonly TextPiece[]): Promise<readonly TextPiece[]> {
  if (!pieces.some(({ text }) => SYMBOL_CODE.test(text))) return pieces;
  // The names of the fonts come with what is drawn.
  await page.getOperatorList();
  return pieces.map((piece) => {
    const font = page.commonObjs.has(piece.item.fontName) && page.commonObjs.get(piece.item.fontName);
    const [, name = '', number] = SYMBOL_FONT.exec((font as { name?: string }).name ?? '') ?? [];
    return name ? { ...piece, text: symbolText(piece.text, number ? `Wingdings ${number}` : name) } : piece;
  });
}

/** Returns the text of a page, or of a selection in it, for the clipboard. */
export async function joinPieces(page: PDFPageProxy, selected: readonly TextPiece[]): Promise<string> {
  const pieces = await readSymbols(page, selected);
  const tree = pieces.some(({ mark }) => mark) ? await page.getStructTree().catch(() => null) : null;
  const text = tree && structuredText(tree, pieces);
  const read = ({ text: plain, tabs, isLineEnd }: TextPiece) => (tabs || plain) + (isLineEnd ? '\n' : '');
  // A single line is often pasted into a field, where a line end would send it.
  return text ?? pieces.map(read).join('').replace(/\n$/, '');
}
