import { type ProxyAccess, answerProxy } from '../browser/proxy.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import type { Page, Pages } from './pages.ts';
import { ShellWindow } from './shell-window.ts';

const WIDTH = 660;
const HEIGHT = 690;

export interface SignInPage {
  url: string;
  callback: string;
  signal: AbortSignal;
  /** Another proxy than the browser's own. */
  detour?: BrowserProxy;
  /** What the proxy may ask for. */
  proxyAccess(): Promise<ProxyAccess | undefined>;
}

/** Shows an authorisation page; answers the callback address that it led to, or null when it was closed before. */
export async function showSignIn(
  { pages, window }: { pages: Pages; window: ShellWindow },
  { url, callback, signal, detour, proxyAccess }: SignInPage,
): Promise<string | null> {
  const popup = await pages.openPopup(detour);
  const close = () => pages.close(popup);
  signal.addEventListener('abort', close);
  if (signal.aborted) close();
  const closed = popup.session.closed.then(() => null);
  const reached = async () => {
    await centre(new ShellWindow(Promise.resolve(popup)), window);
    answerProxy(popup.session, proxyAccess);
    return waitForCallback(popup, url, callback);
  };
  try {
    // What is said to a window fails only when it has been closed.
    return await Promise.race([reached().catch(() => closed), closed]);
  } finally {
    signal.removeEventListener('abort', close);
    close();
  }
}

async function centre(popup: ShellWindow, window: ShellWindow): Promise<void> {
  const { x, y, width, height } = (await window.getPlacement()).bounds;
  await popup.setBounds({
    x: Math.round(x + (width - WIDTH) / 2),
    y: Math.round(y + (height - HEIGHT) / 2),
    width: WIDTH,
    height: HEIGHT,
  });
}

/** Nobody listens at the callback address: the browser hands the request to us instead. */
async function waitForCallback({ session }: Page, url: string, callback: string): Promise<string> {
  const reached = new Promise<string>((resolve) => {
    session.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (request.url.startsWith(`${callback}?`)) resolve(request.url);
      else session.send('Fetch.continueRequest', { requestId }).catch(() => undefined);
    });
  });
  // The browser tells what a proxy asks for only where it hands us the request as well.
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true });
  await session.send('Runtime.runIfWaitingForDebugger');
  // Its answer would wait for a callback that is reached without a click.
  session.send('Page.navigate', { url }).catch(() => undefined);
  return reached;
}
