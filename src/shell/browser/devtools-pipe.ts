import type { Readable, Writable } from 'node:stream';
import { type DevToolsMessage, DevToolsSession } from './devtools-session.ts';

const SEPARATOR = 0;
const BROWSER = '';

/** The browser's debugging protocol over a pipe: JSON messages, each terminated by a zero byte. */
export class DevToolsPipe {
  readonly #toBrowser: Writable;
  readonly #sessions = new Map<string, DevToolsSession>();
  #partial: Buffer[] = [];
  readonly browser: DevToolsSession;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser;
    this.browser = this.#open(BROWSER);
    // A broken pipe also closes `fromBrowser`, which is handled below.
    toBrowser.on('error', () => undefined);
    fromBrowser.on('error', () => undefined);
    fromBrowser.on('data', (chunk: Buffer) => this.#read(chunk));
    fromBrowser.on('close', () => {
      for (const session of this.#sessions.values()) session.end();
    });
  }

  /** Returns the session of an attached page, or of a frame attached to a page's session. */
  page(sessionId: string): DevToolsSession {
    return this.#sessions.get(sessionId) ?? this.#open(sessionId);
  }

  #open(sessionId: string): DevToolsSession {
    const address = sessionId === BROWSER ? {} : { sessionId };
    const session = new DevToolsSession((message) => {
      this.#toBrowser.write(`${JSON.stringify({ ...message, ...address })}\0`);
    });
    this.#sessions.set(sessionId, session);
    const attached = new Set<string>();
    const end = (id: string) => {
      attached.delete(id);
      this.#sessions.get(id)?.end();
      this.#sessions.delete(id);
    };
    session.on('Target.attachedToTarget', (child) => attached.add(child.sessionId));
    session.on('Target.detachedFromTarget', (child) => end(child.sessionId));
    // Nothing reports the end of the frames in a page that has closed.
    void session.closed.then(() => attached.forEach(end));
    return session;
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(SEPARATOR); end >= 0; end = chunk.indexOf(SEPARATOR, start)) {
      const text = Buffer.concat([...this.#partial, chunk.subarray(start, end)]).toString();
      this.#partial = [];
      start = end + 1;
      const message = JSON.parse(text) as DevToolsMessage;
      this.#sessions.get(message.sessionId ?? BROWSER)?.receive(message);
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start));
  }
}
