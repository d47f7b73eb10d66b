import type { ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { NetworkRoutes } from '#core/base';
import { throwBadGateway } from '../proxies/call-error.ts';
import { type Headers, type UpstreamCall, endToEndHeaders, openUpstream } from '../proxies/upstream.ts';
import { inspectInitialModelError, modelErrorCode } from './model-errors.ts';

export interface ModelCall extends UpstreamCall {
  /** Whether the same can be asked of another model, so that a model error need not reach the agent. */
  canRepeat: boolean;
  routes: NetworkRoutes;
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

/**
 * Passes a good answer on as it arrives; hands back a refusal instead of passing it on.
 * `observe` sees the answer on its way.
 */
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
