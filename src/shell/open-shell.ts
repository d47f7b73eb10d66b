import { mkdir, readFile } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import { type BridgeHandlers, type Broadcast, type HeldFile, IPC } from '#shared/bridge/contract';
import { errorMessage } from '#shared/lib/errors';
import { findBrowsers } from './browser/find-browser.ts';
import type { ProxySetting } from './browser/proxy.ts';
import type { BrowserProxy } from './browser/start-browser.ts';
import { EmbeddedBrowser } from './embedded/embedded-browser.ts';
import type { PartitionStore } from './embedded/partition.ts';
import type { Instance } from './instance.ts';
import type { Platform } from './platform.ts';
import { BridgeServer, type TrackCall } from './server/bridge-server.ts';
import { startPageServer } from './server/page-server.ts';
import type { Bounds } from './window/bounds.ts';
import { localPathOf, readClipboardImage } from './window/page-contents.ts';
import { ShellWindow } from './window/shell-window.ts';
import { SignInSites } from './window/sign-in-sites.ts';
import { type SignInPage, showSignIn } from './window/sign-in.ts';
import { windowArguments } from './window/window-arguments.ts';
import { startWindowBrowser } from './window/window-browser.ts';
import { WindowLife } from './window/window-life.ts';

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
  /** Returns the bounds that the window opens with. Without them, the browser chooses. */
  bounds?(): Bounds | undefined;
  /** Asked when the window has closed. If true, the shell stays and `show` opens the window again. */
  outlivesWindow?(): Promise<boolean>;
  onReopened?(): void;
  /** Called when the window that a second launch asks for fails to open. */
  onShowFailed?(error: unknown): void;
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
  /**
   * Focuses the window. A closed one opens again: at the URL fragment if one is given, or else where it was. Rejects if it
   * fails to open.
   */
  show(fragment?: string): Promise<void>;
  /** The process that owns the window, while it is open. */
  readonly windowPid: number | undefined;
  /** Returns the local path of a file held by the page, or an empty string if it is not on disk. */
  localPathOf(file: HeldFile): Promise<string>;
  /** Returns the clipboard image as PNG. */
  readClipboardImage(): Promise<Buffer | undefined>;
  /** Adds a listener that is called whenever the page is reloaded, replaced or closed. */
  onPageGone(listener: () => void): void;
  /** Resolves with the callback URL that the authorization page redirects to, or null if it is closed first. */
  showSignIn(url: string, callback: string, signal: AbortSignal, place?: SignInPage['place']): Promise<string | null>;
  /** Signs the user out of the authorization pages. Never rejects. */
  forgetSignIns(): Promise<void>;
  /** Resolves when the window has closed for good; rejects if the application can't go on without one that failed to open. */
  readonly closed: Promise<void>;
  dispose(): Promise<void>;
}

/** Launches the window without waiting for it. Methods that need the window wait for it themselves. */
export async function openShell(options: ShellOptions): Promise<Shell> {
  const { platform, instance, log } = options;
  const programs = findBrowsers(platform, process.env);
  const bundle = await readFile(options.pageScript, 'utf8');
  await mkdir(options.profileDir, { recursive: true });

  const bridge = new BridgeServer(log);
  const scripts = new Map<string, () => Promise<string | undefined>>();
  const server = await startPageServer({
    pageDir: options.pageDir,
    // The bridge must be injected before the page's scripts run.
    beforePage: () => life.browser.opened,
    loadScript: (path) => scripts.get(path)?.(),
    onBridge: (socket) => bridge.accept(socket),
    takeTicket: (ticket) => embedded.takeTicket(ticket),
    onRefused: (reason) => log.warn(`[window] 已拒绝来路不明的调用: ${reason}`),
  });
  const openExternal = (url: string) => {
    platform.openExternal(url).catch((error) => log.warn(`[window] 无法打开外部链接: ${errorMessage(error)}`));
  };
  const pageScript = (key: string) => `{const BRIDGE_KEY=${JSON.stringify(key)};${bundle}\n}`;
  const pageGoneListeners: (() => void)[] = [];
  const onGone = () => pageGoneListeners.forEach((listener) => listener());
  let lastFragment = '';
  const start = (fragment = lastFragment) => {
    lastFragment = fragment;
    const { windowClass } = platform;
    const place = { bounds: options.bounds?.(), fragment, windowClass };
    const args = windowArguments({ ...options, ...place, pagePort: server.port });
    return startWindowBrowser(
      platform,
      { ...options, proxy: options.proxy?.browserProxy(), programs, args },
      {
        script: pageScript(server.bridgeKey),
        openExternal,
        onCrash: () => options.onCrash({ type: 'renderer', reason: 'crashed' }),
        onGone,
        onFragment: (shown) => (lastFragment = shown),
        onCloseRefused: () => bridge.broadcast(IPC.window.closeRequested, null),
      },
    );
  };
  const life: WindowLife = new WindowLife({
    instance,
    start,
    async focus() {
      platform.shareForeground?.();
      await window.focus();
      if (life.browser.pid) await platform.activateWindow?.(life.browser.pid);
    },
    outlivesWindow: async () => (await options.outlivesWindow?.()) ?? false,
    onClosed: onGone,
    onReopened: () => options.onReopened?.(),
    onShowFailed: (error) => options.onShowFailed?.(error),
  });
  const mainPage = () => life.browser.main;
  const window = new ShellWindow(mainPage);
  const signInSites = new SignInSites(options.profileDir, () => life.browser.pages);
  /** The browser keeps its startup proxy. Returns an override if the user has changed the setting since. */
  const findProxyOverride = async (url: string): Promise<BrowserProxy | undefined> => {
    const proxy = options.proxy?.browserProxy();
    if (isDeepStrictEqual(proxy, life.browser.proxy)) return undefined;
    return proxy ?? { server: (await platform.systemProxy(url)) ?? 'direct://', bypassed: [] };
  };
  const embedded = new EmbeddedBrowser({
    platform,
    get program() {
      return programs[0]!;
    },
    profileDir: options.embedded.profileDir,
    proxy: options.proxy,
    store: options.embedded.store,
    log,
    scaleFactor: async () => Math.max(...(await window.getDisplays()).map((display) => display.scaleFactor)),
    onCrash: (crash) => options.onCrash({ ...crash, type: 'browser', name: 'embedded' }),
    openExternal,
  });

  return {
    serve: (handlers, track) => bridge.serve(handlers, track),
    serveScript: (path, load) => void scripts.set(path, load),
    broadcast: (channel, payload) => bridge.broadcast(channel, payload),
    window,
    embedded,
    show: (fragment) => life.show(fragment),
    get windowPid() {
      return life.isOpen ? life.browser.pid : undefined;
    },
    localPathOf: (file) => localPathOf(mainPage(), file),
    readClipboardImage: () => readClipboardImage(mainPage()),
    onPageGone: (listener) => void pageGoneListeners.push(listener),
    async showSignIn(url, callback, signal, place) {
      const proxyCredentials = async () => options.proxy?.readManualProxyAuth();
      const proxyOverride = await findProxyOverride(url);
      // Foreign pages get the script without the bridge's key.
      const script = pageScript('');
      await signInSites.clean();
      const onVisit = (visited: string) => signInSites.note(visited);
      const page = { url, callback, signal, script, place, proxyCredentials, proxyOverride, onVisit };
      return showSignIn(life.browser.pages, page);
    },
    forgetSignIns: () => signInSites.forget(),
    closed: life.ended,
    async dispose() {
      await Promise.all([life.dispose(), embedded.dispose()]);
      await server.close();
    },
  };
}
