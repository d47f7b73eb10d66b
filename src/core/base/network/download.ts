/*
 * Downloads an address into a file and follows redirects itself, so that the scheme of each hop
 * can be checked. downloadFile gets the final response from follow, then pipes the body through a
 * counter into the file. One idle deadline covers both phases: each response and each chunk pushes
 * it back, and its expiry aborts the signal that also carries the caller's cancellation.
 */
import { createWriteStream } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { Deadline } from '#shared/lib/deadline';
import { ZarnError } from '#shared/lib/errors';
import { HttpStatusError, openRequest } from './http.ts';
import type { NetworkRoutes } from './routes.ts';

const MAX_REDIRECTS = 5;
const DOWNLOAD_TIMEOUT_MS = 60_000;
const MAX_BYTES = 256 * 1024 * 1024;

export interface DownloadOptions {
  routes: Pick<NetworkRoutes, 'requestWithProxyFallback'>;
  /** What is downloaded, such as "技能安装包". Error messages begin with it. */
  label: string;
  signal?: AbortSignal;
  maxBytes?: number;
  /** How long the server may stay silent. */
  idleMs?: number;
}

/** Streams an address into a file, over HTTPS on every hop. A failure may leave a partial file behind. */
export async function downloadFile(url: string, file: string, options: DownloadOptions): Promise<void> {
  const { label, maxBytes = MAX_BYTES, idleMs = DOWNLOAD_TIMEOUT_MS } = options;
  const idle = new AbortController();
  const deadline = new Deadline(idleMs, () => idle.abort(new ZarnError(`${label}下载超时`, 'TIMEOUT')));
  const signal = options.signal ? AbortSignal.any([options.signal, idle.signal]) : idle.signal;
  // Counts the bytes that really arrive, whatever length the server declares. The chunk that
  // crosses the limit is not passed on, but earlier ones may already be in the file.
  async function* counted(body: AsyncIterable<Buffer>) {
    let bytes = 0;
    for await (const chunk of body) {
      deadline.refresh();
      bytes += chunk.length;
      if (bytes > maxBytes) throw new ZarnError(`${label}下载失败：文件过大`, 'DOWNLOAD_TOO_LARGE');
      yield chunk;
    }
  }
  try {
    const response = await follow(url, { ...options, signal }, () => deadline.refresh());
    await pipeline(response, counted, createWriteStream(file), { signal });
  } catch (error) {
    // An abort can surface as some stream or request error. Throwing the signal's reason first
    // reports the timeout or the caller's own reason instead.
    signal.throwIfAborted();
    // A problem with the local file, such as a full disk, must not be reported as a network
    // failure.
    if (error instanceof ZarnError || isFileError(error)) throw error;
    throw new ZarnError(`${label}下载失败：网络连接中断，请检查网络后重试`, 'DOWNLOAD_FAILED', { cause: error });
  } finally {
    deadline.clear();
  }
}

async function follow(address: string, options: DownloadOptions, onResponse: () => void): Promise<IncomingMessage> {
  const { routes, label, signal } = options;
  if (!URL.canParse(address) || !isHttpsUrl(address)) {
    throw new ZarnError(`${label}地址非法（仅支持 https）`, 'DOWNLOAD_NOT_HTTPS');
  }
  let url = new URL(address);
  // Counts the redirects already followed, so at most six hops are requested and a sixth redirect
  // fails.
  for (let redirects = 0; ; redirects += 1) {
    const response = await routes.requestWithProxyFallback(url.href, (agent) => openRequest(url, { agent, signal }));
    onResponse();
    const { statusCode: status = 0, headers } = response;
    if (status === 200) return response;
    // Only a 200 response is read. Any other must be destroyed, or its unread body would hold the
    // connection.
    response.destroy();
    // A 304 has no location, so it ends here as a plain status error.
    if (status < 300 || status > 399 || !headers.location) {
      throw new HttpStatusError(`${label}下载失败（HTTP ${status}）`, status);
    }
    if (redirects === MAX_REDIRECTS) throw new ZarnError(`${label}下载失败：重定向次数过多`, 'DOWNLOAD_FAILED');
    // A relative location is resolved against the current hop, not the first address.
    url = new URL(headers.location, url);
    if (url.protocol !== 'https:') {
      throw new ZarnError(`${label}下载失败：重定向地址非法（仅支持 https）`, 'DOWNLOAD_NOT_HTTPS');
    }
  }
}

function isFileError(error: unknown): boolean {
  // Object() turns null and undefined into an empty object, which can be destructured without
  // throwing.
  const { path, code } = Object(error) as NodeJS.ErrnoException;
  return path !== undefined || code === 'ENOSPC';
}

export function isHttpsUrl(url: string): boolean {
  return /^https:\/\//i.test(url);
}

/** The query and the fragment may carry an access grant, so they are neither logged nor stored. */
export function stripUrlQuery(url: string): string {
  return url.trim().replace(/[?#].*$/s, '');
}
