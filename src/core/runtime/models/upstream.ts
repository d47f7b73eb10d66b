import type { ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { NetworkRoutes } from '#core/base';
import { throwBadGateway } from '../proxies/call-error.ts';
import { type Headers, type UpstreamCall, endToEndHeaders, openUpstream } from '../proxies/upstream.ts';
import { inspectInitialModelError, modelErrorCode } from './model-errors.ts';

export interface ModelCall extends UpstreamCall {
  /** Whether the call can be retried with another model, hiding a model error from the agent. */
  canRepeat: boolean;
  routes: NetworkRoutes;
}

interface Answer {
  status: number;
  headers: Headers;
  stream: AsyncIterable<Buffer>;
}

/** An error response, buffered so that the call can still be retried. */
export interface Refusal {
  status: number;
  headers: Headers;
  body: Buffer;
  modelError?: string;
}

async function ask({ canRepeat, routes, ...call }: ModelCall): Promise<Answer | Refusal> {
  const message = await openUpstream(call, routes);
  const status = message.statusCode ?? 502;
  const headers = endToEndHeaders(message.headers);
  if (status < 200 || status > 299) {
    const body = await buffer(message);
    return { status, headers, body, modelError: modelErrorCode(body, status) };
  }
  if (status !== 200 || !canRepeat) return { status, headers, stream: message };

  const { body, modelError } = await inspectInitialModelError(message, message.headers);
  if (!modelError) return { status, headers, stream: body };
  message.destroy();
  return { status, headers, body: Buffer.alloc(0), modelError };
}

/** Streams a successful response to the client through `observe`. Returns an error response without forwarding it. */
export async function forwardToUpstream(
  call: ModelCall,
  response: ServerResponse,
  observe: (answer: AsyncIterable<Buffer>, status: number) => AsyncIterable<Buffer>,
): Promise<Refusal | undefined> {
  const answer = await ask(call).catch(throwBadGateway);
  if ('body' in answer) return answer;
  response.writeHead(answer.status, answer.headers);
  response.flushHeaders();
  await pipeline(observe(answer.stream, answer.status), response);
  return undefined;
}
