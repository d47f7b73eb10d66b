import { ZarnError, errorMessage } from '#shared/lib/errors';
import { type BrowserOptions, startBrowser } from '../browser/start-browser.ts';
import type { Platform } from '../platform.ts';
import { type MainPageOptions, prepareMainPage } from './main-page.ts';
import { Pages } from './pages.ts';

/** The browser from the window's opening to its closing. */
export interface WindowBrowser {
  pages: Pages;
  pid: number | undefined;
  /** The proxy that it was started with. */
  proxy: BrowserOptions['proxy'];
  /** Resolves once the page may load; rejects if the window fails to open. */
  opened: Promise<void>;
  /** Resolves when the window closes; rejects if it fails to open. */
  closed: Promise<void>;
  end(): Promise<unknown>;
}

/** Without a timeout, a hung browser would also block every later launch. */
const OPEN_TIMEOUT_MS = 60_000;

/** The policy keeps Edge from opening the DevTools pipe. */
const WINDOW_FAILED =
  '窗口未能打开。如果这台电脑由公司管理，请确认浏览器策略 RemoteDebuggingAllowed 没有禁止远程调试。';

export function startWindowBrowser(platform: Platform, options: BrowserOptions, page: MainPageOptions): WindowBrowser {
  const browser = startBrowser(platform, options);
  const pages = new Pages(browser.pipe, page.openExternal);
  const prepare = async () => {
    const limit = setTimeout(() => void browser.end(), OPEN_TIMEOUT_MS);
    try {
      await prepareMainPage(pages.main, page);
    } catch (error) {
      const stderrTail = await browser.end();
      const text = `${WINDOW_FAILED}\n${errorMessage(error)} ${stderrTail}`;
      throw new ZarnError(text, 'WINDOW_FAILED', { cause: error });
    } finally {
      clearTimeout(limit);
    }
  };
  const opened = prepare();
  const closed = opened.then(async () => (await pages.main).session.closed);
  return { pages, pid: browser.pid, proxy: options.proxy, opened, closed, end: browser.end };
}
