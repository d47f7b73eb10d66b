import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { HELPER_WORLD } from './page-helper.ts';

const withoutGlobals = (names: string[]) =>
  // Not deleted, because the browser adds some of them to a worker only later.
  `for (const name of ${JSON.stringify(names)}) Object.defineProperty(globalThis, name, { value: undefined });`;

const WINDOW_GLOBALS = [
  'RTCPeerConnection',
  'webkitRTCPeerConnection',
  'WebTransport',
  'SharedWorker',
  // Requests a description of each way to pay.
  'PaymentRequest',
];
const WORKER = withoutGlobals(['WebSocket', 'WebSocketStream', 'WebTransport']);
const NO_HIDDEN_REQUESTS = `for (const name of ['serviceWorker', 'credentials']) delete Navigator.prototype[name];`;

/**
 * Limits WebSockets to the document's own host, for example to reload it after a change. Its blank, "blob:" and "srcdoc"
 * frames inherit the policy. In a response from a server, the browser would ignore an added header.
 */
const OWN_SOCKETS = `if (/^(?:http|file)/.test(location.protocol)) {
  const create = (name) => document.createElementNS('http://www.w3.org/1999/xhtml', name);
  const [root, head, policy] = ['html', 'head', 'meta'].map(create);
  const host = location.hostname;
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = "connect-src 'self' http: https: data: blob:" + (host && \` ws://\${host}:* wss://\${host}:*\`);
  head.append(policy);
  root.append(head);
  document.append(root);
  root.remove();
}`;

/** Takes from pages the connections whose requests don't pause, so that nothing can be sent without being asked about. */
export class Confinement {
  readonly #session: DevToolsSession;
  readonly #origins = new Set<string>();
  readonly #scripts: Promise<Protocol.Page.AddScriptToEvaluateOnNewDocumentResponse>[] = [];

  constructor(session: DevToolsSession) {
    this.#session = session;
  }

  /**
   * Applies to the origin's pages from the next document on. While that loads, the browser doesn't reply, but it runs the
   * scripts before the document's own.
   */
  add(origin: string): void {
    if (this.#origins.has(origin)) return;
    this.#origins.add(origin);
    const scripts = this.#addScripts(this.#session, WINDOW_GLOBALS);
    this.#scripts.push(...scripts);
    // The page may close before they are added.
    Promise.all(scripts).catch(() => undefined);
  }

  /** Call only when a page of another origin has arrived: until then, the old one could go on. */
  end(): void {
    for (const script of this.#scripts.splice(0)) {
      script
        .then((added) => this.#session.send('Page.removeScriptToEvaluateOnNewDocument', added))
        .catch(() => undefined);
    }
    this.#origins.clear();
  }

  /** For a frame with a session of its own, before it runs. */
  setUpFrame(session: DevToolsSession): Promise<unknown> {
    return Promise.all(this.#addScripts(session, WINDOW_GLOBALS));
  }

  /** For a window that the page opens, before it runs. Its workers couldn't be set up. */
  setUpPopup(session: DevToolsSession): Promise<unknown> {
    return Promise.all(this.#addScripts(session, [...WINDOW_GLOBALS, 'Worker']));
  }

  /** For a worker, before it runs. */
  async setUpWorker(session: DevToolsSession): Promise<void> {
    if (this.#origins.size > 0) await session.send('Runtime.evaluate', { expression: WORKER });
  }

  #addScripts(session: DevToolsSession, globals: string[]) {
    if (this.#origins.size === 0) return [];
    // A page from disk, or one without an address of its own, has one of the last two.
    const origins = JSON.stringify([...this.#origins, 'file://', 'null']);
    const isConfined = `${origins}.includes([location.origin, ...location.ancestorOrigins].at(-1))`;
    const scripts = [
      { source: `if (${isConfined}) { ${withoutGlobals(globals)} ${NO_HIDDEN_REQUESTS} }` },
      { source: `if (${isConfined}) { ${OWN_SOCKETS} }`, worldName: HELPER_WORLD },
    ];
    return scripts.map((script) => session.send('Page.addScriptToEvaluateOnNewDocument', script));
  }
}
