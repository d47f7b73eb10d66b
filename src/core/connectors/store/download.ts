/*
 * Fetches a package over HTTPS into one Buffer, within a time limit and a size limit. The download
 * runs under withTimeout, follows redirects by hand so that each address is checked before it is
 * requested, and then collects the body chunk by chunk. A single abort controller spans all
 * requests of a download and is aborted at the end, whatever the outcome.
 */
import { setImmediate } from 'node:timers/promises';
import { connectorPackUrl } from '#shared/connectors/ids';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import type { Fetcher } from '../collaborators.ts';
import { refuse } from '../errors.ts';

export const CONNECTOR_PACK_MAX_BYTES = 128 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 120_000;
const MAX_REDIRECTS = 5;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];
const CHUNKS_PER_SLICE = 128;

export type PackageDownloader = (url: string, signal: AbortSignal, id: string) => Promise<Buffer>;

/** The bytes are not verified here: the package carries its own signature. */
export async function downloadConnectorPack(
  url: string,
  fetcher: Fetcher = fetch,
  signal?: AbortSignal,
): Promise<Buffer> {
  // Aborting this in the finally block stops a request or body read that is still running after a
  // timeout or a cancel.
  const connections = new AbortController();
  const download = () => follow(url, fetcher, connections.signal);
  try {
    return await withTimeout(download, DOWNLOAD_TIMEOUT_MS, throwTimeout('连接器包下载超时，请检查网络后重试'), signal);
  } finally {
    connections.abort();
  }
}

async function follow(address: string, fetcher: Fetcher, signal: AbortSignal): Promise<Buffer> {
  // The bound is inclusive: five redirects and the final answer make six requests, and a sixth
  // redirect ends the loop.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const url = connectorPackUrl(address) ?? refuse('连接器包及重定向地址必须为 HTTPS');
    const { ok, status, headers, body } = await fetcher(url, { redirect: 'manual', signal });
    if (!REDIRECT_STATUSES.includes(status)) {
      if (!ok || !body) refuse(`连接器包下载失败 HTTP ${status}`);
      // This is just an early exit. A missing header gives 0 and a malformed one NaN, and both
      // pass, so readBody counts the real bytes.
      assertSize(Number(headers.get('content-length')));
      return readBody(body);
    }
    await body?.cancel();
    const location = headers.get('location') || refuse('连接器包下载重定向缺少地址');
    // A relative location is resolved against the current address: "next" seen at "/a" leads to
    // "/next".
    address = URL.canParse(location, url) ? new URL(location, url).href : '';
  }
  return refuse('连接器包下载重定向超过上限');
}

function assertSize(bytes: number): void {
  if (bytes > CONNECTOR_PACK_MAX_BYTES) refuse('连接器包超过大小上限');
}

async function readBody(body: ReadableStream<Uint8Array>): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    assertSize(size);
    chunks.push(chunk);
  }
  // Joining a large package in one step would block the event loop.
  const bytes = Buffer.allocUnsafe(size);
  // allocUnsafe leaves old memory in the buffer, but the chunks add up to exactly `size` bytes and
  // overwrite all of it.
  let offset = 0;
  for (const [index, chunk] of chunks.entries()) {
    bytes.set(chunk, offset);
    offset += chunk.length;
    if (index % CHUNKS_PER_SLICE === 0) await setImmediate();
  }
  return bytes;
}
