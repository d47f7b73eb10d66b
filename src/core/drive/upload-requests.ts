import { createReadStream } from 'node:fs';
import { type Agent, type ClientRequest, type IncomingMessage, request as httpRequest } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { decodedBody, tlsOptions } from '#core/base';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';

export interface AgentOptions {
  /** Proxy agent. Omit to connect directly. */
  agent?: Agent;
}

export interface UploadResponse {
  /** 0 if the server sent no status. */
  status: number;
  reason: string;
  contentType: string;
  requestId: string;
  /** The start of the body, for logging. */
  bodyPreview: string;
  elapsedMs: number;
}

const MAX_RESPONSE_BYTES = 1024 * 1024;
const LOG_BODY_PREVIEW_MAX = 500;
const PUT_BODY_PREVIEW_MAX = 500;

/** Sends a JSON body. A response that is not JSON is not an error; its `data` is undefined. */
export async function jsonRequest(
  url: string,
  method: string,
  body: unknown,
  headers: Record<string, string>,
  options: AgentOptions,
  deadline: number,
): Promise<UploadResponse & { data?: unknown }> {
  const bytes = Buffer.from(JSON.stringify(body));
  const sent = { 'content-type': 'application/json', ...headers, 'content-length': String(bytes.length) };
  return withDeadline(deadline, async (signal) => {
    const { response, describe } = await exchange(url, { method, headers: sent, signal, ...options }, (request) =>
      pipeline(Readable.from([bytes]), request),
    );
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of decodedBody(response) as AsyncIterable<Buffer>) {
      size += chunk.length;
      if (size > MAX_RESPONSE_BYTES) throw new Error('响应体过大');
      chunks.push(chunk);
    }
    const text = Buffer.concat(chunks).toString('utf8');
    return { ...describe(text.slice(0, LOG_BODY_PREVIEW_MAX)), data: parseJson(text) };
  });
}

/** Streams a file without loading it into memory. */
export async function streamPut(
  url: string,
  localPath: string,
  method: string,
  headers: Record<string, string>,
  options: AgentOptions,
  deadline: number,
): Promise<UploadResponse> {
  return withDeadline(deadline, async (signal) => {
    const { response, describe } = await exchange(url, { method, headers, signal, ...options }, (request) =>
      pipeline(createReadStream(localPath), request),
    );
    let preview = '';
    for await (const chunk of response as AsyncIterable<Buffer>) {
      preview += chunk.toString('latin1', 0, PUT_BODY_PREVIEW_MAX - preview.length);
    }
    return describe(Buffer.from(preview, 'latin1').toString('utf8'));
  });
}

async function withDeadline<T>(deadline: number, run: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const timeLeft = deadline - Date.now();
  if (timeLeft <= 0) throw new ZarnError('上传超时', 'TIMEOUT');
  return withTimeout(run, timeLeft, throwTimeout('上传超时'));
}

interface RequestOptions extends AgentOptions {
  method: string;
  headers: Record<string, string>;
  signal: AbortSignal;
}

async function exchange(url: string, options: RequestOptions, send: (request: ClientRequest) => Promise<void>) {
  const startedAt = Date.now();
  const request = /^https:/i.test(url) ? httpsRequest(url, { ...options, ...tlsOptions() }) : httpRequest(url, options);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    let hasResponse = false;
    request.on('response', (message) => {
      hasResponse = true;
      resolve(message);
    });
    request.on('error', reject);
    // The server may reject the upload and respond before it has read the whole body.
    send(request).catch((error: unknown) => {
      if (!hasResponse) request.destroy(error as Error);
    });
  });
  const header = (name: string) => String(response.headers[name] ?? '');
  const describe = (bodyPreview: string): UploadResponse => ({
    status: response.statusCode ?? 0,
    reason: response.statusMessage ?? '',
    contentType: header('content-type'),
    requestId: header('x-request-id'),
    bodyPreview,
    elapsedMs: Date.now() - startedAt,
  });
  return { response, describe };
}
