import type { Protocol } from 'devtools-protocol';
import type { EmbeddedEvent, ScriptDialog } from '#shared/desktop/embedded';
import { withTimeout } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { Occurrence } from './occurrence.ts';

interface PageDialogsDeps {
  session: DevToolsSession;
  emit(event: EmbeddedEvent): void;
  isVisible(): boolean;
  /** Whether the agent acted last, and not the user. */
  isAgentsTurn(): boolean;
  /** Whether the page may be left without asking, although it would lose changes. */
  mayLoseChanges(): boolean;
  /** The user stays on the page. */
  onStay(): void;
  /** The user gives up their changes. */
  onLeave(): void;
}

/** Keeps an endless loop of alerts in a hidden page from using a whole processor. */
const UNSEEN_ALERT_MS = 300;
/** Enough to read a short text. */
const READ_ALERT_MS = 3000;
/** Leaving for this address runs the page's checks. It is never loaded. */
export const NOWHERE = 'https://nowhere.invalid/';

/** Shows a page's dialogs to the user, which a headless browser can't do. */
export class PageDialogs {
  readonly #deps: PageDialogsDeps;
  readonly #opened = new Occurrence();
  #open: ScriptDialog | undefined;
  readonly #closed = new Occurrence();
  /** Runs while an alert is about to close by itself. */
  #closing: NodeJS.Timeout | undefined;
  #passedAlerts: string[] = [];
  #check: { hasChanges: boolean } | undefined;
  /** Receives the answer to our own question. */
  #decide: ((mayLeave: boolean) => void) | undefined;

  constructor(deps: PageDialogsDeps) {
    this.#deps = deps;
    const { session, emit, onStay, onLeave } = deps;
    session.on('Page.javascriptDialogOpening', (event) => this.#handle(event));
    session.on('Page.javascriptDialogClosed', ({ result }) => {
      clearTimeout(this.#closing);
      const closed = this.#open;
      this.#open = this.#closing = undefined;
      this.#closed.happen();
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

  takePassedAlerts(): string[] {
    const alerts = this.#passedAlerts;
    this.#passedAlerts = [];
    return alerts;
  }

  /** See `GuestPage.passAlert`. */
  async passAlert(): Promise<void> {
    if (this.#open?.kind !== 'alert') return;
    if (!this.#closing && this.#deps.isAgentsTurn()) this.#closeSoon(this.#open.message, READ_ALERT_MS);
    if (this.#closing) await withTimeout(this.#closed.next(), 2 * READ_ALERT_MS, () => undefined);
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
    // Nobody can read it, and it would stop the page.
    if (type === 'alert' && !isVisible()) return this.#closeSoon(message, UNSEEN_ALERT_MS);
    emit({ type: 'dialog', ...this.#open });
  }

  #closeSoon(message: string, ms: number): void {
    this.#passedAlerts = [...this.#passedAlerts, message.slice(0, 200)].slice(-3);
    this.#closing = setTimeout(() => void this.answer(true).catch(() => undefined), ms);
  }
}
