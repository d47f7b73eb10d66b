/*
 * Receives the outcome of a browser authorization on a small HTTP server bound to 127.0.0.1.
 * `openCallback` creates a random state, starts listening and returns the redirect URL along with
 * a promise of the code. Requests pass `callbackQuery`, which compares their state, before they
 * may settle that promise. A timeout, an abort and `close` reject the same promise, so whichever
 * event comes first decides and later ones change nothing. Callers must call `close` to free the
 * port, the timer and the signal listener.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { type IncomingMessage, createServer } from 'node:http';
import { fail, mcpError } from '../errors.ts';
import { isText, isTimeout } from '../values.ts';

const MAX_CODE_LENGTH = 4096;
const ORIGIN = 'http://127.0.0.1';
const PATH = '/callback';

export interface Callback {
  state: string;
  redirectUrl: string;
  code: Promise<string>;
  close(): Promise<void>;
}

/**
 * 32 bytes become 43 base64url characters, which need no escaping in a URL.
 */
export function randomText(): string {
  return randomBytes(32).toString('base64url');
}

/** Returns the port of an earlier redirect URL, or 0 for any other address. */
export function callbackPortOf(redirectUrl = ''): number {
  if (!URL.canParse(redirectUrl)) return 0;
  const { protocol, hostname, pathname, port } = new URL(redirectUrl);
  return `${protocol}//${hostname}${pathname}` === ORIGIN + PATH ? Number(port) : 0;
}

/** Starts the loopback server to which the browser brings the authorization code. */
export async function openCallback(signal: AbortSignal, timeoutMs: number, port: number): Promise<Callback> {
  if (!isTimeout(timeoutMs) || !Number.isInteger(port) || port < 0 || port > 65_535) fail('INVALID_CONFIGURATION');
  const state = randomText();
  let accept!: (code: string) => void;
  let reject!: (error: Error) => void;
  // The executor runs synchronously, so both functions are assigned before any request or timer
  // can use them.
  const code = new Promise<string>((...settle) => ([accept, reject] = settle));
  // The wait can fail before anybody awaits it.
  code.catch(() => undefined);

  function judge(request: IncomingMessage): [status: number, text: string] {
    const query = callbackQuery(request, state);
    if (!query) return [400, 'Invalid authorization callback.'];
    if (query.has('error')) {
      reject(mcpError('AUTH_CANCELLED'));
      return [200, 'Authorization cancelled.'];
    }
    const received = query.get('code');
    // The promise stays pending here, so a later request that does carry a code can still succeed.
    if (!isText(received, MAX_CODE_LENGTH)) return [400, 'Missing authorization code.'];
    accept(received);
    return [200, 'Authorization received. Return to PelvoDevu.'];
  }

  const server = createServer((request, response) => {
    const [status, text] = judge(request);
    response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' }).end(text);
  });
  // `once` rejects if the server emits "error" first, for example because the port is taken.
  await once(server.listen(port, '127.0.0.1'), 'listening').catch(() => fail('CALLBACK_UNAVAILABLE'));
  const address = server.address();
  if (!address || typeof address === 'string') {
    server.close();
    fail('CALLBACK_UNAVAILABLE');
  }

  const abort = () => reject(mcpError('MCP_ABORTED'));
  const timer = setTimeout(() => reject(mcpError('AUTH_TIMEOUT')), timeoutMs);
  signal.addEventListener('abort', abort);
  // A signal that was aborted earlier fires no further event, so its state is checked as well.
  if (signal.aborted) abort();
  return {
    state,
    code,
    redirectUrl: `${ORIGIN}:${address.port}${PATH}`,
    async close() {
      clearTimeout(timer);
      signal.removeEventListener('abort', abort);
      // This has no effect once a code was accepted. Otherwise it releases whoever still awaits
      // the code.
      reject(mcpError('AUTH_CANCELLED'));
      // Lets the last response reach the socket before that is dropped.
      await new Promise(setImmediate);
      // "close" fires only after the last connection has ended, so open keep-alive connections are
      // cut before the wait.
      const closed = once(server.close(), 'close');
      server.closeAllConnections();
      await closed;
    },
  };
}

function callbackQuery({ method, url = '' }: IncomingMessage, state: string): URLSearchParams | undefined {
  if (method !== 'GET' || !URL.canParse(url, ORIGIN)) return undefined;
  const { pathname, searchParams } = new URL(url, ORIGIN);
  const [given, expected] = [Buffer.from(searchParams.get('state') ?? ''), Buffer.from(state)];
  // `timingSafeEqual` throws on buffers of different lengths, so the lengths are compared first. A
  // missing state counts as empty and fails there.
  const isOurs = pathname === PATH && given.length === expected.length && timingSafeEqual(given, expected);
  return isOurs ? searchParams : undefined;
}
