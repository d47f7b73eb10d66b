import type { Agent, IncomingHttpHeaders, IncomingMessage } from 'node:http';
import type { Readable } from 'node:stream';
import { type NetworkRoutes, openRequest } from '#core/base';
import { CallError } from './call-error.ts';

export type Headers = Record<string, string>;

/** Hop-by-hop headers and the service's cookies. */
const STRIP_HEADERS = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'set-cookie',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

export function endToEndHeaders(headers: IncomingHttpHeaders): Headers {
  const kept: Headers = {};
  for (const [name, value] of Object.entries(headers)) {
    if (value === undefined || STRIP_HEADERS.has(name)) continue;
    kept[name] = Array.isArray(value) ? value.join(', ') : value;
  }
  return kept;
}

/** Headers that apply only to the local server. */
const LOCAL_HEADERS = ['authorization', 'cookie', 'expect', 'host'];

/** The headers of an agent request to forward upstream. */
export function forwardedHeaders(request: IncomingMessage): Headers {
  const headers = endToEndHeaders(request.headers);
  for (const name of LOCAL_HEADERS) delete headers[name];
  return headers;
}

/**
 * The query of the base, such as an API version, goes with each request.
 * Throws if the path escapes the service's base path, so that the credential can't be sent elsewhere.
 */
export function upstreamUrl(serviceBase: string, path: string): URL {
  const base = new URL(serviceBase);
  const prefix = base.pathname.replace(/\/+$/, '');
  const url = new URL(base.origin + prefix + (path.startsWith('/') ? path : `/${path}`));
  if (!url.pathname.startsWith(`${prefix}/`)) throw new CallError(404, '本地代理不提供该地址');
  if (base.search) url.search = url.search ? `${base.search}&${url.search.slice(1)}` : base.search;
  return url;
}

export interface UpstreamCall {
  url: URL;
  method: string;
  headers: Headers;
  body: Buffer | Readable;
  signal: AbortSignal;
}

/** Resolves when the response headers arrive. Plain HTTP URLs bypass the network proxy. */
export function openUpstream(call: UpstreamCall, routes: NetworkRoutes): Promise<IncomingMessage> {
  const { url, headers, body, ...options } = call;
  const length: Headers = Buffer.isBuffer(body) ? { 'content-length': String(body.length) } : {};
  const open = (agent?: Agent) => openRequest(url, { ...options, headers: { ...headers, ...length }, body, agent });
  return url.protocol === 'https:' ? routes.requestWithProxyFallback(url.href, open) : open();
}
