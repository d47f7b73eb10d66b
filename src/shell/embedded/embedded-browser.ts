import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { EmbeddedCommand, EmbeddedEvent } from '#shared/desktop/embedded';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { ProxySetting } from '../browser/proxy.ts';
import { type Browser, startBrowser } from '../browser/start-browser.ts';
import type { Platform } from '../platform.ts';
import { BrowserClipboard } from './clipboard.ts';
import { EmbeddedPage } from './embedded-page.ts';
import type { GuestPage } from './guest-page.ts';
import type { AgentRequests, EmbeddedPartition, PartitionStore } from './partition.ts';
import { SiteData } from './site-data.ts';
import { type Target, Targets } from './targets.ts';

export interface EmbeddedBrowserDeps {
  platform: Platform;
  program: string;
  profileDir: string;
  proxy?: ProxySetting;
  store: PartitionStore;
  log: { warn(message: string): void };
  /** The screen's device pixel ratio. */
  scaleFactor(): Promise<number>;
  openExternal(url: string): void;
  onCrash(crash: { reason: string; exitCode?: number }): void;
}

interface Running {
  browser: Browser;
  targets: Targets;
  clipboard: BrowserClipboard;
}

interface OpenPartition {
  name: string;
  sites: SiteData;
  pages: number;
}

interface PageView {
  emit(event: EmbeddedEvent): void;
  show(picture: Buffer): void;
}

/** An idle browser wastes memory, but restarting it takes about a second. */
const IDLE_TIMEOUT_MS = 60_000;
/** On a busy computer, setting up a new page occasionally fails. */
const OPEN_ATTEMPTS = 3;
/** A browser that needs longer to close pages is stuck. Quitting leaves it ten seconds, three of them to end. */
const CLOSE_TIMEOUT_MS = 5000;

/**
 * The headless browser that runs embedded pages. The renderer draws each page and holds one socket for it; closing the
 * socket closes the page.
 */
