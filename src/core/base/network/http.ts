import {
  type Agent,
  type ClientRequest,
  request as httpRequestOf,
  type IncomingHttpHeaders,
  type IncomingMessage,
} from 'node:http';
import { request as httpsRequestOf } from 'node:https';
import { Readable, pipeline as connect } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { constants, createUnzip } from 'node:zlib';
import { Deadline } from '#shared/lib/deadline';
import { ZarnError, errorCode } from '#shared/lib/errors';
import { tlsOptions } from './trust.ts';

export interface HttpOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Limits the whole request. */
  timeoutMs?: number;
  /** Limits how long the server may stay silent, in place of `timeoutMs`: a slow connection may take its time. */
  idleMs?: number;
  /** Message of the "TIMEOUT" error to throw on timeout. Without it, the signal's `TimeoutError` is thrown. */
  timeoutText?: string;
  signal?: AbortSignal;
  /** Proxy agent. Omit to connect directly. */
  agent?: Agent;
}

export interface HttpResponse {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
}

/** For callers that treat a response's status as a failure. */
export class HttpStatusError extends ZarnError {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message, 'HTTP_STATUS');
    this.status = status;
  }
}

const DEFAULT_TIMEOUT_MS = 30_000;
/** How long a connection may be silent before the system checks that the other side is still there. */
const KEEP_ALIVE_MS = 30_000;

/** Returns the full response whatever its status. Throws on a network error, timeout or cancellation. */
export async function httpRequest(url: string, options: HttpOptions = {}): Promise<HttpResponse> {
  const { idleMs, timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  const timeout = new AbortController();
  const deadline = new Deadline(idleMs ?? timeoutMs, () => {
    timeout.abort(new DOMException('Timed out', 'TimeoutError'));
  });
  const signal = options.signal ? AbortSignal.any([options.signal, timeout.signal]) : timeout.signal;
  try {
    const response = await openRequest(new URL(url), { ...options, signal });
    if (idleMs) response.on('data', () => deadline.refresh());
    return { status: response.statusCode ?? 0, headers: response.headers, text: await text(decodedBody(response)) };
  } catch (error) {
    const isTimedOut = timeout.signal.aborted && signal.reason === timeout.signal.reason;
    if (isTimedOut && options.timeoutText) throw new ZarnError(options.timeoutText, 'TIMEOUT', { cause: error });
    signal.throwIfAborted();
    throw error;
  } finally {
    deadline.clear();
  }
}

/** A server may compress a response without having been asked to. */
export function decodedBody(response: IncomingMessage): Readable {
  const encoding = response.headers['content-encoding']?.toLowerCase() ?? '';
  if (!['gzip', 'x-gzip', 'deflate'].includes(encoding)) return response;
  // The flush mode accepts an empty body.
  return connect(response, createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }), () => undefined);
}

export interface RequestOptions extends Omit<HttpOptions, 'timeoutMs' | 'idleMs' | 'timeoutText' | 'body'> {
  /** A stream isn't read until the connection is open, so it can still be retried over another route. */
  body?: string | Uint8Array | Readable;
}

const unsentErrors = new WeakSet();

/** Whether the request that threw this error had no connection yet, so that nothing of it can have been sent. */
export const isUnsent = (error: unknown) => unsentErrors.has(Object(error));

function noteUnsentErrors(request: ClientRequest, isSecure: boolean, signal?: AbortSignal): void {
  let isConnected = false;
  onceConnected(request, isSecure, () => (isConnected = true));
  request.on('error', (error) => {
    if (!isConnected && !signal?.aborted) unsentErrors.add(error);
  });
}

/** Pass it to a WebSocket as `finishRequest`, so that `isUnsent` also knows the errors of its handshake. */
export function sendHandshake(request: ClientRequest): void {
  noteUnsentErrors(request, request.protocol === 'https:');
  request.end();
}

/** Resolves when the response headers arrive. The caller must consume or destroy the response. */
export function openRequest(url: URL, options: RequestOptions): Promise<IncomingMessage> {
  const { method = 'GET', headers, body, agent, signal } = options;
  const isSecure = url.protocol === 'https:';
  return new Promise((resolve, reject) => {
    const accept = (response: IncomingMessage) => {
      // A redirect's address may hold letters that are not encoded. Node reads each of their bytes as a character.
      const encoded = response.headers.location?.replace(
        /[\u0080-\u00FF]/g,
        (byte) => `%${byte.charCodeAt(0).toString(16).toUpperCase()}`,
      );
      if (encoded) response.headers.location = encoded;
      resolve(response);
    };
    const request = isSecure
      ? httpsRequestOf(url, { method, headers, signal, agent, ...tlsOptions() }, accept)
      : httpRequestOf(url, { method, headers, signal, agent }, accept);
    // A connection that was lost during a sleep looks open, and an answer without a time limit would never end.
    request.setSocketKeepAlive(true, KEEP_ALIVE_MS);
    noteUnsentErrors(request, isSecure, signal);
    let hasResponse = false;
    request.once('response', () => (hasResponse = true));
    request.on('error', (error) => {
      // Retry if the server closed a keep-alive connection just as it was reused. The server may have acted on the
      // request, so anything but a read is left to the caller's own retry rules.
      const isRead = (method === 'GET' || method === 'HEAD') && body === undefined;
      const isRepeatable = request.reusedSocket && !hasResponse && isRead;
      if (isRepeatable && errorCode(error) === 'ECONNRESET') resolve(openRequest(url, options));
      else reject(error);
    });
    if (body instanceof Readable) sendStream(request, body, isSecure);
    else request.end(body);
  });
}

function onceConnected(request: ClientRequest, isSecure: boolean, callback: () => void): void {
  request.once('socket', (socket) => {
    if (request.reusedSocket || (!isSecure && !socket.connecting)) callback();
    else socket.once(isSecure ? 'secureConnect' : 'connect', callback);
  });
}

function sendStream(request: ClientRequest, body: Readable, isSecure: boolean): void {
  // A failure on either end destroys the request, whose "error" handler reports it.
  onceConnected(request, isSecure, () => void pipeline(body, request).catch(() => undefined));
  request.flushHeaders();
}
