import { type Agent, request as httpRequestOf, type IncomingHttpHeaders, type IncomingMessage } from 'node:http';
import { request as httpsRequestOf } from 'node:https';
import { text } from 'node:stream/consumers';
import { tlsOptions } from './trust.ts';

export interface HttpOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  timeoutMs?: number;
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
    signal.throwIfAborted();
    throw error;
  }
}

/** The answer as soon as it begins. Whoever asks has to read it, or to destroy it. */
export function openRequest(url: URL, options: Omit<HttpOptions, 'timeoutMs'>): Promise<IncomingMessage> {
  const { method = 'GET', headers, body, agent, signal } = options;
  return new Promise((resolve, reject) => {
    const request =
      url.protocol === 'https:'
        ? httpsRequestOf(url, { method, headers, signal, agent, ...tlsOptions() }, resolve)
        : httpRequestOf(url, { method, headers, signal, agent }, resolve);
    request.on('error', reject);
    request.end(body);
  });
}
