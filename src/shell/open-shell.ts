import { mkdir, readFile } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type { BridgeHandlers, Broadcast, HeldFile } from '#shared/bridge/contract';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import { findBrowser } from './browser/find-browser.ts';
import type { ProxySetting } from './browser/proxy.ts';
import { type BrowserProxy, startBrowser } from './browser/start-browser.ts';
import { EmbeddedBrowser } from './embedded/embedded-browser.ts';
import type { PartitionStore } from './embedded/partition.ts';
import type { Instance } from './instance.ts';
import type { Platform } from './platform.ts';
import { BridgeServer, type TrackCall } from './server/bridge-server.ts';
import { startPageServer } from './server/page-server.ts';
import type { Bounds } from './window/bounds.ts';
import { prepareMainPage } from './window/main-page.ts';
import { localPathOf, readClipboardImage } from './window/page-contents.ts';
import { Pages } from './window/pages.ts';
import { ShellWindow } from './window/shell-window.ts';
import { showSignIn } from './window/sign-in.ts';
import { windowArguments } from './window/window-arguments.ts';

export interface ShellOptions {
  platform: Platform;
  instance: Instance;
  log: { warn(message: string): void };
  /** The built page. */
  pageDir: string;
  /** The built script that gives the page its bridge. */
  pageScript: string;
  /** Where the browser keeps what the page stores. */
  profileDir: string;
  /** Where the window appears; the browser chooses when absent. */
  bounds?: Bounds;
  headless: boolean;
  /** For the pages of the cloud; the system's own setting when absent. */
  proxy?: ProxySetting;
  debugPort?: number;
  /** For the pages shown inside the window: where their browser works, and what keeps their sites' data. */
  embedded: { profileDir: string; store: PartitionStore };
  /** A process of the window ended by a fault. */
  onCrash(crash: { type: 'browser' | 'renderer'; reason: string; exitCode?: number }): void;
}

export interface Shell {
  /** Opens the bridge. What the page has asked before is answered now. */
  serve(handlers: BridgeHandlers, track: TrackCall): void;
  broadcast: Broadcast;
  readonly window: ShellWindow;
  /** Pages of the web inside the window's own. */
  readonly embedded: EmbeddedBrowser;
  /** The process to which the window belongs. */
  readonly windowPid: number | undefined;
  /** Where a file that the page holds lies on this computer; empty when it lies nowhere. */
  localPathOf(file: HeldFile): Promise<string>;
  /** The picture on the clipboard as PNG. */
  readClipboardImage(): Promise<Buffer | undefined>;
  /** Tells each time when a page has gone with all it held, and another one takes its place. */
  onPageGone(listener: () => void): void;
  /** The callback address that the authorisation page led to, or null when it was closed before. */
  showSignIn(url: string, callback: string, signal: AbortSignal): Promise<string | null>;
  /** Settles when the user has closed the window; fails when it could not be shown. */
  readonly closed: Promise<void>;
  dispose(): Promise<void>;
}

/** A browser that hangs would keep every later start waiting as well. */
const OPEN_LIMIT_MS = 60_000;

/** Starts the window and doesn't wait for it: what needs it waits by itself. */
export async function openShell(options: ShellOptions): Promise<Shell> {
  const { platform, instance, log } = options;
  const program = findBrowser(platform, process.env);
  const bundle = await readFile(options.pageScript, 'utf8');
  await mkdir(options.profileDir, { recursive: true });

  const bridge = new BridgeServer(log);
  const server = await startPageServer({
    pageDir: options.pageDir,
    // The page's scripts must find the bridge.
    beforePage: () => prepared,
    onBridge: (socket) => bridge.accept(socket),
    takeTicket: (ticket) => embedded.takeTicket(ticket),
    onRefused: (reason) => log.warn(`[window] 已拒绝来路不明的调用: ${reason}`),
  });
  const openExternal = (url: string) => {
    platform.openExternal(url).catch((error) => log.warn(`[window] 无法打开外部链接: ${errorMessage(error)}`));
  };
  const firstProxy = options.proxy?.browserProxy();
  const browser = startBrowser(platform, {
    ...options,
    proxy: firstProxy,
    program,
    args: windowArguments({ ...options, pagePort: server.port }),
  });
  const pages = new Pages(browser.pipe, openExternal);
  const window = new ShellWindow(pages.main);
  /** The browser keeps the proxy that it was started with, and the user may have chosen another one since. */
  const findDetour = async (url: string): Promise<BrowserProxy | undefined> => {
    const proxy = options.proxy?.browserProxy();
    if (isDeepStrictEqual(proxy, firstProxy)) return undefined;
    return proxy ?? { server: (await platform.systemProxy(url)) ?? 'direct://', bypassed: [] };
  };
  const embedded = new EmbeddedBrowser({
    platform,
    program,
    profileDir: options.embedded.profileDir,
    proxy: options.proxy,
    store: options.embedded.store,
    log,
    scaleFactor: async () => Math.max(...(await window.getDisplays()).map((display) => display.scaleFactor)),
    openExternal,
  });
  let onPageGone = () => {};
  const prepared = prepareMainPage(pages.main, {
    script: `{const BRIDGE_KEY=${JSON.stringify(server.bridgeKey)};${bundle}\n}`,
    openExternal,
    onCrash: () => options.onCrash({ type: 'renderer', reason: 'crashed' }),
    onGone: () => onPageGone(),
  });

  const watchPage = async () => {
    const limit = setTimeout(() => void browser.end(), OPEN_LIMIT_MS);
    try {
      await prepared;
    } catch (error) {
      const lastWords = await browser.end();
      throw new ZarnError(`窗口未能打开: ${errorMessage(error)} ${lastWords}`, 'WINDOW_FAILED', { cause: error });
    } finally {
      clearTimeout(limit);
    }
    instance.setWindow(window);
    await (
      await pages.main
    ).session.closed;
    instance.setWindow(undefined);
    void browser.end();
  };
  const closed = watchPage();
  // Whoever waits for it may begin to do so after it has failed.
  closed.catch(() => undefined);

  return {
    serve: (handlers, track) => bridge.serve(handlers, track),
    broadcast: (channel, payload) => bridge.broadcast(channel, payload),
    window,
    embedded,
    windowPid: browser.pid,
    localPathOf: (file) => localPathOf(pages.main, file),
    readClipboardImage: () => readClipboardImage(pages.main),
    onPageGone(listener) {
      onPageGone = listener;
    },
    async showSignIn(url, callback, signal) {
      const proxyAccess = async () => options.proxy?.readManualProxyAuth();
      return showSignIn({ pages, window }, { url, callback, signal, proxyAccess, detour: await findDetour(url) });
    },
    closed,
    async dispose() {
      instance.setWindow(undefined);
      await Promise.all([browser.end(), embedded.dispose()]);
      await server.close();
    },
  };
}
