import type { IncomingMessage } from 'node:http';
import { type Fields, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export interface BodyLimits {
  maxBytes: number;
  /** Time for the whole body to arrive. */
  timeoutMs?: number;
}

/** The status is 413 if the body couldn't be read, and 400 if it isn't a JSON object. */
export type JsonBody = { ok: true; fields: Fields } | { ok: false; status: 400 | 413; message: string };

/** Reads a JSON object. A blank body, and that of a GET request, count as an empty object. */
export async function readJsonBody(request: IncomingMessage, limits: BodyLimits): Promise<JsonBody> {
  const body = request.method === 'GET' ? '' : await readBody(request, limits);
  if (body instanceof Error) return { ok: false, status: 413, message: body.message };
  const fields = body.trim() ? parseJson(body.trim()) : {};
  return isFields(fields) ? { ok: true, fields } : { ok: false, status: 400, message: '请求体不是合法 JSON' };
}

/** An oversized body is read to its end, so that the caller gets the reply instead of a reset connection. */
function readBody(request: IncomingMessage, { maxBytes, timeoutMs }: BodyLimits): Promise<string | Error> {
  let timer: NodeJS.Timeout | undefined;
  return new Promise<string | Error>((resolve) => {
    const fail = (message: string) => resolve(new Error(message));
    const cutOff = () => fail('连接已关闭，请求体不完整');
    if (request.destroyed) return cutOff();
    if (timeoutMs) timer = setTimeout(() => fail(`请求体接收超时（${timeoutMs}ms 内未收到完整 body）`), timeoutMs);
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBytes) chunks.length = 0;
      else chunks.push(chunk);
    });
    request.on('end', () => {
      if (size > maxBytes) fail(`请求体超限（>${maxBytes} bytes）`);
      else resolve(Buffer.concat(chunks).toString());
    });
    request.on('error', (error) => (request.socket.destroyed ? cutOff() : resolve(error)));
    request.on('close', cutOff);
  }).finally(() => clearTimeout(timer));
}
