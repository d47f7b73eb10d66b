import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import {
  type CredentialLocker,
  type MarketAccount,
  type MarketAuth,
  buildMarketHeaders,
  resolveMarketAuth,
} from '#core/account';
import type { NetworkRoutes } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { CallError, throwBadGateway } from './call-error.ts';
import { type Headers, endToEndHeaders, forwardedHeaders, openUpstream } from './upstream.ts';

export type CloudAccount = MarketAccount & Pick<CredentialLocker, 'invalidate'>;

export interface CloudAccess {
  account: CloudAccount;
  routes: NetworkRoutes;
}

export interface CloudCall extends CloudAccess {
  url: URL;
  /** Only a buffered body can be retried. */
  body: Buffer | IncomingMessage;
  headers?: Headers;
}

/** Sends an agent request to the cloud with the account credential and returns the response. */
export async function askCloud(
  request: IncomingMessage,
  response: ServerResponse,
  { url, body, headers, account, routes }: CloudCall,
): Promise<IncomingMessage> {
  const cancel = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) cancel.abort();
  });
  const call = { url, method: request.method ?? 'GET', body, signal: cancel.signal };
  const send = (auth: MarketAuth) =>
    openUpstream({ ...call, headers: { ...forwardedHeaders(request), ...headers, ...lowerCase(auth) } }, routes).catch(
      throwBadGateway,
    );

  const auth = await authorize(account);
  const answer = await send(auth);
  if (answer.statusCode !== 401 || !Buffer.isBuffer(body)) return answer;
  await account.invalidate();
  const renewed = await authorize(account);
  // A recently issued credential isn't replaced, and retrying with it would fail again.
  if (renewed.credential === auth.credential) return answer;
  answer.destroy();
  return send(renewed);
}

/** Forwards a request and streams the response back. */
export async function forwardToCloud(
  request: IncomingMessage,
  response: ServerResponse,
  { url, ...access }: CloudAccess & { url: URL },
): Promise<void> {
  const answer = await askCloud(request, response, { ...access, url, body: await buffer(request) });
  await passBack(answer, response);
}

export async function passBack(answer: IncomingMessage, response: ServerResponse): Promise<void> {
  response.writeHead(answer.statusCode ?? 502, endToEndHeaders(answer.headers));
  response.flushHeaders();
  await pipeline(answer, response);
}

async function authorize(account: CloudAccount): Promise<MarketAuth> {
  return resolveMarketAuth(account).catch((error: unknown) => {
    throw new CallError(401, errorMessage(error), { cause: error });
  });
}

/** Lowercased like incoming headers, so that they override any that the agent sent under the same name. */
function lowerCase(auth: MarketAuth): Headers {
  const headers = Object.entries(buildMarketHeaders(auth));
  return Object.fromEntries(headers.map(([name, value]) => [name.toLowerCase(), value]));
}
