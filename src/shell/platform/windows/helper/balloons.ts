import { cutText } from '#shared/lib/cut-text';
import type { DesktopNotification } from '../../presence.ts';
import type { BalloonTexts } from '../native/tray-icon.ts';

/** The space that Windows has for a text, including the zero at its end. */
const [MAX_TITLE, MAX_TEXT] = [64, 256];

/**
 * Shows notifications one after another. Windows doesn't say which one was clicked, so only one at a time is in its
 * hands.
 */
export class Balloons {
  readonly #show: (texts: BalloonTexts) => void;
  readonly #waiting: DesktopNotification[] = [];
  #isShown = false;
  /** The key of the notification that a click belongs to. Its balloon may have moved to the notification centre. */
  clickKey = '';

  constructor(show: (texts: BalloonTexts) => void) {
    this.#show = show;
  }

  add(notification: DesktopNotification): void {
    this.#waiting.push(notification);
    if (!this.#isShown) this.next();
  }

  clear(): void {
    this.#waiting.length = 0;
    // Windows takes the shown balloon back for one without texts.
    if (this.#isShown) this.#show({ title: '', text: '' });
  }

  /** Call when the shown balloon has gone. */
  next(): void {
    const notification = this.#waiting.shift();
    this.#isShown = notification !== undefined;
    if (!notification) return;
    this.clickKey = notification.key;
    this.#show(balloonTexts(notification));
  }
}

/** Windows shows no balloon without a text, so a title alone becomes the text. */
export function balloonTexts({ title, body }: DesktopNotification): BalloonTexts {
  return body ? { title: fit(title, MAX_TITLE), text: fit(body, MAX_TEXT) } : { title: '', text: fit(title, MAX_TEXT) };
}

function fit(text: string, space: number): string {
  return text.length < space ? text : `${cutText(text, space - 2)}…`;
}
