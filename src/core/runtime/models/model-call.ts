import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { Logger, NetworkRoutes } from '#core/base';
import { type Headers, forwardedHeaders } from '../proxies/upstream.ts';
import { type AccountCredential, accessHeaders } from './access.ts';
import { observeAnswer } from './answer-log.ts';
import type { ModelGateways } from './gateways.ts';
import { chooseModel } from './model-choice.ts';
import type { ModelProxyConfig } from './settings.ts';
import { type Refusal, forwardToUpstream } from './upstream.ts';

const LOGGED_REFUSAL_BYTES = 2000;
export const SESSION_HEADER = 'x-session-id';
export const TRACE_HEADER = 'x-quov-trace-id';

export interface ModelCallContext {
  config: ModelProxyConfig;
  url: URL;
  traceId: string | undefined;
  gateways: ModelGateways;
  account: AccountCredential;
  routes: NetworkRoutes;
  log: Pick<Logger, 'info' | 'warn' | 'writeRaw'>;
}

function requestHeaders(request: IncomingMessage, customHeaders: string): Headers {
  const headers = forwardedHeaders(request);
  for (const name of [SESSION_HEADER, TRACE_HEADER]) delete headers[name];
  for (const [name, value] of Object.entries(JSON.parse(customHeaders || '{}') as Headers)) {
    headers[name.toLowerCase()] = value;
  }
  return headers;
}

function describeRefusal({ status, body }: Refusal): string {
  const cut = body.length > LOGGED_REFUSAL_BYTES ? `…(truncated ${body.length})` : '';
  return `[model-proxy] 上游响应 ${status}: ${body.subarray(0, LOGGED_REFUSAL_BYTES).toString()}${cut}`;
}

/** Forwards an agent request to the model service and relays the response. */
export async function answerModelCall(
  request: IncomingMessage,
  response: ServerResponse,
  context: ModelCallContext,
): Promise<void> {
  const { config, url, traceId, gateways, account, routes, log } = context;
  const cancel = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) cancel.abort();
  });
  const { body, fallback } = chooseModel(await buffer(request), config.modelName);
  const headers = requestHeaders(request, config.customHeaders);

  const forward = async (access: Headers, requestBody: Buffer, canRepeat: boolean) => {
    const trace: Headers = access.businessCredential && traceId ? { [TRACE_HEADER]: traceId } : {};
    const refusal = await forwardToUpstream(
      {
        url,
        method: request.method ?? 'GET',
        headers: { ...headers, ...access, ...trace },
        body: requestBody,
        canRepeat,
        routes,
        signal: cancel.signal,
      },
      response,
      (answer, status) => observeAnswer(answer, { status, target: url.href, traceId, requestBody, log }),
    );
    if (refusal) log.warn(describeRefusal(refusal));
    return refusal;
  };

  let access = await accessHeaders(config, gateways, account);
  let refusal = await forward(access, body, fallback !== undefined);
  if (refusal?.status === 401 && access.businessCredential) {
    await account.invalidate();
    const renewed = await accessHeaders(config, gateways, account);
    // A recently issued credential isn't replaced, and retrying with it would fail again.
    if (renewed.businessCredential !== access.businessCredential) {
      access = renewed;
      refusal = await forward(access, body, fallback !== undefined);
    }
  }
  if (refusal?.modelError && fallback) {
    log.warn(`[model-proxy] 模型不可用（${refusal.modelError}），改用默认模型重试: ${config.modelName}`);
    refusal = await forward(access, fallback, false);
  }
  if (refusal) response.writeHead(refusal.status, refusal.headers).end(refusal.body);
}
