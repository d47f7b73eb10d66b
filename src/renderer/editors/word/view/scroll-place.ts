import { delay } from '#shared/lib/async';

const RETRY_MS = 50;
const PATIENCE_MS = 3000;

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
