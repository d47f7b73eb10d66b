import { open } from 'node:fs/promises';
import type { Agent, IncomingMessage } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { HttpStatusError, openRequest } from '#core/base';
import { fileTypeOf, previewKindOf } from '#shared/files/preview-kinds';
import { withTimeout } from '#shared/lib/async';
import { Deadline } from '#shared/lib/deadline';
import { ZarnError, errorCode } from '#shared/lib/errors';
import { formatBytes } from '#shared/lib/format-bytes';

const CLOSE_WAIT_MS = 1_000;
const SLOWEST_BYTES_PER_MS = 50;
const FLUSHED_BYTES = 16 * 1024 * 1024;

/** Where a network wants a sign-in first, its login page arrives instead of the file. */
const LOGIN_PAGE_TEXT = '收到的是网页，不是这个文件，可能要先登录所在的网络';

export interface Hop {
  url: URL;
  fileName: string;
  partPath: string;
  headers?: Record<string, string>;
  agent?: Agent;
  signal?: AbortSignal;
  /** Time for the whole hop. A large file gets more. */
  timeoutMs: number;
  /** How long the server may stay silent, also before it responds. */
  inactivityMs: number;
  maxBytes: number;
  expectedBytes?: number;
  onProgress?: (receivedBytes: number, totalBytes: number | null) => void;
}

export function overLimitError(maxBytes: number): ZarnError {
  return new ZarnError(`文件超过下载上限（${formatBytes(maxBytes)}）`, 'OVER_LIMIT');
}

export const isOverLimitError = (error: unknown) => errorCode(error) === 'OVER_LIMIT';

/** Makes one request. Returns the target of a redirect, or undefined once the part file is complete. */
export async function hop(request: Hop): Promise<URL | undefined> {
  const { url, agent } = request;
  const timeout = new AbortController();
  const signal = request.signal ? AbortSignal.any([request.signal, timeout.signal]) : timeout.signal;
  const abortAfter = (ms: number, text: string) =>
    new Deadline(ms, () => timeout.abort(new ZarnError(text, 'TIMEOUT')));
  const limitTotal = (bytes = 0) => abortAfter(resolveTotalTimeoutMs(request.timeoutMs, bytes), '下载超时');
  let total = limitTotal(request.expectedBytes);
  const idle = abortAfter(request.inactivityMs, '下载超时（无数据）');
  try {
    // Without compression, the byte counts match the announced length.
    const headers = { 'accept-encoding': 'identity', ...request.headers };
    const response = await openRequest(url, { headers, agent, signal });
    const status = response.statusCode ?? 0;
    if (status < 200 || status > 299) {
      response.destroy();
      const { location } = response.headers;
      if (status >= 300 && status <= 399 && location) return new URL(location, url);
      throw new HttpStatusError(`下载失败（HTTP ${status}）`, status);
    }
    // The caller may not have known the size.
    const length = Number(response.headers['content-length']);
    if (length > request.maxBytes) {
      response.destroy();
      throw overLimitError(request.maxBytes);
    }
    if (length > (request.expectedBytes ?? 0)) {
      total.clear();
      total = limitTotal(length);
    }
    idle.refresh();
    await writePartFile(response, request, signal, idle);
    return undefined;
  } catch (error) {
    throw timeout.signal.aborted ? timeout.signal.reason : error;
  } finally {
    total.clear();
    idle.clear();
  }
}

/** Returns as long as a slow connection needs. */
function resolveTotalTimeoutMs(baseMs: number, bytes: number): number {
  return Math.max(baseMs, Math.ceil(bytes / SLOWEST_BYTES_PER_MS));
}

/**
 * Returns how a login page begins that arrives in place of the file, or undefined if the file may begin so itself. A store
 * may call any file a page, and an old Office file that a program has exported often is one.
 */
function loginPageStart(fileName: string): RegExp | undefined {
  if (/\.(?:md|txt|csv|json)$/i.test(fileName)) return /^(?:\xef\xbb\xbf)?\s*<(?:!doctype html|html)\b/i;
  const isText = previewKindOf(fileName) === 'text' || /\.svg$/i.test(fileName);
  return isText && fileTypeOf(fileName).icon !== 'archive' ? undefined : /^(?:\xef\xbb\xbf)?\s*</;
}

async function writePartFile(response: IncomingMessage, request: Hop, signal: AbortSignal, idle: Deadline) {
  const sizes = [Number(response.headers['content-length']), request.expectedBytes ?? 0];
  const totalBytes = sizes.find((size) => Number.isFinite(size) && size > 0) ?? null;
  const isCalledPage = /^text\/html\b/i.test(response.headers['content-type'] ?? '');
  const loginPage = isCalledPage && sizes[0] !== request.expectedBytes ? loginPageStart(request.fileName) : undefined;
  const handle = await open(request.partPath, 'w').catch((error: unknown) => {
    response.destroy();
    throw error;
  });
  // Otherwise a power cut leaves an empty file that passes for a complete one.
  const file = handle.createWriteStream({ flush: true });
  let received = 0;
  let flushed = 0;
  let isFlushing = false;
  async function* count(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      if (received === 0 && loginPage?.test(chunk.toString('latin1', 0, 1024)))
        throw new ZarnError(LOGIN_PAGE_TEXT, 'LOGIN_PAGE');
      received += chunk.length;
      if (received > request.maxBytes) throw overLimitError(request.maxBytes);
      // While more arrives, so that little is left for the end. On a slow disk, several at once would block all file access.
      if (!isFlushing && received - flushed >= FLUSHED_BYTES) {
        flushed = received;
        isFlushing = true;
        handle.datasync().then(
          () => (isFlushing = false),
          (error: Error) => file.destroy(error),
        );
      }
      request.onProgress?.(received, totalBytes);
      idle.refresh();
      yield chunk;
    }
    // What is left is the disk's work.
    idle.clear();
  }
  const closed = new Promise<void>((resolve) => file.once('close', resolve));
  try {
    await pipeline(count(response), file, { signal });
    // Without a length or chunks, a cut connection looks like the end of the file.
    const { 'content-length': length, 'transfer-encoding': encoding } = response.headers;
    if (!length && !encoding && received < (request.expectedBytes ?? 0))
      throw new ZarnError('下载不完整，请重试', 'INCOMPLETE');
  } finally {
    response.destroy();
    // Windows can neither rename nor delete a file that is still open.
    await withTimeout(closed, CLOSE_WAIT_MS, () => {});
  }
}
