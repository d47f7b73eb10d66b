import { findText, type FoundText, markFoundText } from '../../ui/found-text.ts';

const TURN_FOCUS_TOLERANCE_PX = 4;
const TURN_FOCUS_STABLE_FRAMES = 6;
const TURN_FOCUS_MAX_MS = 1500;
const HIGHLIGHT_CLASS = 'chat-turn-focus';
const HIGHLIGHT_MS = 2600;

interface FocusTarget {
  turn: Element;
  isQuestion: boolean;
  /** What to show of the message. Otherwise the whole turn is centred. */
  found?: FoundText;
  stopFollowing(): void;
}

/**
 * Highlights a turn and keeps it centred while the turns around it are rendered and change their heights. Opens what is
 * folded if the found text isn't drawn. Returns a function that cancels the scrolling.
 */
export function focusTurn(
  list: HTMLElement,
  { turn, isQuestion, found, stopFollowing }: FocusTarget,
  onDone: () => void,
): () => void {
  const places = isQuestion ? '[data-testid="chat-user"]' : '[data-testid="chat-answer"], [data-testid="file-card"]';
  const texts = turn.querySelectorAll.bind(turn, places);
  const folds = isQuestion
    ? '[data-testid="chat-user"] [aria-expanded="false"]'
    : '[data-testid="chat-headline"][aria-expanded="false"]';
  let deadline = performance.now() + TURN_FOCUS_MAX_MS;
  let stableFrames = 0;
  let lastPosition = '';
  /** Where the found text is looked for: where it is expected, there after unfolding, and then anywhere in the message. */
  let attempt: 'drawn' | 'folded' | 'anywhere' = 'drawn';
  let range: Range | undefined;
  let frame: number | undefined = requestAnimationFrame(step);
  turn.classList.add(HIGHLIGHT_CLASS);

  function step(): void {
    // While a turn streams, a scroll event from before may resume following, which would scroll back to the end.
    stopFollowing();
    // The text may be drawn later, or again.
    if (found && !range?.toString()) {
      range = findText(texts(), found, attempt === 'anywhere');
      // In a wide table, it may also be beside the visible part.
      range?.startContainer.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      if (range) markFoundText(range, texts(), found);
    }
    const isCentred = centre();
    const position = `${list.scrollTop}/${list.scrollHeight}`;
    stableFrames = position === lastPosition ? stableFrames + 1 : 0;
    lastPosition = position;
    const isMissing = found && !range && attempt !== 'anywhere';
    // A turn at either end of the list can never be centred.
    const isAtRest =
      (stableFrames >= TURN_FOCUS_STABLE_FRAMES && (isCentred || isMissing)) || performance.now() >= deadline;
    if (!turn.isConnected || (isAtRest && !isMissing)) {
      stop();
      return onDone();
    }
    if (isAtRest) tryNext();
    frame = requestAnimationFrame(step);
  }

  function tryNext(): void {
    if (attempt === 'drawn') for (const fold of turn.querySelectorAll<HTMLElement>(folds)) fold.click();
    attempt = attempt === 'drawn' ? 'folded' : 'anywhere';
    stableFrames = 0;
    deadline = performance.now() + TURN_FOCUS_MAX_MS;
  }

  /** Returns false if it had to scroll. */
  function centre(): boolean {
    // Centring a turn that is taller than the list would push its question out of view.
    const question =
      isQuestion && turn.clientHeight > list.clientHeight && turn.querySelector('[data-testid="chat-user"]');
    const box = (range ?? (question || turn)).getBoundingClientRect();
    const offset = middle(box) - middle(list.getBoundingClientRect());
    const isCentred = Math.abs(offset) <= TURN_FOCUS_TOLERANCE_PX;
    if (!isCentred) list.scrollBy({ top: offset });
    return isCentred;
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
