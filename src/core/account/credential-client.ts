import { randomBytes } from 'node:crypto';
import { type HttpResponse, type Log, type NetworkRoutes, httpRequest, maskCredentialInJson } from '#core/base';
import { CREDENTIAL_EXPIRY_FIELD } from '#shared/account/protocol';
import { ZarnError } from '#shared/lib/errors';
import { fieldsOf, idOf } from '#shared/lib/fields';
import { isSuccess, isSuccessCode, parseObject } from './account-client.ts';
import { buildMarketHeaders } from './market/market-auth.ts';

/** A rejected request. `code` is the service's error code, if it sent one. */
class RejectedRequestError extends ZarnError {
  readonly status: number;

  constructor(message: string, status: number, code = '') {
    super(message, code);
    this.status = status;
  }
}

export class BusinessCredentialError extends RejectedRequestError {}
class GatewayRefreshError extends RejectedRequestError {}

export interface IssuedCredential {
  credential: string;
  /** Expiry in epoch seconds. Absent if the service sent none. */
  validTimeSec?: number;
}

export interface CredentialClientDeps {
  log: Log;
  routes: NetworkRoutes;
}

/** A credential is issued for one account on one device. */
export interface CredentialRequest {
  url: string;
  accessToken: string;
  clientId: string;
  uid: string;
  deviceId: string;
}

export async function createBusinessCredential(
  request: CredentialRequest,
  { log, routes }: CredentialClientDeps,
): Promise<IssuedCredential> {
  const { url, accessToken, clientId, uid, deviceId } = request;
  const headers = { Authorization: `Bearer ${accessToken}`, 'x-uid': uid, 'x-client-version': '1.0.0' };
  const body = { deviceId, uid, clientId, sysVer: '5.0.0', version: '1.0.0', ts: String(Date.now()) };
  log.info(`[credential] 创建请求: POST ${url} ${maskCredentialInJson({ headers, body })}`);
  const { status, text } = await postJson(routes, url, headers, body);
  const response = parseObject(text);
  if (!response) throw new BusinessCredentialError(`business-credential 响应非 JSON（HTTP ${status}）`, status);
  log.info(`[credential] 创建响应: HTTP ${status} ${maskCredentialInJson(response)}`);

  const code = idOf(response.code) ?? '';
  const issued = extractCredential(response);
  // Services differ in how they say "success", but only a successful one issues a credential.
  if (isSuccess(status) && issued) return issued;
  if (isSuccess(status) && isSuccessCode(code)) {
    throw new BusinessCredentialError('business-credential 响应缺少 credential 字段', status, code);
  }
  const reason = response.message || response.msg || text.slice(0, 200);
  const where = `HTTP ${status}, code=${code || '?'}`;
  throw new BusinessCredentialError(`business-credential 创建失败（${where}）: ${reason}`, status, code);
}

/** The response can carry the credential in any of three objects, under either of two names. */
export function extractCredential(response: Record<string, unknown>): IssuedCredential | undefined {
  for (const container of [response.credentialResult, response.data, response]) {
    const { businessCredential, credential, [CREDENTIAL_EXPIRY_FIELD]: expiry } = fieldsOf(container);
    const found = [businessCredential, credential].find((value) => typeof value === 'string' && value !== '');
    if (found) return { credential: found as string, validTimeSec: Number(expiry) || undefined };
  }
  return undefined;
}

export interface GatewayRefreshRequest {
  url: string;
  refreshToken: string;
  credential: string;
  uid: string;
  deviceId: string;
}

/** Refreshes an access token, authenticating with the business credential. */
export async function refreshAccessTokenViaGateway(
  request: GatewayRefreshRequest,
  { log, routes }: CredentialClientDeps,
): Promise<string> {
  const { url, refreshToken, credential, uid, deviceId } = request;
  const headers = buildMarketHeaders({ credential, uid, deviceId });
  log.info(`网关刷新 请求: POST ${url} ${maskCredentialInJson({ headers, body: { refreshToken } })}`);
  const { status, text } = await postJson(routes, url, headers, { refreshToken });
  const response = parseObject(text);
  if (!response) throw new GatewayRefreshError(`网关刷新响应非 JSON（HTTP ${status}）: ${text.slice(0, 120)}`, status);
  log.info(`网关刷新 响应: HTTP ${status} ${maskCredentialInJson(response)}`);

  if (!isSuccess(status)) {
    const code = idOf(response.code) ?? '';
    const where = `HTTP ${status}${code && `, code=${code}`}`;
    throw new GatewayRefreshError(`网关刷新失败（${where}）: ${response.desc || text.slice(0, 120)}`, status, code);
  }
  const token = typeof response.token === 'string' ? response.token.trim() : '';
  if (!token) throw new GatewayRefreshError('网关刷新响应缺少 token 字段', status);
  return token;
}

function postJson(
  routes: NetworkRoutes,
  url: string,
  headers: Record<string, string>,
  body: object,
): Promise<HttpResponse> {
  const trace = { 'x-quov-trace-id': randomBytes(16).toString('hex') };
  const type = { 'Content-Type': 'application/json' };
  const request = { method: 'POST', headers: { ...type, ...headers, ...trace }, body: JSON.stringify(body) };
  return routes.requestWithProxyFallback(url, (agent) => httpRequest(url, { ...request, agent }));
}
