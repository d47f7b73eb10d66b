import { isDeepStrictEqual } from 'node:util';
import type { Protocol } from 'devtools-protocol';
import type { DevToolsPipe } from '../browser/devtools-pipe.ts';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { releaseOpener } from '../browser/release-opener.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import { PAGE_HOST, PAGE_URL } from '../page-origin.ts';

export interface Page {
  targetId: string;
  session: DevToolsSession;
}

// Distinguishes our own popups from those opened by links.
const POPUP_URL = 'about:blank#popup';

/** The browser's pages. The first of our own is the main page; later ones are closed unless `openPopup` requested them. */
export class Pages {
  readonly main: Promise<Page>;
  readonly #pipe: DevToolsPipe;
  readonly #openExternal: (url: string) => void;
  #lastOpenedUrl = '';
  #takePopup: ((page: Page) => void) | undefined;
  #proxyOverride: { browserContextId: string; proxy: BrowserProxy } | undefined;

  constructor(pipe: DevToolsPipe, openExternal: (url: string) => void) {
    this.#pipe = pipe;
    this.#openExternal = openExternal;
    this.main = this.#attach();
  }

  /** Whether the browser shows our page but refuses to attach it. */
  async isRefused(): Promise<boolean> {
    const { targetInfos } = await this.#pipe.browser.send('Target.getTargets');
    return targetInfos.some(({ url, attached }) => url.startsWith(PAGE_URL) && !attached);
  }

  /** Opens a blank window that is paused until `Runtime.runIfWaitingForDebugger`. */
  async openPopup(proxyOverride?: BrowserProxy): Promise<Page> {
    const popup = new Promise<Page>((resolve) => {
      this.#takePopup = resolve;
    });
    await (proxyOverride ? this.#openWithProxy(proxyOverride) : this.#openFromMain());
    return popup;
  }

  /** Opened from the main page so that the window has no tab strip. */
  async #openFromMain(): Promise<void> {
    const { session } = await this.main;
    await session.send('Runtime.evaluate', {
      expression: `void window.open('${POPUP_URL}', '', 'popup,noopener')`,
      userGesture: true,
    });
  }

  /** A different proxy needs its own browser context. It is reused so that the user stays signed in. */
  async #openWithProxy(proxy: BrowserProxy): Promise<void> {
    const { browser } = this.#pipe;
    if (!isDeepStrictEqual(proxy, this.#proxyOverride?.proxy)) {
      const settings = { proxyServer: proxy.server, proxyBypassList: proxy.bypassed.join(';') };
      const { browserContextId } = await browser.send('Target.createBrowserContext', settings);
      this.#proxyOverride = { proxy, browserContextId };
    }
    const { browserContextId } = this.#proxyOverride!;
    await browser.send('Target.createTarget', { url: 'about:blank', browserContextId, newWindow: true });
  }

  /** Deletes the cookies of all sites, except our own page, and everything else that these origins have stored. */
  async clearSites(origins: string[]): Promise<void> {
    const { session } = await this.main;
    const { browser } = this.#pipe;
    const browserContextId = this.#proxyOverride?.browserContextId;
    this.#proxyOverride = undefined;
    if (browserContextId) await browser.send('Target.disposeBrowserContext', { browserContextId });
    const { cookies } = await browser.send('Storage.getCookies', {});
    for (const { name, domain, path, partitionKey } of cookies) {
      // One by one, because the browser may exit meanwhile, and our page's cookies must survive that.
      if (domain !== PAGE_HOST) await session.send('Network.deleteCookies', { name, domain, path, partitionKey });
    }
    for (const origin of origins) await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
  }

  close({ targetId }: Page): void {
    // The user may have closed it already.
    this.#pipe.browser.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }

  #attach(): Promise<Page> {
    const { browser } = this.#pipe;
    return new Promise((resolve, reject) => {
      let main: Page | undefined;
      browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        const page = { targetId: targetInfo.targetId, session: this.#pipe.page(sessionId) };
        const isOurs = main ? !targetInfo.url.startsWith('edge:') : targetInfo.url.startsWith(PAGE_URL);
        // Edge opens pages of its own, such as its sign-in window, and may do so before it opens ours.
        if (!isOurs) return resume(page);
        this.#watchLinks(page);
        if (!main) resolve((main = page));
        else if (this.#isPopup(targetInfo, main)) this.#takePopup?.(page);
        else void this.#refuse(page, targetInfo.url);
      });
      void browser.closed.then(() => reject(new Error('the browser ended without a page')));
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(reject);
      const filter = [{ type: 'page' }];
      browser
        .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
        .catch(reject);
    });
  }

  #isPopup({ openerId, browserContextId }: Protocol.Target.TargetInfo, main: Page): boolean {
    if (openerId === undefined) return browserContextId === this.#proxyOverride?.browserContextId;
    return openerId === main.targetId && this.#lastOpenedUrl === POPUP_URL;
  }

  #watchLinks({ session }: Page): void {
    session.on('Page.windowOpen', ({ url }) => {
      this.#lastOpenedUrl = url;
      if (url !== POPUP_URL) this.#openExternal(url);
    });
    session.send('Page.enable').catch(() => undefined);
  }

  async #refuse(page: Page, url: string): Promise<void> {
    // Links can also be opened from the browser's context menu.
    if (/^https?:/i.test(url)) this.#openExternal(url);
    await releaseOpener(page.session);
    this.close(page);
  }
}

function resume({ session }: Page): void {
  session.send('Runtime.runIfWaitingForDebugger').catch(() => undefined);
}
