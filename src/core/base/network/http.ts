import {
  type Agent,
  type ClientRequest,
  request as httpRequestOf,
  type IncomingHttpHeaders,
  type IncomingMessage,
} from 'node:http';
import { request as httpsRequestOf } from 'node:https';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { errorCode } from '#shared/lib/errors';
import { tlsOptions } from './trust.ts';

export interface HttpOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  timeoutMs?: number;
  /** What the failure says when the time is over. */
  timeoutText?: string;
  signal?: AbortSignal;
  /** Of the route to take; straight when left out. */
  agent?: Agent;
}

export interface HttpResponse {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
}

const DEFAULT_TIMEOUT_MS = 30_000;

/** One request, answered whole whatever its status; fails only when no whole answer came in time. */
export async function httpRequest(url: string, options: HttpOptions = {}): Promise<HttpResponse> {
  const timeout = AbortSignal.timeout(options.timeoutMs ?? DEFAULT_TIMEOUT_MS);
  const signal = options.signal ? AbortSignal.any([options.signal, timeout]) : timeout;
  try {
    const response = await openRequest(new URL(url), { ...options, signal });
    return { status: response.statusCode ?? 0, headers: response.headers, text: await text(response) };
  } catch (error) {
    const isOver = timeout.aborted && signal.reason === timeout.reason;
    if (isOver && options.timeoutText) throw new Error(options.timeoutText, { cause: error });
    signal.throwIfAborted();
    throw error;
  }
}

export interface RequestOptions extends Omit<HttpOptions, 'timeoutMs' | 'timeoutText' | 'body'> {
  /** Nothing of a stream is taken before there is a connection, so that it can still go another way. */
  body?: string | Uint8Array | Readable;
}

/** The answer as soon as it begins. Whoever asks has to read it, or to destroy it. */
export function openRequest(url: URL, options: RequestOptions): Promise<IncomingMessage> {
  const { method = 'GET', headers, body, agent, signal } = options;
  return new Promise((resolve, reject) => {
    const request =
      url.protocol === 'https:'
        ? httpsRequestOf(url, { method, headers, signal, agent, ...tlsOptions() }, resolve)
        : httpRequestOf(url, { method, headers, signal, agent }, resolve);
    request.on('error', (error) => {
      // The service closed a kept connection just as it was used again.
      const isRepeatable = request.reusedSocket && !(body instanceof Readable);
      if (isRepeatable && errorCode(error) === 'ECONNRESET') resolve(openRequest(url, options));
      else reject(error);
    });
    if (body instanceof Readable) sendStream(request, body, url.protocol === 'https:');
    else request.end(body);
  });
}

function sendStream(request: ClientRequest, body: Readable, isSecure: boolean): void {
  // A failure on either side ends the request, which tells it.
  const send = () => void pipeline(body, request).catch(() => undefined);
  request.once('socket', (socket) => {
    if (request.reusedSocket || (!isSecure && !socket.connecting)) send();
    else socket.once(isSecure ? 'secureConnect' : 'connect', send);
  });
  request.flushHeaders();
}
