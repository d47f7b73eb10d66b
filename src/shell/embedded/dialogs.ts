import type { Protocol } from 'devtools-protocol';
import type { EmbeddedEvent, ScriptDialog } from '#shared/desktop/embedded';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { Occurrence } from './occurrence.ts';

interface PageDialogsDeps {
  session: DevToolsSession;
  emit(event: EmbeddedEvent): void;
  isVisible(): boolean;
  /** Whether the agent acts while the window is minimized. */
  isUnwatched(): Promise<boolean>;
  /** Whether the page may be left without asking, although it would lose changes. */
  mayLoseChanges(): boolean;
  /** The user stays on the page. */
  onStay(): void;
  /** The user gives up their changes. */
  onLeave(): void;
}

/** Keeps an endless loop of alerts in a hidden page from using a whole processor. */
const UNSEEN_ALERT_MS = 300;
/** Leaving for this address runs the page's checks. It is never loaded. */
export const NOWHERE = 'https://nowhere.invalid/';

/** Shows a page's dialogs to the user, which a headless browser can't do. */
export class PageDialogs {
  readonly #deps: PageDialogsDeps;
  readonly #opened = new Occurrence();
  #open: ScriptDialog | undefined;
  #unseen: NodeJS.Timeout | undefined;
  #unseenAlerts: string[] = [];
  #check: { hasChanges: boolean } | undefined;
  /** Receives the answer to our own question. */
  #decide: ((mayLeave: boolean) => void) | undefined;

  constructor(deps: PageDialogsDeps) {
    this.#deps = deps;
    const { session, emit, onStay, onLeave } = deps;
    session.on('Page.javascriptDialogOpening', (event) => this.#handle(event));
    session.on('Page.javascriptDialogClosed', ({ result }) => {
      clearTimeout(this.#unseen);
      const closed = this.#open;
      this.#open = undefined;
      if (!closed) return;
      emit({ type: 'dialog-closed' });
      if (closed.kind !== 'beforeunload') return;
      if (result) onLeave();
      else onStay();
    });
  }

  /** The dialog that waits for the user. */
  get open(): ScriptDialog | undefined {
    return this.#open;
  }

  takeUnseenAlerts(): string[] {
    const alerts = this.#unseenAlerts;
    this.#unseenAlerts = [];
    return alerts;
  }

  next(): Promise<void> {
    return this.#opened.next();
  }

  /** Asks the user whether to leave a page that doesn't ask by itself. */
  askToLeave(): Promise<boolean> {
    this.#open = { kind: 'beforeunload', message: '', defaultText: '' };
    this.#deps.emit({ type: 'dialog', ...this.#open });
    this.#opened.happen();
    return new Promise((resolve) => (this.#decide = resolve));
  }

  /** Closes our own question. */
  decide(mayLeave: boolean): void {
    if (!this.#decide) return;
    this.#open = undefined;
    this.#deps.emit({ type: 'dialog-closed' });
    this.#decide(mayLeave);
    this.#decide = undefined;
  }

  async answer(isAccepted: boolean, text?: string): Promise<void> {
    if (this.#decide) return this.decide(isAccepted);
    await this.#deps.session.send('Page.handleJavaScriptDialog', { accept: isAccepted, promptText: text });
  }

  /** Asks the page whether leaving it would lose changes, as a navigation does. */
  async checkChanges(): Promise<boolean> {
    // A page that is stopped can't be asked.
    if (this.#open) return true;
    const check = { hasChanges: false };
    this.#check = check;
    await this.#deps.session.send('Page.navigate', { url: NOWHERE }).catch(() => undefined);
    this.#check = undefined;
    return check.hasChanges;
  }

  #handle({ type, message, defaultPrompt = '' }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    const { emit, isVisible, mayLoseChanges } = this.#deps;
    const answer = (isAccepted: boolean) => void this.answer(isAccepted).catch(() => undefined);
    if (type === 'beforeunload' && this.#check) {
      this.#check.hasChanges = true;
      return answer(false);
    }
    if (type === 'beforeunload' && mayLoseChanges()) return answer(true);
    this.#open = { kind: type, message, defaultText: defaultPrompt };
    this.#opened.happen();
    if (type === 'alert' && !isVisible()) return this.#closeUnseen(message);
    emit({ type: 'dialog', ...this.#open });
    if (type === 'alert') this.#closeIfUnwatched(this.#open).catch(() => undefined);
  }

  async #closeIfUnwatched(alert: ScriptDialog): Promise<void> {
    if ((await this.#deps.isUnwatched()) && this.#open === alert) this.#closeUnseen(alert.message);
  }

  /** Nobody can read the alert, and it would stop the page. */
  #closeUnseen(message: string): void {
    this.#unseenAlerts = [...this.#unseenAlerts, message.slice(0, 200)].slice(-3);
    this.#unseen = setTimeout(() => void this.answer(true).catch(() => undefined), UNSEEN_ALERT_MS);
  }
}
