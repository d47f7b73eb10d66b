import type { DevToolsPipe } from '../browser/devtools-pipe.ts';
import type { DevToolsSession } from '../browser/devtools-session.ts';

export interface Page {
  targetId: string;
  session: DevToolsSession;
}

interface AttachedEvent {
  sessionId: string;
  /** The address is still empty when a page has opened this one. */
  targetInfo: { targetId: string; openerId?: string; url: string };
}

// Tells a popup of ours from one that a link has opened.
const POPUP_URL = 'about:blank#popup';

/** The pages of the browser. The first is the window's own; a later one was asked for here, or is closed at once. */
export class Pages {
  readonly main: Promise<Page>;
  readonly #pipe: DevToolsPipe;
  readonly #openExternal: (url: string) => void;
  #lastOpenedUrl = '';
  #takePopup: ((page: Page) => void) | undefined;

  constructor(pipe: DevToolsPipe, openExternal: (url: string) => void) {
    this.#pipe = pipe;
    this.#openExternal = openExternal;
    this.main = this.#attach();
  }

  /** A blank window without tabs, which waits for `Runtime.runIfWaitingForDebugger`. */
  async openPopup(): Promise<Page> {
    const { session } = await this.main;
    const popup = new Promise<Page>((resolve) => {
      this.#takePopup = resolve;
    });
    await session.send('Runtime.evaluate', {
      expression: `void window.open('${POPUP_URL}', '', 'popup,noopener')`,
      userGesture: true,
    });
    return popup;
  }

  close({ targetId }: Page): void {
    // The user may have been quicker.
    this.#pipe.browser.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }

  #attach(): Promise<Page> {
    const { browser } = this.#pipe;
    return new Promise((resolve, reject) => {
      let main: Page | undefined;
      browser.on<AttachedEvent>('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        const page = { targetId: targetInfo.targetId, session: this.#pipe.page(sessionId) };
        this.#watchLinks(page);
        if (!main) resolve((main = page));
        else if (targetInfo.openerId === main.targetId && this.#lastOpenedUrl === POPUP_URL) this.#takePopup?.(page);
        else this.#refuse(page, targetInfo.url);
      });
      browser.closed.then(() => reject(new Error('the browser ended without a page')));
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(reject);
      const filter = [{ type: 'page' }];
      browser
        .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
        .catch(reject);
    });
  }

  #watchLinks({ session }: Page): void {
    session.on<{ url: string }>('Page.windowOpen', ({ url }) => {
      this.#lastOpenedUrl = url;
      if (url !== POPUP_URL) this.#openExternal(url);
    });
    session.send('Page.enable').catch(() => undefined);
  }

  #refuse(page: Page, url: string): void {
    // The browser's own menu opens links too.
    if (/^https?:/i.test(url)) this.#openExternal(url);
    this.close(page);
  }
}
