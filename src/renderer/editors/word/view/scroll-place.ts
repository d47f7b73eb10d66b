import { delay } from '#shared/lib/async';

const RETRY_MS = 50;
const PATIENCE_MS = 3000;
const CARET_MARGIN_PX = 64;

const scrollerOf = (canvas: HTMLElement) => canvas.querySelector('.docx-editor__scroll-container');

export const readScrollPlace = (canvas: HTMLElement) => scrollerOf(canvas)?.scrollTop ?? 0;

/** The pages of a new editor grow while it lays them out, so this tries until they are long enough. */
export async function returnToScrollPlace(canvas: HTMLElement, top: number, signal: AbortSignal): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  let reached = 0;
  while (reached < top - 1 && performance.now() < end) {
    await delay(RETRY_MS, signal);
    const scroller = scrollerOf(canvas);
    // The user has scrolled.
    if (scroller && scroller.scrollTop < reached) return;
    if (scroller) scroller.scrollTop = top;
    reached = scroller?.scrollTop ?? 0;
  }
}

/** In a narrow dock the page is wider than the view, and the editor follows the caret only up and down. */
export function scrollSidewaysToCaret(canvas: HTMLElement): void {
  const scroller = scrollerOf(canvas);
  const { focusNode, focusOffset } = getSelection() ?? {};
  // While a mouse button is down, text that moves under the pointer would be selected.
  const pages = canvas.querySelector('.docx-pages:not(:active)');
  if (!scroller || !focusNode || !pages?.contains(focusNode)) return;
  const range = new Range();
  range.setStart(focusNode, focusOffset!);
  // An empty paragraph gives no box for the caret.
  const caret = range.getClientRects()[0] ?? (focusNode as Element).getBoundingClientRect?.();
  if (!caret) return;
  const left = scroller.getBoundingClientRect().left + scroller.clientLeft;
  const right = left + scroller.clientWidth;
  if (caret.left < left) scroller.scrollLeft -= left + CARET_MARGIN_PX - caret.left;
  if (caret.left > right) scroller.scrollLeft += caret.left + CARET_MARGIN_PX - right;
}
