const RETRY_MS = 50;
const PATIENCE_MS = 3000;

const scrollerOf = (canvas: HTMLElement) => canvas.querySelector('.docx-editor__scroll-container');

export const readScrollPlace = (canvas: HTMLElement) => scrollerOf(canvas)?.scrollTop ?? 0;

/** The pages of a new editor grow while it lays them out, so this tries until they are long enough. */
export function returnToScrollPlace(canvas: HTMLElement, top: number): void {
  if (top === 0) return;
  const end = performance.now() + PATIENCE_MS;
  let reached = 0;
  const timer = setInterval(() => {
    const scroller = scrollerOf(canvas);
    const hasUserScrolled = scroller && scroller.scrollTop < reached;
    if (scroller && !hasUserScrolled) {
      scroller.scrollTop = top;
      reached = scroller.scrollTop;
    }
    if (hasUserScrolled || reached >= top - 1 || performance.now() > end) clearInterval(timer);
  }, RETRY_MS);
}
