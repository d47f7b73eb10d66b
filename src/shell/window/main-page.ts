import { PAGE_ORIGIN, PAGE_URL } from '../page-origin.ts';
import type { Page } from './pages.ts';

const CRASH_PAUSE_MS = 60_000;

export interface MainPageOptions {
  /** Runs in every document before the page's own scripts. */
  script: string;
  openExternal(url: string): void;
  onCrash(): void;
  /** Called when the page is reloaded or replaced and has lost its state. */
  onGone(): void;
  /** Called with the fragment of each URL that the page shows. */
  onFragment(fragment: string): void;
  /** Called when the page has kept the window from closing. */
  onCloseRefused(): void;
}

/** Injects the bridge into the page and prevents navigation away from it. */
export async function prepareMainPage(page: Promise<Page>, options: MainPageOptions): Promise<void> {
  const { targetId, session } = await page;
  session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const stays = frameId !== targetId || isOwnPage(request.url);
    if (!stays && !request.url.startsWith(PAGE_URL)) options.openExternal(request.url);
    const decision = stays
      ? session.send('Fetch.continueRequest', { requestId })
      : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    // The page may have cancelled the request.
    decision.catch(() => undefined);
  });

  let fragment = '';
  let crashedAt = -Infinity;
  const reopen = (place = '') => void session.send('Page.navigate', { url: PAGE_URL + place }).catch(() => undefined);
  // Navigating to a blank page makes no request that could be blocked.
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return;
    options.onGone();
    if (!frame.unreachableUrl && !isOwnPage(frame.url)) reopen();
  });
  session.on('Inspector.targetCrashed', () => {
    options.onCrash();
    // What the page showed may have crashed it.
    const isRepeated = performance.now() - crashedAt < CRASH_PAUSE_MS;
    crashedAt = performance.now();
    reopen(isRepeated ? '' : fragment);
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== targetId) return;
    fragment = new URL(url).hash;
    options.onFragment(fragment);
  });
  answerUnloadQuestions({ targetId, session }, options.onCloseRefused);

  const permission = { name: 'clipboard-read' };
  await Promise.all([
    // Otherwise the browser asks at the first paste into a table, and that paste is lost.
    session
      .send('Browser.setPermission', { permission, setting: 'granted', origin: PAGE_ORIGIN })
      .catch(() => undefined),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: options.script }),
    session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

/** Handles the browser's "Leave site?" at once: a reload goes ahead, and a close is left to the page's own question. */
function answerUnloadQuestions({ targetId, session }: Page, onCloseRefused: () => void): void {
  let isNavigating = false;
  const setNavigating = (frameId: string, value: boolean) => {
    if (frameId === targetId) isNavigating = value;
  };
  session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) =>
    setNavigating(frameId, disposition === 'currentTab'),
  );
  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) =>
    setNavigating(frameId, !/sameDocument/i.test(navigationType)),
  );
  session.on('Page.frameStoppedLoading', ({ frameId }) => setNavigating(frameId, false));
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    session.send('Page.handleJavaScriptDialog', { accept: isNavigating }).catch(() => undefined);
    if (!isNavigating) onCloseRefused();
  });
}

/** Only the query and the fragment may differ. */
function isOwnPage(url: string): boolean {
  return url.split(/[?#]/, 1)[0] === PAGE_URL;
}
