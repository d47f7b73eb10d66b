import type { Protocol } from 'devtools-protocol';
import { SerialQueue, withTimeout } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import type { PartitionData, PartitionStore, SiteCookie } from './partition.ts';
import type { Targets } from './targets.ts';

export interface SiteDataOptions {
  store: PartitionStore;
  partition: string;
  /** The system's own setting when absent. */
  proxy?: BrowserProxy;
}

interface StorageChange {
  storageId: Protocol.DOMStorage.StorageId;
  /** Absent when everything was removed. */
  key?: string;
  newValue?: string;
}

const SAVE_DELAY_MS = 3000;
const CAPTURE_LIMIT_MS = 500;

/** The browser forgets what sites have stored as soon as their context ends; this keeps it. */
export class SiteData {
  readonly contextId: string;
  readonly #targets: Targets;
  readonly #store: PartitionStore;
  readonly #partition: string;
  readonly #origins: PartitionData['origins'];
  /** Origins whose storage the browser holds as well. */
  readonly #restored = new Map<string, Promise<void>>();
  readonly #saves = new SerialQueue();
  #saveTimer: NodeJS.Timeout | undefined;
  #isStopped = false;

  private constructor(
    targets: Targets,
    { store, partition }: SiteDataOptions,
    { contextId, origins }: { contextId: string; origins: PartitionData['origins'] },
  ) {
    this.#targets = targets;
    this.#store = store;
    this.#partition = partition;
    this.contextId = contextId;
    this.#origins = origins;
  }

  static async open(targets: Targets, options: SiteDataOptions): Promise<SiteData> {
    const { store, partition, proxy } = options;
    const { cookies = [], origins = {} } = (await store.read(partition)) ?? {};
    const { browser } = targets;
    const { browserContextId } = await browser.send(
      'Target.createBrowserContext',
      proxy ? { proxyServer: proxy.server, proxyBypassList: proxy.bypassed.join(';') } : {},
    );
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
    await browser.send('Storage.setCookies', { browserContextId, cookies: cookies.map(toCookieParameter) });
    return new SiteData(targets, options, { contextId: browserContextId, origins });
  }

  /** Follows what the sites in a page store. */
  async watch(session: DevToolsSession): Promise<void> {
    const follow = ({ storageId, key, newValue }: StorageChange) => {
      const origin = storageId.storageKey?.replace(/\/$/, '');
      // What a site stores inside another one has a longer key.
      if (!storageId.isLocalStorage || !origin || origin.includes('^')) return;
      const items = (this.#origins[origin] ??= {});
      if (key === undefined) this.#origins[origin] = {};
      else if (newValue === undefined) delete items[key];
      else items[key] = newValue;
      this.saveSoon();
    };
    for (const change of ['ItemAdded', 'ItemUpdated', 'ItemRemoved', 'ItemsCleared'] as const) {
      session.on(`DOMStorage.domStorage${change}`, follow);
    }
    await session.send('DOMStorage.enable');
  }

  /** Takes over what the page's site has stored up to now; the browser reports the latest changes too late. */
  async capture(session: DevToolsSession): Promise<void> {
    const expression = '({ origin: location.origin, items: { ...localStorage } })';
    const evaluation = session.send('Runtime.evaluate', { expression, returnByValue: true });
    // A page that hangs answers nothing.
    const response = await withTimeout(evaluation, CAPTURE_LIMIT_MS, () => undefined).catch(() => undefined);
    const site = response?.result.value as { origin: string; items: Record<string, string> } | undefined;
    if (site) this.#origins[site.origin] = site.items;
  }

  /** Gives the site what it had stored. Ends before its first page in this browser may load. */
  restore(origin: string): Promise<void> {
    const running = this.#restored.get(origin);
    if (running) return running;
    const items = this.#origins[origin];
    const restored = items ? this.#fill(origin, items) : Promise.resolve();
    this.#restored.set(origin, restored);
    return restored;
  }

  /** Only a page of the site reaches its storage, so one is made up. */
  async #fill(origin: string, items: Record<string, string>): Promise<void> {
    const { session, close } = await this.#targets.open(this.contextId);
    try {
      session.on('Fetch.requestPaused', ({ requestId }) => {
        session.send('Fetch.fulfillRequest', { requestId, responseCode: 200 }).catch(() => undefined);
      });
      await Promise.all([session.send('Fetch.enable', {}), session.send('Runtime.runIfWaitingForDebugger')]);
      await session.send('Page.navigate', { url: `${origin}/` });
      await session.send('Runtime.evaluate', {
        expression: `for (const item of Object.entries(${JSON.stringify(items)})) localStorage.setItem(...item);`,
      });
    } finally {
      await close();
    }
  }

  saveSoon(): void {
    if (this.#isStopped) return;
    this.#saveTimer ??= setTimeout(() => void this.save().catch(() => undefined), SAVE_DELAY_MS);
  }

  save(): Promise<void> {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    return this.#saves.run(async () => {
      if (this.#isStopped) return;
      const { cookies } = await this.#targets.browser.send('Storage.getCookies', {
        browserContextId: this.contextId,
      });
      await this.#store.write(this.#partition, { cookies, origins: this.#origins });
    });
  }

  /** Nothing is saved once this has ended. */
  stop(): Promise<void> {
    clearTimeout(this.#saveTimer);
    this.#isStopped = true;
    return this.#saves.run(async () => {});
  }
}

/** By its domain alone, the browser would show a cookie of one host to all hosts below it. */
function toCookieParameter({ domain, ...cookie }: SiteCookie): Protocol.Network.CookieParam {
  if (domain.startsWith('.')) return { ...cookie, domain };
  return { ...cookie, url: `${cookie.secure ? 'https' : 'http'}://${domain}${cookie.path}` };
}
