import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import { HELPER_WORLD } from './page-helper.ts';

const withoutGlobals = (...names: string[]) =>
  // Not deleted, because the browser adds some of them to a worker only later.
  `for (const name of ${JSON.stringify(names)}) Object.defineProperty(globalThis, name, { value: undefined });`;

const WINDOW_GLOBALS = ['RTCPeerConnection', 'webkitRTCPeerConnection', 'WebTransport', 'SharedWorker'];
const WORKER = withoutGlobals('WebSocket', 'WebSocketStream', 'WebTransport');
const NO_SERVICE_WORKER = 'delete Navigator.prototype.serviceWorker;';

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
  #isOn = false;
  #scripts: Promise<Protocol.Page.AddScriptToEvaluateOnNewDocumentResponse>[] = [];

  constructor(session: DevToolsSession) {
    this.#session = session;
  }

  /**
   * Applies from the next document on. While it loads, the browser doesn't reply, but it runs the scripts before the
   * document's own.
   */
  set(isOn: boolean): void {
    if (isOn === this.#isOn) return;
    this.#isOn = isOn;
    for (const script of this.#scripts) {
      script
        .then((added) => this.#session.send('Page.removeScriptToEvaluateOnNewDocument', added))
        .catch(() => undefined);
    }
    this.#scripts = this.#add(this.#session, WINDOW_GLOBALS);
  }

  /** For a frame with a session of its own, before it runs. */
  setUpFrame(session: DevToolsSession): Promise<unknown> {
    return Promise.all(this.#add(session, WINDOW_GLOBALS));
  }

  /** For a window that the page opens, before it runs. Its workers couldn't be set up. */
  setUpPopup(session: DevToolsSession): Promise<unknown> {
    return Promise.all(this.#add(session, [...WINDOW_GLOBALS, 'Worker']));
  }

  /** For a worker, before it runs. */
  async setUpWorker(session: DevToolsSession): Promise<void> {
    if (this.#isOn) await session.send('Runtime.evaluate', { expression: WORKER });
  }

  #add(session: DevToolsSession, globals: string[]) {
    if (!this.#isOn) return [];
    const scripts = [
      { source: withoutGlobals(...globals) + NO_SERVICE_WORKER },
      { source: OWN_SOCKETS, worldName: HELPER_WORLD },
    ];
    return scripts.map((script) => session.send('Page.addScriptToEvaluateOnNewDocument', script));
  }
}
