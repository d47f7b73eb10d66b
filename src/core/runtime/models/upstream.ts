import { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { tlsOptions } from '#core/app';
import { errorCode, errorMessage } from '#shared/errors';
import { CallError } from './call-error.ts';
import { inspectInitialModelError, modelErrorCode } from './model-errors.ts';

export type Headers = Record<string, string>;

/** They belong to one connection, or to the service alone. */
const STRIP_HEADERS = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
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

export interface UpstreamCall {
  url: URL;
  method: string;
  headers: Headers;
  body: Buffer;
  /** Whether the same can be asked of another model, so that a model error need not reach the agent. */
  canRepeat: boolean;
  signal: AbortSignal;
}

interface Answer {
  status: number;
  headers: Headers;
  stream: AsyncIterable<Buffer>;
}

/** An answer of which nothing is passed on while the call may still be repeated. */
export interface Refusal {
  status: number;
  headers: Headers;
  body: Buffer;
  modelError?: string;
}

function open(call: UpstreamCall): Promise<IncomingMessage> {
  const { url, method, signal, body } = call;
  const options = { method, signal, headers: { ...call.headers, 'content-length': String(body.length) } };
  return new Promise((resolve, reject) => {
    const request =
      url.protocol === 'https:' ? requestHttps(url, { ...options, ...tlsOptions() }) : requestHttp(url, options);
    request.once('response', resolve);
    request.on('error', (error) => {
      // The service closed a kept connection just as it was used again.
      if (request.reusedSocket && errorCode(error) === 'ECONNRESET') resolve(open(call));
      else reject(error);
    });
    request.end(body);
  });
}

async function ask(call: UpstreamCall): Promise<Answer | Refusal> {
  const message = await open(call);
  const status = message.statusCode ?? 502;
  const headers = endToEndHeaders(message.headers);
  if (status < 200 || status > 299) {
    const body = await buffer(message);
    return { status, headers, body, modelError: modelErrorCode(body, status) };
  }
  if (status !== 200 || !call.canRepeat) return { status, headers, stream: message };

  const { body, modelError } = await inspectInitialModelError(message, message.headers);
  if (!modelError) return { status, headers, stream: body };
  message.destroy();
  return { status, headers, body: Buffer.alloc(0), modelError };
}

/**
 * Passes a good answer on as it arrives; hands back a refusal instead of passing it on.
 * `observe` sees the answer on its way.
 */
export async function forwardToUpstream(
  call: UpstreamCall,
  response: ServerResponse,
  observe: (answer: AsyncIterable<Buffer>, status: number) => AsyncIterable<Buffer>,
): Promise<Refusal | undefined> {
  const answer = await ask(call).catch((error: unknown) => {
    throw new CallError(502, `upstream connect failed: ${errorMessage(error)}`, { cause: error });
  });
  if ('body' in answer) return answer;
  response.writeHead(answer.status, answer.headers);
  response.flushHeaders();
  await pipeline(observe(answer.stream, answer.status), response);
  return undefined;
}
