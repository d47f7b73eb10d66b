import type { PDFDocumentProxy } from 'pdfjs-dist';
import { showToast } from '../../store/index.ts';
import { readingCaret } from '../../ui/resting-focus.ts';
import { selectedRange } from '../../ui/selected-range.ts';
import { drawnPieces } from './draw-page.ts';
import { joinPieces, readPageText, type TextPiece } from './page-text.ts';

/** The pages in which the selection begins and ends. They must stay drawn, or the browser would forget the place. */
export function selectionEndPages(): number[] {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return [range?.startContainer, range?.endContainer, readingCaret()?.startContainer].flatMap((node) => {
    const page = node?.parentElement?.closest<HTMLElement>('[data-page]');
    return page ? Number(page.dataset.page) : [];
  });
}

/** Copies a selection as text. The browser would copy only the pages near the view, and their text as transparent. */
export function copyPages(event: ClipboardEvent, pdf: PDFDocumentProxy, pages: Iterable<Element>): void {
  const range = selectedRange();
  const texts = Array.from(pages).flatMap((page, index) => {
    if (!range?.intersectsNode(page)) return [];
    // The selection may change before the text is there.
    const selected = selectedPieces(page, range);
    return pdf.getPage(index + 1).then(async (source) => joinPieces(source, selected ?? (await readPageText(source))));
  });
  if (texts.length === 0) return;
  event.preventDefault();
  const text = Promise.all(texts).then((all) => all.join('\n'));
  navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })]).catch(() => showToast('复制失败'));
}

/** Returns undefined unless the selection begins or ends among the page's text. */
function selectedPieces(page: Element, range: Range): TextPiece[] | undefined {
  const { startContainer, startOffset, endContainer, endOffset } = range;
  if (![startContainer, endContainer].some((node) => node !== page && page.contains(node))) return undefined;
  return Array.from(page.querySelectorAll('.pdf-text-layer > span')).flatMap((span) => {
    const piece = drawnPieces.get(span);
    if (!piece || !range.intersectsNode(span)) return [];
    const { length } = piece.item.str;
    const place = (node: Node, offset: number) => (node === span ? offset * length : offset);
    const from = span.contains(startContainer) ? place(startContainer, startOffset) : 0;
    const to = span.contains(endContainer) ? place(endContainer, endOffset) : length;
    if (from === 0 && to === length) return piece;
    return from < to ? { ...piece, text: piece.text.slice(from, to), isLineEnd: to === length && piece.isLineEnd } : [];
  });
}