export class EmbeddedBrowser {
  readonly #deps: EmbeddedBrowserDeps;
  readonly #tickets = new Map<string, EmbeddedPartition>();
  /** Serializes opening and closing the browser and its partitions. */
  readonly #changes = new SerialQueue();
  readonly #partitions = new Map<string, OpenPartition>();
  readonly #pages = new Map<number, GuestPage>();
  #lastPageId = 0;
  #running: Running | undefined;
  #agentRequests: AgentRequests = {
    isOpening: () => false,
    isAllowed: async () => true,
    areLimited: async () => false,
  };
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(deps: EmbeddedBrowserDeps) {
    this.#deps = deps;
  }

  /** Returns a ticket with which the renderer opens the socket of a new page. */
  async open(partition: EmbeddedPartition): Promise<string> {
    await this.#changes.run(() => this.#start());
    const ticket = randomBytes(32).toString('hex');
    this.#tickets.set(ticket, partition);
    return ticket;
  }

  /** Consumes the ticket and returns the handler for its socket, or undefined if the ticket is invalid. */
  takeTicket(ticket: string): ((socket: WebSocket) => void) | undefined {
    const partition = this.#tickets.get(ticket);
    this.#tickets.delete(ticket);
    return partition && ((socket) => void this.#serve(partition, socket));
  }

  limitAgent(requests: AgentRequests): void {
    this.#agentRequests = requests;
  }

  /** Takes the id of an "attached" event. Returns undefined once the page has closed. */
  pageById(id: number): GuestPage | undefined {
    return this.#pages.get(id);
  }

  /** Closes all pages and deletes all site data, including that of earlier runs. */
  clearPartitions(): Promise<void> {
    return this.#close(async () => {
      await this.#end();
      await this.#deps.store.clear();
    });
  }

  dispose(): Promise<void> {
    return this.#close(async () => {
      await Promise.allSettled([...this.#partitions.values()].map(({ sites }) => sites.save()));
      await this.#end();
    });
  }

  /** A page can keep the browser so busy that it never replies. Ending it then fails everything that waits for it. */
  #close(work: () => Promise<void>): Promise<void> {
    return this.#changes.run(async () => {
      const browser = this.#running?.browser;
      const timer = setTimeout(() => void browser?.end(), CLOSE_TIMEOUT_MS);
      await work().finally(() => clearTimeout(timer));
    });
  }

  async #serve(partition: EmbeddedPartition, socket: WebSocket): Promise<void> {
    const { log } = this.#deps;
    const emit = (event: EmbeddedEvent) => socket.send(JSON.stringify(event));
    const isClosed = new Promise<void>((resolve) => socket.on('close', () => resolve()));
    // `close` always follows `error`.
    socket.on('error', () => undefined);
    const opened = this.#openPage(partition, { emit, show: (picture) => socket.send(picture) });
    socket.on('message', async (data) => {
      try {
        await (await opened).page.execute(JSON.parse(String(data)) as EmbeddedCommand);
      } catch (error) {
        // A closed page has already been reported.
        if (socket.readyState === socket.OPEN) log.warn(`[embedded] ${partition.name}: ${errorMessage(error)}`);
      }
    });
    try {
      const { open, page, target } = await opened;
      const pageId = (this.#lastPageId += 1);
      this.#pages.set(pageId, page.asGuest());
      emit({ type: 'attached', pageId });
      await Promise.race([isClosed, target.session.closed]);
      this.#pages.delete(pageId);
      await this.#close(() => this.#closePage(open, target));
    } catch (error) {
      log.warn(`[embedded] ${partition.name} 未能打开: ${errorMessage(error)}`);
    }
    if (socket.readyState === socket.OPEN) emit({ type: 'gone', reason: 'ended' });
    socket.close();
  }

  async #openPartition(name: string) {
    const { store, proxy } = this.#deps;
    const { targets, clipboard } = await this.#start();
    const open = this.#partitions.get(name) ?? {
      name,
      sites: await SiteData.open(targets, { store, partition: name, proxy: proxy?.browserProxy() }),
      pages: 0,
    };
    open.pages += 1;
    this.#partitions.set(name, open);
    return { open, targets, clipboard };
  }

  /** Several pages may be set up at once, since each can take seconds on a busy computer. */
  async #openPage(partition: EmbeddedPartition, view: PageView) {
    const { platform, openExternal, proxy, log } = this.#deps;
    const { open, targets, clipboard } = await this.#changes.run(() => this.#openPartition(partition.name));
    const { sites } = open;
    for (let attempt = 1; ; attempt += 1) {
      let target: Target | undefined;
      try {
        target = await targets.open(sites.contextId);
        const common = { partition, sites, clipboard, proxy, platform, openExternal, ...view };
        const page = new EmbeddedPage({ target, agentRequests: this.#agentRequests, ...common });
        await page.prepare();
        return { open, page, target };
      } catch (error) {
        await target?.close();
        if (attempt === OPEN_ATTEMPTS) {
          await this.#close(() => this.#closePage(open));
          throw error;
        }
        log.warn(`[embedded] ${partition.name} 未能打开，重试: ${errorMessage(error)}`);
      }
    }
  }

  async #closePage(open: OpenPartition, target?: Target): Promise<void> {
    // The browser may have exited or restarted in the meantime.
    if (!this.#running || this.#partitions.get(open.name) !== open) return;
    open.pages -= 1;
    if (target) {
      await open.sites.capture(target.session);
      await target.close();
    }
    if (open.pages > 0) return;
    this.#partitions.delete(open.name);
    await open.sites.save();
    await open.sites.stop();
    const { browser } = this.#running.targets;
    await browser.send('Target.disposeBrowserContext', { browserContextId: open.sites.contextId });
    this.#endWhenIdle();
  }

  async #start(): Promise<Running> {
    clearTimeout(this.#idleTimer);
    if (this.#running) return this.#running;
    const { platform, program, profileDir, onCrash, scaleFactor } = this.#deps;
    const browser = startBrowser(platform, {
      program,
      profileDir,
      headless: true,
      args: [
        '--no-startup-window',
        `--force-device-scale-factor=${await scaleFactor()}`,
        '--disable-features=IsolateSandboxedIframes',
        // Otherwise a frame from another host of the same company has no session of its own, and stays closed to the agent.
        '--enable-features=OriginKeyedProcessesByDefault',
      ],
      onCrash,
    });
    const targets = new Targets(browser.pipe);
    const running = { browser, targets, clipboard: new BrowserClipboard(targets) };
    this.#running = running;
    void browser.pipe.browser.closed.then(() => {
      if (this.#running !== running) return;
      this.#running = undefined;
      this.#partitions.clear();
    });
    await running.targets.watch();
    this.#endWhenIdle();
    return running;
  }

  #endWhenIdle(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      void this.#changes.run(async () => {
        if (this.#partitions.size === 0) await this.#end();
      });
    }, IDLE_TIMEOUT_MS);
    this.#idleTimer.unref();
  }

  async #end(): Promise<void> {
    clearTimeout(this.#idleTimer);
    const running = this.#running;
    this.#running = undefined;
    await Promise.all([...this.#partitions.values()].map(({ sites }) => sites.stop()));
    this.#partitions.clear();
    await running?.browser.end();
  }
}
