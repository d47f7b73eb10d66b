import type { EmbeddedCommand, KeyInput, MouseInput } from '#shared/desktop/embedded';
import { shortcutKey } from '#shared/lib/shortcut-key';

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
const LINE_PX = 40;
/** The fraction of the remaining distance scrolled per frame. */
const SCROLL_SHARE = 0.25;

interface Modifiers {
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}

function modifierBits({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);
}

export function toMouseInput(
  event: MouseEvent,
  surface: Element,
  action: MouseInput['action'],
): EmbeddedCommand & { type: 'mouse' } {
  const { left, top } = surface.getBoundingClientRect();
  // A move selects text or drags a scroll bar only if it names the held button.
  const held = action === 'mouseMoved' && event.buttons === 1 ? 'left' : 'none';
  return {
    type: 'mouse',
    action,
    x: event.clientX - left,
    y: event.clientY - top,
    button: action === 'mousePressed' || action === 'mouseReleased' ? (BUTTONS[event.button] ?? 'none') : held,
    buttons: event.buttons,
    clickCount: action === 'mouseMoved' ? 0 : event.detail,
    modifiers: modifierBits(event),
    deltaX: 0,
    deltaY: 0,
  };
}

/** Turns discrete wheel steps into smooth scrolling. */
export function createScroller(send: (command: EmbeddedCommand) => void) {
  let latest: MouseInput | undefined;
  let [left, down] = [0, 0];
  let frame = 0;

  const step = (rest: number) => (Math.abs(rest) < 4 ? rest : Math.round(rest * SCROLL_SHARE) || Math.sign(rest));
  const scroll = () => {
    const [deltaX, deltaY] = [step(left), step(down)];
    left -= deltaX;
    down -= deltaY;
    if (latest) send({ type: 'mouse', ...latest, deltaX, deltaY });
    frame = left || down ? requestAnimationFrame(scroll) : 0;
  };

  return {
    turn(event: WheelEvent, surface: Element) {
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_PX : 1;
      latest = toMouseInput(event, surface, 'mouseWheel');
      left += event.deltaX * unit;
      down += event.deltaY * unit;
      frame ||= requestAnimationFrame(scroll);
    },
    stop: () => cancelAnimationFrame(frame),
  };
}

/** Excludes AltGr, which some layouts use to type characters. */
function isShortcutKey(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
}

/** With Shift, the browser pastes plain text. */
function isPasteKey(event: KeyboardEvent): boolean {
  if (event.key === 'Insert') return event.shiftKey && !isShortcutKey(event);
  return shortcutKey(event) === 'v' && isShortcutKey(event) && !event.altKey;
}

/** Returns undefined for keys that the IME handles, and for those that cause a "paste" event. */
export function toKeyInput(event: KeyboardEvent): (KeyInput & { type: 'key' }) | undefined {
  const { key, code, keyCode, location, repeat } = event;
  if (event.isComposing || key === 'Process' || key === 'Dead' || key === 'Unidentified') return undefined;
  if (isPasteKey(event)) return undefined;
  const isShortcut = isShortcutKey(event);
  const written = key === 'Enter' ? '\r' : [...key].length === 1 && !isShortcut ? key : '';
  return {
    type: 'key',
    action: event.type === 'keyup' ? 'keyUp' : 'keyDown',
    key,
    code,
    keyCode,
    location,
    isRepeated: repeat,
    modifiers: modifierBits(event),
    text: event.type === 'keyup' ? '' : written,
  };
}
