const TURN_FOCUS_TOLERANCE_PX = 4;
const TURN_FOCUS_STABLE_FRAMES = 6;
/** A turn at either end of the list can never be centred, so the attempt is limited. */
const TURN_FOCUS_MAX_FRAMES = 45;
const TURN_FOCUS_MAX_MS = 1500;
const HIGHLIGHT_CLASS = 'chat-turn-focus';
const HIGHLIGHT_MS = 2600;

/**
 * Highlights a turn and keeps it centred while the turns around it are rendered and change their heights. Returns a
 * function that cancels the scrolling.
 */
export function focusTurn(list: HTMLElement, turn: Element, isQuestion: boolean, onDone: () => void): () => void {
  const deadline = performance.now() + TURN_FOCUS_MAX_MS;
  let frames = 0;
  let stableFrames = 0;
  let lastScrollHeight = -1;
  let frame: number | undefined = requestAnimationFrame(step);
  turn.classList.add(HIGHLIGHT_CLASS);

  function step(): void {
    // Centring a turn that is taller than the list would push its question out of view.
    const question =
      isQuestion && turn.clientHeight > list.clientHeight && turn.querySelector('[data-testid="chat-user"]');
    const target = question || turn;
    const box = target.getBoundingClientRect();
    const offset = middle(box) - middle(list.getBoundingClientRect());
    const isCentered = box.height > 0 && Math.abs(offset) <= TURN_FOCUS_TOLERANCE_PX;
    stableFrames = isCentered && list.scrollHeight === lastScrollHeight ? stableFrames + 1 : 0;
    lastScrollHeight = list.scrollHeight;
    // Scroll before checking the limits, since a busy window may get only one frame.
    if (!isCentered) target.scrollIntoView({ block: 'center' });
    const isOver = ++frames >= TURN_FOCUS_MAX_FRAMES || performance.now() >= deadline || !turn.isConnected;
    if (stableFrames < TURN_FOCUS_STABLE_FRAMES && !isOver) {
      frame = requestAnimationFrame(step);
    } else {
      stop();
      onDone();
    }
  }

  function stop(): void {
    if (frame === undefined) return;
    cancelAnimationFrame(frame);
    frame = undefined;
    setTimeout(() => turn.classList.remove(HIGHLIGHT_CLASS), HIGHLIGHT_MS);
  }

  return stop;
}

function middle({ top, height }: DOMRect): number {
  return top + height / 2;
}
