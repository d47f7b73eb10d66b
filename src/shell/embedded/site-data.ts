import type { Protocol } from 'devtools-protocol';
import { SerialQueue, withTimeout } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { BrowserProxy } from '../browser/start-browser.ts';
import { READ_DATABASES, type SiteDatabase, writeDatabasesScript } from './databases.ts';
import type { PartitionData, PartitionStore, SiteCookie } from './partition.ts';
import type { Targets } from './targets.ts';

export interface SiteDataOptions {
  store: PartitionStore;
  partition: string;
  /** Omit to use the system's settings. */
  proxy?: BrowserProxy;
}

interface StorageChange {
  storageId: Protocol.DOMStorage.StorageId;
  /** Absent when the storage was cleared. */
  key?: string;
  newValue?: string;
}

const SAVE_DELAY_MS = 3000;
/** A page that needs longer to tell its address is hung. */
const RESPONSE_TIMEOUT_MS = 500;
/** Other pages can't open or close in the meantime. */
const DATABASES_TIMEOUT_MS = 2000;

/** Persists cookies, `localStorage` and small databases, which the browser discards with their context. */
export class SiteData {
  readonly contextId: string;
  readonly #targets: Targets;
  readonly #store: PartitionStore;
  readonly #partition: string;
  readonly #origins: PartitionData['origins'];
  readonly #databases: Required<PartitionData>['databases'];
  /** Pages whose site has changed a database since the last save. */
  readonly #changed = new Set<DevToolsSession>();
  /** Origins whose storage has been restored into the browser. */
  readonly #restored = new Map<string, Promise<void>>();
  readonly #saves = new SerialQueue();
  #saveTimer: NodeJS.Timeout | undefined;
  #isStopped = false;

  private constructor(
    targets: Targets,
    { store, partition }: SiteDataOptions,
    { contextId, origins, databases }: Omit<Required<PartitionData>, 'cookies'> & { contextId: string },
  ) {
    this.#targets = targets;
    this.#store = store;
    this.#partition = partition;
    this.contextId = contextId;
    this.#origins = origins;
    this.#databases = databases;
  }

  static async open(targets: Targets, options: SiteDataOptions): Promise<SiteData> {
    const { store, partition, proxy } = options;
    const { cookies = [], origins = {}, databases = {} } = (await store.read(partition)) ?? {};
    const { browser } = targets;
    const { browserContextId } = await browser.send(
      'Target.createBrowserContext',
      proxy ? { proxyServer: proxy.server, proxyBypassList: proxy.bypassed.join(';') } : {},
    );
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
    await browser.send('Storage.setCookies', { browserContextId, cookies: cookies.map(toCookieParameter) });
    return new SiteData(targets, options, { contextId: browserContextId, origins, databases });
  }

  /** Tracks the changes of a page's storage. */
  async watch(session: DevToolsSession): Promise<void> {
    const follow = ({ storageId, key, newValue }: StorageChange) => {
      const origin = storageId.storageKey?.replace(/\/$/, '');
      // Skip third-party storage, whose key has a "^" suffix.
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
    session.on('Storage.indexedDBContentUpdated', () => {
      this.#changed.add(session);
      this.saveSoon();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || !/^https?:/.test(frame.securityOrigin)) return;
      session.send('Storage.trackIndexedDBForOrigin', { origin: frame.securityOrigin }).catch(() => undefined);
    });
    await session.send('DOMStorage.enable');
  }

  /** Reads the page's current storage, because the last change events can arrive too late. */
  async capture(session: DevToolsSession): Promise<void> {
    this.#changed.delete(session);
    const read = async (expression: string, timeout: number) => {
      const evaluation = session.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
      const response = await withTimeout(evaluation, timeout, () => undefined).catch(() => undefined);
      return response?.exceptionDetails ? undefined : (response?.result.value as unknown);
    };
    const site = await read('({ origin: location.origin, items: { ...localStorage } })', RESPONSE_TIMEOUT_MS);
    if (!site) return;
    const { origin, items } = site as { origin: string; items: Record<string, string> };
    this.#origins[origin] = items;
    // The page may be at another site by now.
    const found = await read(`Promise.all([location.origin, ${READ_DATABASES}])`, DATABASES_TIMEOUT_MS);
    if (!found) return;
    const [owner, databases] = found as [string, (SiteDatabase | string)[]];
    const { [owner]: earlier = [] } = this.#databases;
    this.#databases[owner] = databases.flatMap((each) =>
      typeof each === 'string' ? earlier.filter(({ name }) => name === each) : [each],
    );
  }

  /** Restores the origin's storage. Await this before its first page loads. */
  restore(origin: string): Promise<void> {
    const running = this.#restored.get(origin);
    if (running) return running;
    const { [origin]: items = {} } = this.#origins;
    const { [origin]: databases = [] } = this.#databases;
    const isEmpty = Object.keys(items).length === 0 && databases.length === 0;
    const restored = isEmpty ? Promise.resolve() : this.#fill(origin, items, databases);
    this.#restored.set(origin, restored);
    return restored;
  }

  /** Storage is only accessible from a page of its origin, so this loads an empty one. */
  async #fill(origin: string, items: Record<string, string>, databases: SiteDatabase[]): Promise<void> {
    const { session, close } = await this.#targets.openEmpty(this.contextId, origin);
    try {
      await session.send('Runtime.evaluate', {
        expression: `for (const item of Object.entries(${JSON.stringify(items)})) localStorage.setItem(...item);
          ${writeDatabasesScript(databases)}`,
        awaitPromise: true,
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
      await Promise.all([...this.#changed].map((session) => this.capture(session)));
      const { cookies } = await this.#targets.browser.send('Storage.getCookies', {
        browserContextId: this.contextId,
      });
      await this.#store.write(this.#partition, {
        cookies,
        origins: this.#origins,
        databases: this.#databases,
      });
    });
  }

  /** Waits for a running save and prevents further ones. */
  stop(): Promise<void> {
    clearTimeout(this.#saveTimer);
    this.#isStopped = true;
    return this.#saves.run(async () => {});
  }
}

/** A host-only cookie must be set by URL: setting its domain would expose it to subdomains. */
function toCookieParameter({ domain, ...cookie }: SiteCookie): Protocol.Network.CookieParam {
  if (domain.startsWith('.')) return { ...cookie, domain };
  return { ...cookie, url: `${cookie.secure ? 'https' : 'http'}://${domain}${cookie.path}` };
}
