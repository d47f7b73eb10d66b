/*
 * Fetches a file over HTTP, and offers a digest check for the result and a loop that tries sources
 * in order. One idle timer spans the whole chain of redirects and restarts with each response and
 * chunk, so a slow download may take any time as long as bytes keep coming.
 */
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { type NetworkRoutes, openRequest, sha256OfFile } from '#core/base';
import type { PerArch } from '#shared/connectors/runtime-spec';
import type { ServiceContext } from '../context.ts';

const MAX_REDIRECTS = 5;
const IDLE_MS = 60_000;
const headers = { 'user-agent': 'zarn-desktop-connector-installer' };

export const ARCH_PLACEHOLDER = process.arch === 'arm64' ? 'arm64' : 'amd64';

export function downloadFile({ options, signal }: ServiceContext, url: string, file: string): Promise<void> {
  // A replacement downloader gets neither the signal nor the routes.
  return options.fileDownloader?.(url, file) ?? downloadFileWithRedirects(url, file, options.routes, { signal });
}

/** Accepts plain HTTP, because every caller checks a digest, but never a step down to it. */
export async function downloadFileWithRedirects(
  address: string,
  file: string,
  routes: Pick<NetworkRoutes, 'requestWithProxyFallback'>,
  { idleMs = IDLE_MS, signal: ended }: { idleMs?: number; signal?: AbortSignal } = {},
): Promise<void> {
  const idle = new AbortController();
  // Either the idle timer or the caller's signal ends the request and the writing of the body.
  const signal = ended ? AbortSignal.any([idle.signal, ended]) : idle.signal;
  const timer = setTimeout(() => idle.abort(new Error('下载超时（60s 无响应）')), idleMs);
  async function* watched(body: AsyncIterable<Buffer>) {
    for await (const chunk of body) {
      timer.refresh();
      yield chunk;
    }
  }
  async function fetchInto(url: URL, redirectsLeft: number): Promise<void> {
    const response = await routes.requestWithProxyFallback(url.href, (agent) =>
      openRequest(url, { agent, headers, signal }),
    );
    timer.refresh();
    const status = response.statusCode ?? 0;
    // The body passes through watched on its way to the file, which is what restarts the timer for
    // each chunk.
    if (status >= 200 && status < 300) return pipeline(response, watched, createWriteStream(file), { signal });
    response.destroy();
    const { location } = response.headers;
    if (status < 300 || status > 399 || !location) throw new Error(`下载失败（HTTP ${status}）`);
    // Five redirects are followed, so the sixth one in a row ends the download.
    if (redirectsLeft === 0) throw new Error('下载重定向次数过多');
    // A relative location is resolved against the address that sent it.
    const next = new URL(location, url);
    if (url.protocol === 'https:' && next.protocol !== 'https:') throw new Error('下载被重定向到非 HTTPS 地址');
    return fetchInto(next, redirectsLeft - 1);
  }

  try {
    await fetchInto(new URL(address), MAX_REDIRECTS);
  } catch (error) {
    // After an abort this throws the signal's reason, such as the timeout error, in place of the
    // general abort error from the stream.
    signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

export function digestForThisMachine(digests: PerArch | undefined): string {
  const digest = digests?.[process.arch];
  if (!digest) throw new Error(`不支持的连接器架构: ${process.arch}`);
  return digest;
}

export async function assertDigest(id: string, file: string, expected: string | undefined): Promise<void> {
  if ((await sha256OfFile(file)) !== expected) throw new Error(`${id} 下载包 SHA256 校验失败`);
}

/** Returns the first candidate for which `attempt` succeeds, or throws the last error. */
export async function firstThatWorks(
  candidates: string[],
  attempt: (candidate: string) => Promise<void>,
  onFailure: (candidate: string, error: unknown) => void,
): Promise<string> {
  // An empty list never enters the loop, so this is the error that it gives.
  let lastError: unknown = new Error('未配置下载地址');
  for (const candidate of candidates) {
    try {
      await attempt(candidate);
      return candidate;
    } catch (error) {
      onFailure(candidate, error);
      lastError = error;
    }
  }
  throw lastError;
}
