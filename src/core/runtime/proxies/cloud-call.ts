import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type MarketAccount, type MarketAuth, buildMarketHeaders, resolveMarketAuth } from '#core/account';
import { type NetworkRoutes, signalOf } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { CallError, throwBadGateway } from './call-error.ts';
import { type Headers, endToEndHeaders, forwardedHeaders, openUpstream } from './upstream.ts';

export interface CloudAccess {
  account: MarketAccount;
  routes: NetworkRoutes;
}

export interface CloudCall extends CloudAccess {
  url: URL;
  /** Only a buffered body can be retried. */
  body: Buffer | IncomingMessage;
  headers?: Headers;
}

/** For what the agent's tools send. */
export interface ToolAccess extends CloudAccess {
  /** Rejects with a `ToolError` if the agent may not reach the URL. */
  requireHost(url: string): Promise<void>;
}

/** Sends an agent request to the cloud with the account credential and returns the response. */
export async function requestCloud(
  request: IncomingMessage,
  response: ServerResponse,
  { url, body, headers, account, routes }: CloudCall,
): Promise<IncomingMessage> {
  const call = { url, method: request.method ?? 'GET', body, signal: signalOf(response) };
  const send = (auth: MarketAuth) =>
    openUpstream({ ...call, headers: { ...forwardedHeaders(request), ...headers, ...lowerCase(auth) } }, routes).catch(
      throwBadGateway,
    );

  const auth = await authorize(account, url);
  const upstream = await send(auth);
  if (upstream.statusCode !== 401 || !Buffer.isBuffer(body)) return upstream;
  await account.invalidate();
  const renewed = await authorize(account, url);
  // A recently issued credential isn't replaced, and retrying with it would fail again.
  if (renewed.credential === auth.credential) return upstream;
  upstream.destroy();
  return send(renewed);
}

/** Forwards a request and streams the response back. */
export async function forwardToCloud(
  request: IncomingMessage,
  response: ServerResponse,
  { url, ...access }: CloudAccess & { url: URL },
): Promise<void> {
  const upstream = await requestCloud(request, response, { ...access, url, body: await buffer(request) });
  await relayResponse(upstream, response);
}

export async function relayResponse(upstream: IncomingMessage, response: ServerResponse): Promise<void> {
  response.writeHead(upstream.statusCode ?? 502, endToEndHeaders(upstream.headers));
  response.flushHeaders();
  await pipeline(upstream, response);
}

async function authorize(account: MarketAccount, url: URL): Promise<MarketAuth> {
  return resolveMarketAuth(account, url.href).catch((error: unknown) => {
    throw new CallError(401, errorMessage(error), { cause: error });
  });
}

/** Lowercased like incoming headers, so that they override any that the agent sent under the same name. */
function lowerCase(auth: MarketAuth): Headers {
  const headers = Object.entries(buildMarketHeaders(auth));
  return Object.fromEntries(headers.map(([name, value]) => [name.toLowerCase(), value]));
}
