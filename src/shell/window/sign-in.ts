import { type ProxyCredentials, handleProxyAuth } from '../browser/proxy.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import type { Page, Pages } from './pages.ts';
import { ShellWindow } from './shell-window.ts';

const WIDTH = 660;
const HEIGHT = 690;

export interface SignInPage {
  url: string;
  callback: string;
  signal: AbortSignal;
  /** Used instead of the proxy that the browser was started with. */
  proxyOverride?: BrowserProxy;
  proxyCredentials(): Promise<ProxyCredentials | undefined>;
}

/** Shows an authorization page. Resolves with the callback URL that it redirects to, or null if it is closed first. */
export async function showSignIn(
  { pages, window }: { pages: Pages; window: ShellWindow },
  { url, callback, signal, proxyOverride, proxyCredentials }: SignInPage,
): Promise<string | null> {
  const popup = await pages.openPopup(proxyOverride);
  const close = () => pages.close(popup);
  signal.addEventListener('abort', close);
  if (signal.aborted) close();
  const closed = popup.session.closed.then(() => null);
  const reached = async () => {
    await center(new ShellWindow(Promise.resolve(popup)), window);
    handleProxyAuth(popup.session, proxyCredentials);
    return waitForCallback(popup, url, callback);
  };
  try {
    // Commands to the popup fail only when it has been closed.
    return await Promise.race([reached().catch(() => closed), closed]);
  } finally {
    signal.removeEventListener('abort', close);
    close();
  }
}

async function center(popup: ShellWindow, window: ShellWindow): Promise<void> {
  const { x, y, width, height } = (await window.getPlacement()).bounds;
  await popup.setBounds({
    x: Math.round(x + (width - WIDTH) / 2),
    y: Math.round(y + (height - HEIGHT) / 2),
    width: WIDTH,
    height: HEIGHT,
  });
}

/** No server listens at the callback URL; the request is intercepted in the browser. */
async function waitForCallback({ session }: Page, url: string, callback: string): Promise<string> {
  const reached = new Promise<string>((resolve) => {
    session.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (request.url.startsWith(`${callback}?`)) resolve(request.url);
      else session.send('Fetch.continueRequest', { requestId }).catch(() => undefined);
    });
  });
  // The browser reports proxy auth challenges only for intercepted requests.
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true });
  await session.send('Runtime.runIfWaitingForDebugger');
  // Not awaited: it would never resolve if the page redirects straight to the callback.
  session.send('Page.navigate', { url }).catch(() => undefined);
  return reached;
}
