import type { EmbeddedEvent } from '#shared/desktop/embedded';
import { withTimeout } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { Occurrence } from './occurrence.ts';
import type { Target } from './targets.ts';

/** A page that takes longer than this to run a script is stuck. */
const STUCK_MS = 1000;
const INTERRUPTIONS = 5;
/** A page can change its address all the time, and the browser would be busy with listing its history. */
const HISTORY_INTERVAL_MS = 200;

/** Tracks and changes where a page's main frame is. */
export class PageNavigation {
  readonly #session: DevToolsSession;
  readonly #emit: (event: EmbeddedEvent) => void;
  readonly #listeners: ((url: string, isBack: boolean) => void)[] = [];
  readonly #parsed = new Occurrence();
  readonly #stopped = new Occurrence();
  readonly firstDocument = this.#parsed.next();
  firstUrl = '';
  url = '';
  documentId = '';
  /** What the present document has loaded, as far as requests are reported. */
  #contents = new Set<string>();
  /** The same since the last request for a document. */
  #nextContents = new Set<string>();
  #meta = { title: '', icons: [] as string[] };
  #documents = 0;
  #isLoaded = true;
  /** Whether a new document has been requested and has not arrived yet. */
  isPending = false;
  #isPosted = false;
  #hasFailed = false;
  #historyTimer: NodeJS.Timeout | undefined;

