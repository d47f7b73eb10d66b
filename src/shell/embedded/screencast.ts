import type { DevToolsSession } from '../browser/devtools-session.ts';

/** Debounces the resizes that arrive while the user drags the window's edge. */
const SETTLED_MS = 80;
const RETRY_MS = 200;

/** Streams a page's frames as fast as the renderer draws them, and only while the page is visible. */
export class Screencast {
  readonly #session: DevToolsSession;
  readonly #show: (picture: Buffer) => void;
  readonly #hasContent: () => boolean;
  #isVisible = true;
  #id = 0;
  /** Frames not yet acknowledged to the browser. */
  #unacked = 0;
  #settling: NodeJS.Timeout | undefined;
  #retrying: NodeJS.Timeout | undefined;

  constructor(session: DevToolsSession, show: (picture: Buffer) => void, hasContent: () => boolean) {
    this.#session = session;
    this.#show = show;
    this.#hasContent = hasContent;
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (sessionId !== this.#id) this.#unacked = 0;
      this.#id = sessionId;
      this.#unacked += 1;
      if (!this.#send(data)) this.acknowledge();
    });
    void session.closed.then(() => (this.#isVisible = false));
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }

  /** The browser rejects this during a navigation. */
  async start(): Promise<void> {
    await this.#session.send('Page.startScreencast', { format: 'png' });
  }

  setVisible(isVisible: boolean): void {
    if (isVisible === this.#isVisible) return;
    this.#isVisible = isVisible;
    this.#restart();
  }

  acknowledge(): void {
    if (this.#unacked === 0) return;
    this.#unacked -= 1;
    this.#session.send('Page.screencastFrameAck', { sessionId: this.#id }).catch(() => undefined);
  }

  /** Sends a screenshot, because the screencast can miss a resize or the last change of a static page. */
  showSettled(): void {
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => {
      if (!this.#isVisible) return;
      this.#session.send('Page.captureScreenshot', { format: 'png' }).then(
        ({ data }) => this.#send(data),
        () => undefined,
      );
    }, SETTLED_MS);
  }

  #restart(): void {
    clearTimeout(this.#retrying);
    this.#session.send('Page.stopScreencast').catch(() => undefined);
    if (!this.#isVisible) return;
    this.start().then(
      () => this.showSettled(),
      () => (this.#retrying = setTimeout(() => this.#restart(), RETRY_MS).unref()),
    );
  }

  #send(data: string): boolean {
    const isWanted = this.#isVisible && this.#hasContent();
    if (isWanted) this.#show(Buffer.from(data, 'base64'));
    return isWanted;
  }
}
