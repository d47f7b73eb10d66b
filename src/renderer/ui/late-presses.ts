/** What does something when it is pressed. A press on anything else only moves the caret or selects text. */
const CONTROLS = 'a, button, summary, label, select, input, [role="menuitem"], [role="option"]';
const PRESS_KEYS = new Set(['Enter', ' ', 'Escape', 'Delete']);
/** How soon and how near a press follows if it continues the last ones. That is longer than a double-click may take. */
const SAME_HAND = { ms: 700, pixels: 5 };

/** What a press would act on, and what it would do there as far as the user can tell. */
function aimOf({ target }: Event): unknown[] {
  if (!(target instanceof Element)) return [];
  // A dialog or a menu is a layer over the page, which a press beside it closes.
  const layer = [...document.body.children].find((child) => child.contains(target));
  const found = target.closest<HTMLElement>(CONTROLS);
  if (!found) return [layer];
  const control = found instanceof HTMLLabelElement ? (found.control ?? found) : found;
  if (control.dataset.once !== undefined) return [Symbol('once')];
  if (control.dataset.series) return [layer, control.dataset.series];
  const { ariaHasPopup, ariaExpanded, ariaPressed, ariaChecked, ariaLabel, textContent } = control;
  // A switch may be meant to be flicked twice. The button of a menu would close it again.
  if (!ariaHasPopup && (ariaExpanded ?? ariaPressed ?? ariaChecked)) return [layer, control];
  return [layer, control, (ariaLabel ?? textContent).replace(/\d+/g, ''), ariaExpanded];
}

const isSame = (a: unknown[], b: unknown[]) => a.length === b.length && a.every((part, index) => part === b[index]);

const isSameHand = (one: PointerEvent, two: PointerEvent) =>
  two.timeStamp - one.timeStamp < SAME_HAND.ms &&
  Math.hypot(two.screenX - one.screenX, two.screenY - one.screenY) < SAME_HAND.pixels;

function drop(event: Event): void {
  event.stopImmediatePropagation();
  event.preventDefault();
}

/**
 * The later ones of several quick clicks, and a key that is held down, belong to what was there when the hand began.
 * They don't answer a question that has just opened, close it by a press beside it, undo what the first click has done,
 * or press the control that has taken the first one's place. Controls with the same `data-series` are meant to be
 * pressed in quick succession, though each press puts the next one in its place. On a control with `data-once`, quick
 * clicks count as one. Returns a function that stops this.
 */
export function ignoreLatePresses(): () => void {
  let lastPress: PointerEvent | undefined;
  /** The aim of the first of several quick clicks. */
  let firstAim: unknown[] = [];
  let formerAim: unknown[] | undefined;
  let isQuick = false;
  /** Whether the current click continues others, as the browser sees it. */
  let isRepeated = false;
  let keyTarget: EventTarget | null = null;

  function onPointerDown(event: PointerEvent): void {
    const aim = aimOf(event);
    isQuick = lastPress !== undefined && isSameHand(lastPress, event);
    lastPress = event;
    formerAim = isQuick ? undefined : firstAim;
    if (!isQuick) firstAim = aim;
    // Not prevented, which would suppress the events that count the clicks.
    else if (!isSame(firstAim, aim)) event.stopImmediatePropagation();
  }

  function onMouse(event: MouseEvent): void {
    // A key or the program has pressed the control.
    if (event.detail === 0) return;
    if (event.type === 'mousedown') {
      // The browser counts up to three, and then begins again.
      isRepeated = event.detail > 1 || (isRepeated && isQuick);
      // The user may have set a longer double-click time.
      if (isRepeated) firstAim = formerAim ?? firstAim;
    }
    if (isRepeated && !isSame(firstAim, aimOf(event))) drop(event);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!event.repeat) keyTarget = event.target;
    else if (PRESS_KEYS.has(event.key) && event.target !== keyTarget) drop(event);
  }

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  addEventListener('pointerdown', onPointerDown, options);
  for (const type of ['mousedown', 'click', 'dblclick'] as const) addEventListener(type, onMouse, options);
  addEventListener('keydown', onKeyDown, options);
  return () => listening.abort();
}