  constructor({ session, targetId }: Target, emit: (event: EmbeddedEvent) => void) {
    this.#session = session;
    this.#emit = emit;
    session.on('Page.frameNavigated', ({ frame, type }) => {
      if (frame.id !== targetId || !this.hasStarted) return;
      const url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
      // A blank page, or one from a service worker, arrives without a request.
      if (!this.isPending && !frame.unreachableUrl) this.noteStart({ url, method: 'GET' });
      this.isPending = this.#isLoaded = false;
      this.#documents += 1;
      // A file that a page has made can contain what the page has read.
      const source = url.startsWith('blob:') ? this.#contents : [];
      this.#contents = new Set([url, ...source, ...this.#nextContents]);
      this.#meta = { title: '', icons: [] };
      this.#emit({ type: 'document', wasPosted: this.#isPosted });
      this.#arrive(url);
      // An HTTP error without a body. The browser shows a page of its own for it.
      if (frame.unreachableUrl && !this.#hasFailed) {
        this.#emit({ type: 'fail', errorDescription: 'ERR_HTTP_RESPONSE_CODE_FAILURE', isMainFrame: true, url });
      }
      this.documentId = frame.loaderId;
      const isBack = type === 'BackForwardCacheRestore';
      for (const listener of this.#listeners) listener(url, isBack);
      if (!isBack) return;
      this.#emit({ type: 'stop' });
      this.#stop();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => frameId === targetId && this.#arrive(url));
    session.on('Page.domContentEventFired', () => this.url && this.#parsed.happen());
    session.on('Page.loadEventFired', () => this.#stop());
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId || !this.hasStarted) return;
      if (this.isPending && this.url) this.noteStay();
      this.isPending = false;
      this.#emit({ type: 'stop' });
      this.#stop();
    });
  }

  /** False while the page is the initial blank one. */
  get hasStarted(): boolean {
    return this.firstUrl !== '';
  }

  get title(): string {
    return this.#meta.title;
  }

  get localFiles(): string[] {
    // A web page can't load any, but the page before it may have gone on loading until it arrived.
    if (/^https?:/.test(this.url)) return [];
    return [...this.#contents].filter((url) => url.startsWith('file:'));
  }

  /** `isBack` is set if the browser has kept the document as it was left. It then comes back without a request. */
  onNavigated(listener: (url: string, isBack: boolean) => void): void {
    this.#listeners.push(listener);
  }

  /** Call for every request for a new document, including redirects. */
  noteStart({ url, method }: { url: string; method: string }): void {
    this.isPending = true;
    this.#isPosted = method === 'POST';
    this.#hasFailed = false;
    this.#nextContents.clear();
    this.#emit({ type: 'start', url });
  }

  /** Call for every other request. A local file may belong to a document whose arrival is reported later. */
  noteContent(url: string): void {
    // A page may go on with other requests for days.
    if (!url.startsWith('file:')) return;
    this.#contents.add(url);
    this.#nextContents.add(url);
  }

  /** A navigation was cancelled, or became a download. It leaves the old document with its address and title. */
  noteStay(): void {
    this.#emit({ type: 'stayed', url: this.url });
    this.#emit({ type: 'meta', ...this.#meta });
  }

  noteFailure(): void {
    this.#hasFailed = true;
  }

  noteMeta({ title, icons }: EmbeddedEvent & { type: 'meta' }): void {
    this.#meta = { title, icons };
  }

  async load(url: string): Promise<void> {
    if (this.hasStarted) await this.#freePage();
    this.firstUrl ||= url;
    const before = this.#documents;
    const isNew = await this.#request(url);
    const hasLoaded = () => !isNew || (this.#documents > before && this.#isLoaded);
    const closed = this.#session.closed.then(() => true);
    while (!hasLoaded()) if (await Promise.race([this.#stopped.next(), closed])) throw new Error('the page is closed');
  }

  /** Returns whether a new document will arrive. */
  async #request(url: string): Promise<boolean> {
    // Loading an address with a fragment again would only scroll.
    if (url === this.url && url.includes('#')) {
      await this.#session.send('Page.reload', {});
      return true;
    }
    const { loaderId, errorText } = await this.#session.send('Page.navigate', { url });
    // An HTTP error without a body is still a response, and the browser shows a page for it.
    if (errorText && errorText !== 'net::ERR_HTTP_RESPONSE_CODE_FAILURE') throw new Error(errorText);
    // Only the fragment has changed.
    if (!loaderId) this.url = url;
    return loaderId !== undefined;
  }

  /** Moves through the history. 0 reloads. */
  async go(offset: number): Promise<void> {
    await this.#freePage();
    if (offset === 0) return void (await this.#session.send('Page.reload', {}));
    const entry = (await this.#history()).get(offset);
    if (entry) await this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  #stop(): void {
    this.#isLoaded = true;
    this.#stopped.happen();
    if (this.url) this.#parsed.happen();
  }

  #arrive(url: string): void {
    this.url = url;
    this.#emit({ type: 'navigated', url });
    if (!this.#historyTimer) this.#historyTimer = setTimeout(() => this.#reportHistory(), HISTORY_INTERVAL_MS);
  }

  #reportHistory(): void {
    this.#historyTimer = undefined;
    this.#history().then(
      (entries) => this.#emit({ type: 'history', canGoBack: entries.has(-1), canGoForward: entries.has(1) }),
      // The browser rejects the request while it switches documents.
      () => void this.#stopped.next().then(() => this.#reportHistory()),
    );
  }

  /** Returns the entries by their distance from the current one, without the initial blank page. */
  async #history() {
    const { entries, currentIndex } = await this.#session.send('Page.getNavigationHistory');
    const byDistance = new Map(entries.map((entry, index) => [index - currentIndex, entry]));
    if (entries[0]?.url === 'about:blank') byDistance.delete(-currentIndex);
    return byDistance;
  }

  /** Ends what would keep another page from loading. */
  async #freePage(): Promise<void> {
    // The browser loads a failed page again after 1 s, 5 s and so on, which would cancel a load that has just begun.
    if (this.#hasFailed) this.#session.send('Page.stopLoading').catch(() => undefined);
    await this.#interruptIfStuck();
  }

  /** An endless script or a dialog would also block the next page of the same site. */
  async #interruptIfStuck(): Promise<void> {
    // The browser holds scripts back until a requested document arrives.
    if (this.isPending) return;
    const probe = this.#session.send('Runtime.evaluate', { expression: '0' }).catch(() => true);
    const isStuck = async () => !(await withTimeout(probe, STUCK_MS, () => false)) && !this.isPending;
    // A loop may open its next dialog before the interruption reaches it.
    for (let attempt = 0; attempt < INTERRUPTIONS && (await isStuck()); attempt += 1) {
      this.#session.send('Runtime.terminateExecution').catch(() => undefined);
      this.#session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => undefined);
    }
  }
}
