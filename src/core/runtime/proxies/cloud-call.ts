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
  /** Only a body that is held can be sent again. */
  body: Buffer | IncomingMessage;
  headers?: Headers;
}

/** The service's answer to a request of the agent, made with the account's credential. */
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
  // A credential that has just been made is kept, and would be refused again.
  if (renewed.credential === auth.credential) return answer;
  answer.destroy();
  return send(renewed);
}

/** Passes a request on, and the answer back as it arrives. */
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

/** As the headers of a received request are written: what the agent says itself must not stand beside them. */
function lowerCase(auth: MarketAuth): Headers {
  const headers = Object.entries(buildMarketHeaders(auth));
  return Object.fromEntries(headers.map(([name, value]) => [name.toLowerCase(), value]));
}
