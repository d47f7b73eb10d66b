/*
 * Turns request input into checked values: a whole JSON body, a JSON prefix of known length, or a
 * file name from a header. The body reader consumes the stream, while the prefix reader detaches
 * itself so that another consumer can take over the remaining bytes.
 */
import type { Readable } from 'node:stream';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { percentDecoded } from '#shared/lib/percent-decoded';

export const MAX_JSON_BYTES = 256 * 1024;
const PREFIX_TIMEOUT_MS = 10_000;
const MAX_FILE_NAME_LENGTH = 128;

/** An oversized body is read to its end, so that the client gets the reply instead of a reset connection. */
export async function readJsonBody(request: AsyncIterable<Buffer>): Promise<Fields> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Forgets what was collected, so memory stays bounded while the loop goes on reading. Exactly
    // 262144 bytes still pass.
    if (size > MAX_JSON_BYTES) chunks.length = 0;
    else chunks.push(chunk);
  }
  if (size > MAX_JSON_BYTES) throw new ZarnError(`请求体超过 ${MAX_JSON_BYTES} 字节`, 'TOO_LARGE');
  return parseJsonObject(Buffer.concat(chunks).toString());
}

export function parseJsonObject(text: string): Fields {
  // A blank body counts as an empty object, so callers may omit it.
  const value = text.trim() ? parseJson(text.trim()) : {};
  if (isFields(value)) return value;
  throw new Error(value === undefined ? '请求体不是合法 JSON' : '请求体不是 JSON 对象');
}

/** Reads the first `length` bytes, and leaves the rest in the stream. */
export function readPrefix(request: Readable, length: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let missing = length;
  let release = () => {};
  const prefix = new Promise<Buffer>((resolve, reject) => {
    function pull(): void {
      while (missing > 0) {
        const chunk = request.read(missing) as Buffer | null;
        // `read(n)` gives null until n bytes are buffered, unless the stream has ended, when it
        // gives what is left. After a premature end `missing` stays above zero, and only the
        // timeout settles the promise.
        if (!chunk) return;
        chunks.push(chunk);
        missing -= chunk.length;
      }
      resolve(Buffer.concat(chunks));
    }
    request.on('readable', pull).on('error', reject);
    // A remaining `readable` listener would keep the stream from flowing, and a later `resume()`
    // would have no effect.
    release = () => void request.off('readable', pull).off('error', reject);
    pull();
  });
  return withTimeout(prefix, PREFIX_TIMEOUT_MS, throwTimeout('读取 req 前缀超时')).finally(release);
}

export function sanitizeFileName(value: string | undefined, fallback: string): string {
  const name = percentDecoded(value?.trim() ?? '');
  // Splitting follows decoding so that an encoded separator counts too: `..%2Fa%20b.png` becomes
  // `../a b.png`, then `a b.png`, and the filter leaves `ab.png`.
  const lastPart = name.split(/[/\\]/).at(-1) ?? '';
  return lastPart.replace(/[^\w.()\u4e00-\u9fa5-]/g, '').slice(0, MAX_FILE_NAME_LENGTH) || fallback;
}
