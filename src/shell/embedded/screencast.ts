import type { DevToolsSession } from '../browser/devtools-session.ts';

/** Debounces the resizes that arrive while the user drags the window's edge. */
const SETTLED_MS = 80;
const RETRY_MS = 200;
/** A page is moving after this many frames without a pause. A blinking caret or a restart doesn't get there. */
const MOVING_FRAMES = 5;
const PAUSE_MS = 250;
const STILL = { format: 'png' } as const;
/** Much cheaper to encode, send and decode, but it blurs text a little. */
const MOVING = { format: 'jpeg', quality: 80 } as const;

/** Streams a page's frames as fast as the renderer draws them, and only while the page is visible. */
export class Screencast {
  readonly #session: DevToolsSession;
  readonly #show: (picture: Buffer) => void;
  readonly #hasContent: () => boolean;
  #isVisible = true;
  #id = 0;
  /** Frames not yet acknowledged to the browser. */
  #unacked = 0;
  #framesSincePause = 0;
  #pausing: NodeJS.Timeout | undefined;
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
      if (this.#send(data)) this.#followMotion();
      else this.acknowledge();
    });
    void session.closed.then(() => (this.#isVisible = false));
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }

  /** The browser rejects this during a navigation. */
  async start(): Promise<void> {
    await this.#session.send('Page.startScreencast', this.#isMoving ? MOVING : STILL);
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
      if (!this.#isVisible || this.#isMoving) return;
      this.#session.send('Page.captureScreenshot', STILL).then(
        ({ data }) => this.#send(data),
        () => undefined,
      );
    }, SETTLED_MS);
  }

  get #isMoving(): boolean {
    return this.#framesSincePause >= MOVING_FRAMES;
  }

  /** Changes the format when the page starts to move, and sends a sharp frame when it stops. */
  #followMotion(): void {
    this.#framesSincePause += 1;
    if (this.#framesSincePause === MOVING_FRAMES) this.#restart();
    clearTimeout(this.#pausing);
    this.#pausing = setTimeout(() => {
      const wasMoving = this.#isMoving;
      this.#framesSincePause = 0;
      if (wasMoving) this.#restart();
    }, PAUSE_MS).unref();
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
