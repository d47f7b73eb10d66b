import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { type Logger, type NetworkRoutes, signalOf } from '#core/base';
import { type Headers, forwardedHeaders } from '../proxies/upstream.ts';
import { type AccountCredential, accessHeaders } from './access.ts';
import type { ModelGateways } from './gateways.ts';
import { chooseModel } from './model-choice.ts';
import { observeResponse } from './response-log.ts';
import type { ModelProxyConfig } from './settings.ts';
import { type UpstreamFailure, forwardToUpstream } from './upstream.ts';

const LOGGED_ERROR_BYTES = 2000;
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
  // A compressed response can't be searched for a model error.
  headers['accept-encoding'] = 'identity';
  for (const [name, value] of Object.entries(JSON.parse(customHeaders || '{}') as Headers)) {
    headers[name.toLowerCase()] = value;
  }
  return headers;
}

function describeFailure({ status, body }: UpstreamFailure): string {
  const cut = body.length > LOGGED_ERROR_BYTES ? `…(truncated ${body.length})` : '';
  return `[model-proxy] 上游响应 ${status}: ${body.subarray(0, LOGGED_ERROR_BYTES).toString()}${cut}`;
}

/** Forwards an agent request to the model service and relays the response. */
export async function proxyModelCall(
  request: IncomingMessage,
  response: ServerResponse,
  context: ModelCallContext,
): Promise<void> {
  const { config, url, traceId, gateways, account, routes, log } = context;
  const signal = signalOf(response);
  const { body, fallback } = chooseModel(await buffer(request), config.modelName);
  const headers = requestHeaders(request, config.customHeaders);

  const forward = async (access: Headers, requestBody: Buffer, canRetry: boolean) => {
    const trace: Headers = access.businessCredential && traceId ? { [TRACE_HEADER]: traceId } : {};
    const failure = await forwardToUpstream(
      {
        url,
        method: request.method ?? 'GET',
        headers: { ...headers, ...access, ...trace },
        body: requestBody,
        canRetry,
        routes,
        signal,
      },
      response,
      (upstream, status) => observeResponse(upstream, { status, target: url.href, traceId, requestBody, log }),
    );
    if (failure) log.warn(describeFailure(failure));
    return failure;
  };

  let access = await accessHeaders(config, gateways, account);
  let failure = await forward(access, body, fallback !== undefined);
  if (failure?.status === 401 && access.businessCredential) {
    await account.invalidate();
    const renewed = await accessHeaders(config, gateways, account);
    // A recently issued credential isn't replaced, and retrying with it would fail again.
    if (renewed.businessCredential !== access.businessCredential) {
      access = renewed;
      failure = await forward(access, body, fallback !== undefined);
    }
  }
  if (failure?.modelError && fallback) {
    log.warn(`[model-proxy] 模型不可用（${failure.modelError}），改用默认模型重试: ${config.modelName}`);
    failure = await forward(access, fallback, false);
  }
  if (failure) response.writeHead(failure.status, failure.headers).end(failure.body);
}
