import type { DevToolsPipe } from '../browser/devtools-pipe.ts';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { releaseOpener } from '../browser/release-opener.ts';

export interface Target {
  targetId: string;
  session: DevToolsSession;
  close(): Promise<void>;
  /** Returns the session of a frame that was attached to this page's session. */
  frame(sessionId: string): DevToolsSession;
  /** Takes over a window that this page has opened, which is still paused. By default it is closed. */
  onPopup?(popup: Target): void;
}

/** The pages of a headless browser. Only pages opened through this class are allowed. */
export class Targets {
  readonly browser: DevToolsSession;
  readonly #pipe: DevToolsPipe;
  readonly #sessionIds = new Map<string, string>();
  readonly #open = new Map<string, Target>();
  #userAgent = '';

  constructor(pipe: DevToolsPipe) {
    this.#pipe = pipe;
    this.browser = pipe.browser;
  }

  async watch(): Promise<void> {
    this.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, openerId } = targetInfo;
      if (!openerId) return void this.#sessionIds.set(targetId, sessionId);
      const popup = this.#target(targetId, sessionId);
      const opener = this.#open.get(openerId);
      if (opener?.onPopup) opener.onPopup(popup);
      // Close popups, which would be invisible.
      else void releaseOpener(popup.session).then(popup.close);
    });
    const filter = [{ type: 'page' }];
    const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter };
    await this.browser.send('Target.setAutoAttach', options);
    const { userAgent } = await this.browser.send('Browser.getVersion');
    // Many sites block headless browsers.
    this.#userAgent = userAgent.replace('Headless', '');
  }

  /** Opens a blank page that is paused until `Runtime.runIfWaitingForDebugger`. */
  async open(browserContextId: string): Promise<Target> {
    // As a background tab of another page's window, it would be throttled and not drawn.
    const options = { url: 'about:blank', browserContextId, newWindow: true };
    const { targetId } = await this.browser.send('Target.createTarget', options);
    const target = this.#target(targetId, this.#sessionIds.get(targetId)!);
    this.#sessionIds.delete(targetId);
    this.#open.set(targetId, target);
    void target.session.closed.then(() => this.#open.delete(targetId));
    return target;
  }

  /** Opens an empty page of the origin, without any request to its server. */
  async openEmpty(browserContextId: string, origin: string): Promise<Target> {
    const target = await this.open(browserContextId);
    const { session } = target;
    session.on('Fetch.requestPaused', ({ requestId }) => {
      session.send('Fetch.fulfillRequest', { requestId, responseCode: 200 }).catch(() => undefined);
    });
    try {
      await Promise.all([session.send('Fetch.enable', {}), session.send('Runtime.runIfWaitingForDebugger')]);
      await session.send('Page.navigate', { url: `${origin}/` });
      return target;
    } catch (error) {
      await target.close();
      throw error;
    }
  }

  #target(targetId: string, sessionId: string): Target {
    const frame = (id: string) => {
      const session = this.#pipe.page(id);
      session.send('Emulation.setUserAgentOverride', { userAgent: this.#userAgent }).catch(() => undefined);
      return session;
    };
    return { targetId, session: frame(sessionId), frame, close: () => this.#close(targetId) };
  }

  /** Ignores errors because the page may already be closed. */
  async #close(targetId: string): Promise<void> {
    await this.browser.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }
}
