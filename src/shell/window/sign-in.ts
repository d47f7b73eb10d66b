import { type ProxyCredentials, handleProxyAuth } from '../browser/proxy.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import type { Page, Pages } from './pages.ts';
import { ShellWindow } from './shell-window.ts';

export interface SignInPage {
  url: string;
  callback: string;
  signal: AbortSignal;
  /** Runs in every document of the popup. */
  script: string;
  /** Positions the popup before it loads the page. */
  place?(popup: ShellWindow): Promise<void>;
  /** Used instead of the proxy that the browser was started with. */
  proxyOverride?: BrowserProxy;
  proxyCredentials(): Promise<ProxyCredentials | undefined>;
  /** Called with the address of each document that the popup loads. */
  onVisit(url: string): void;
}

/** Shows an authorization page. Resolves with the callback URL that it redirects to, or null if it is closed first. */
export async function showSignIn(
  pages: Pages,
  { url, callback, signal, script, place, proxyOverride, proxyCredentials, onVisit }: SignInPage,
): Promise<string | null> {
  const popup = await pages.openPopup(proxyOverride);
  const close = () => pages.close(popup);
  signal.addEventListener('abort', close);
  if (signal.aborted) close();
  const closed = popup.session.closed.then(() => null);
  const reached = async () => {
    await place?.(new ShellWindow(async () => popup));
    await popup.session.send('Page.addScriptToEvaluateOnNewDocument', { source: script });
    handleProxyAuth(popup.session, proxyCredentials);
    return waitForCallback(popup, { url, callback, onVisit });
  };
  try {
    // Commands to the popup fail only when it has been closed.
    return await Promise.race([reached().catch(() => closed), closed]);
  } finally {
    signal.removeEventListener('abort', close);
    close();
  }
}

/** No server listens at the callback URL; the request is intercepted in the browser. */
async function waitForCallback(
  { session }: Page,
  { url, callback, onVisit }: Pick<SignInPage, 'url' | 'callback' | 'onVisit'>,
): Promise<string> {
  const reached = new Promise<string>((resolve) => {
    session.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (withoutQuery(request.url) === withoutQuery(callback)) return resolve(request.url);
      onVisit(request.url);
      session.send('Fetch.continueRequest', { requestId }).catch(() => undefined);
    });
  });
  // The browser reports proxy auth challenges only for intercepted requests.
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true });
  await session.send('Runtime.runIfWaitingForDebugger');
  // Not awaited: it would never resolve if the page redirects straight to the callback.
  session.send('Page.navigate', { url }).catch(() => undefined);
  return reached;
}

/** Writes the loopback host in one way, because the authorization server may redirect to either of its names. */
function withoutQuery(address: string): string {
  return address.replace(/\?.*$/, '').replace('//localhost:', '//127.0.0.1:');
}
