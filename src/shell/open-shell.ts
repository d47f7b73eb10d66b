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
  /** Path of the built script that injects the bridge into the page. */
  pageScript: string;
  /** The browser profile, which holds the page's storage. */
  profileDir: string;
  /** Initial window bounds. Omit to let the browser choose. */
  bounds?: Bounds;
  headless: boolean;
  /** Applies to remote pages. Omit to use the system's settings. */
  proxy?: ProxySetting;
  debugPort?: number;
  /** The browser profile and site data store for embedded pages. */
  embedded: { profileDir: string; store: PartitionStore };
  /** Called when the browser or the page's process crashes. */
  onCrash(crash: { type: 'browser' | 'renderer'; reason: string; exitCode?: number; name?: string }): void;
}

export interface Shell {
  /** Starts handling bridge calls, including those that the page has already sent. */
  serve(handlers: BridgeHandlers, track: TrackCall): void;
  /** Serves a script at a path of the page's origin. If `load` returns nothing, the path is not found. */
  serveScript(path: string, load: () => Promise<string | undefined>): void;
  broadcast: Broadcast;
  readonly window: ShellWindow;
  /** Web pages embedded in the window. */
  readonly embedded: EmbeddedBrowser;
  /** The process that owns the window. */
  readonly windowPid: number | undefined;
  /** Returns the local path of a file held by the page, or an empty string if it is not on disk. */
  localPathOf(file: HeldFile): Promise<string>;
  /** Returns the clipboard image as PNG. */
  readClipboardImage(): Promise<Buffer | undefined>;
  /** Sets the listener that is called whenever the page is reloaded or replaced. */
  onPageGone(listener: () => void): void;
  /** Resolves with the callback URL that the authorization page redirects to, or null if it is closed first. */
  showSignIn(url: string, callback: string, signal: AbortSignal): Promise<string | null>;
  /** Resolves when the user closes the window; rejects if it fails to open. */
  readonly closed: Promise<void>;
  dispose(): Promise<void>;
}

/** Without a timeout, a hung browser would also block every later launch. */
const OPEN_TIMEOUT_MS = 60_000;

/** Launches the window without waiting for it. Methods that need the window wait for it themselves. */
export async function openShell(options: ShellOptions): Promise<Shell> {
  const { platform, instance, log } = options;
  const program = findBrowser(platform, process.env);
  const bundle = await readFile(options.pageScript, 'utf8');
  await mkdir(options.profileDir, { recursive: true });

  const bridge = new BridgeServer(log);
  const scripts = new Map<string, () => Promise<string | undefined>>();
  const server = await startPageServer({
    pageDir: options.pageDir,
    // The bridge must be injected before the page's scripts run.
    beforePage: () => prepared,
    loadScript: (path) => scripts.get(path)?.(),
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
  /** The browser keeps its startup proxy. Returns an override if the user has changed the setting since. */
  const findProxyOverride = async (url: string): Promise<BrowserProxy | undefined> => {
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
    onCrash: (crash) => options.onCrash({ ...crash, type: 'browser', name: 'embedded' }),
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
    const limit = setTimeout(() => void browser.end(), OPEN_TIMEOUT_MS);
    try {
      await prepared;
    } catch (error) {
      const stderrTail = await browser.end();
      throw new ZarnError(`窗口未能打开: ${errorMessage(error)} ${stderrTail}`, 'WINDOW_FAILED', { cause: error });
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
  // Avoids an unhandled rejection if this fails before the caller awaits it.
  closed.catch(() => undefined);

  return {
    serve: (handlers, track) => bridge.serve(handlers, track),
    serveScript: (path, load) => void scripts.set(path, load),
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
      const proxyCredentials = async () => options.proxy?.readManualProxyAuth();
      return showSignIn(
        { pages, window },
        { url, callback, signal, proxyCredentials, proxyOverride: await findProxyOverride(url) },
      );
    },
    closed,
    async dispose() {
      instance.setWindow(undefined);
      await Promise.all([browser.end(), embedded.dispose()]);
      await server.close();
    },
  };
}
