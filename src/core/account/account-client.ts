/*
 * Talks to the account service's OAuth endpoints: it trades an authorization code or a refresh
 * token for tokens, and an access token for the account's uid. All three requests go through one
 * form POST that can fall back between network routes. The code exchange and the uid lookup check
 * the status, parse the body and throw, while a refresh hands its raw response to the caller.
 * Unusable replies become a ZarnError with ACCOUNT_UNAVAILABLE, and an error that the service
 * states in its body becomes a plain Error.
 */
import { type HttpResponse, type Log, type NetworkRoutes, httpRequest } from '#core/base';
import { ACCOUNT_UNAVAILABLE } from '#shared/account/unavailable';
import { ZarnError } from '#shared/lib/errors';
import { idOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { maskSecretsInText } from '#shared/lib/secret-text';
import type { AccountServices } from './services.ts';

/**
 * Used by readTokens when `expires_in` does not convert to a finite number.
 */
export const DEFAULT_LIFETIME_SECONDS = 3600;

export interface IssuedTokens {
  accessToken: string;
  /** Lifetime of the access token, in seconds. */
  expiresIn: number;
  /** Granted scopes, separated by spaces. */
  scope: string;
  tokenType: string;
  idToken: string;
  /**
   * Undefined rather than blank, as readTokens drops a token that is empty after trimming.
   */
  refreshToken?: string;
}

export interface AccountClientDeps {
  log: Log;
  routes: NetworkRoutes;
  /**
   * Called again for each request, so the client keeps no copy of the addresses or the client id.
   */
  services(): AccountServices;
}

/** HTTP client for the account service. */
export class AccountClient {
  readonly #deps: AccountClientDeps;

  constructor(deps: AccountClientDeps) {
    this.#deps = deps;
  }

  /** Exchanges an authorization code for tokens. */
  async exchangeCodeForToken(code: string, codeVerifier: string, signal: AbortSignal): Promise<IssuedTokens> {
    const { log } = this.#deps;
    const { token, clientId, redirectUri } = this.#deps.services();
    const form = { grant_type: 'authorization_code', code, client_id: clientId };
    // PKCE: the service hashes the verifier and compares it with the challenge from the authorize
    // URL. The redirect URI must be the one sent there too.
    const proof = { code_verifier: codeVerifier, redirect_uri: redirectUri };
    const { status, text } = await this.#postForm(token, { ...form, ...proof }, signal);
    if (!isSuccess(status)) {
      log.error(`换 token 失败: HTTP ${status} body=${maskBody(text)}`);
      throw new ZarnError(`换 token 失败: HTTP ${status}`, ACCOUNT_UNAVAILABLE);
    }
    const response = parseObject(text);
    if (!response) throw new ZarnError('换 token 响应非 JSON', ACCOUNT_UNAVAILABLE);
    // A refusal can arrive with a success status, so the body is checked as well. This error
    // carries no ACCOUNT_UNAVAILABLE, unlike the others here.
    if (response.error) throw new Error(`Quendra返回错误: ${response.error} ${response.error_description ?? ''}`);
    const tokens = readTokens(response);
    if (!tokens.accessToken) throw new ZarnError('换 token 响应缺少 access_token', ACCOUNT_UNAVAILABLE);
    // A missing refresh token doesn't fail the login, whereas a missing access token does.
    if (!tokens.refreshToken) log.warn('换 token 响应未包含 refresh_token（授权请求未生效或服务端未下发）');
    // readTokens gives an empty string for a missing type, so this needs `||`; `??` would keep the
    // empty string.
    return { ...tokens, tokenType: tokens.tokenType || 'Bearer' };
  }

  /** Returns the raw response, whatever its status. */
  requestRefresh(refreshToken: string): Promise<HttpResponse> {
    const { token, clientId, clientSecret } = this.#deps.services();
    const form = { grant_type: 'refresh_token', refresh_token: refreshToken, client_id: clientId };
    // Spreading an empty or undefined secret adds nothing, so the form then has no `client_secret`
    // field at all.
    return this.#postForm(token, { ...form, ...(clientSecret && { client_secret: clientSecret }) });
  }

  async fetchUidFromTokenInfo(openid: string, accessToken: string, signal: AbortSignal): Promise<string> {
    const form = { svc: 'quendra.oauth2.user.getTokenInfo', open_id: openid, access_token: accessToken };
    const { status, text } = await this.#postForm(this.#deps.services().tokenInfo, form, signal);
    if (!isSuccess(status)) throw new ZarnError(`获取 uid 失败（HTTP ${status}）`, ACCOUNT_UNAVAILABLE);
    const response = parseObject(text);
    if (!response) throw new ZarnError('获取 uid 响应非 JSON', ACCOUNT_UNAVAILABLE);
    // With `||`, an empty `error` gives way to `error_code`, and a numeric code of 0 counts as no
    // error.
    const error = response.error || response.error_code;
    if (error) throw new Error(`获取 uid 失败: ${[error, response.error_description].filter(Boolean).join(' ')}`);
    // The raw text goes along because JSON.parse may already have rounded a large numeric uid.
    const uid = readUid(response.uid, text);
    if (!uid) throw new ZarnError('获取 uid 响应缺少 uid 字段', ACCOUNT_UNAVAILABLE);
    return uid;
  }

  /**
   * URLSearchParams escapes the values, so a "+" or "&" within a token arrives unchanged. The URL
   * is given twice: once to choose the route, and once for the request, which gets its agent from
   * that choice.
   */
  #postForm(url: string, form: Record<string, string>, signal?: AbortSignal): Promise<HttpResponse> {
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
    const body = new URLSearchParams(form).toString();
    const request = { method: 'POST', headers, body, signal, timeoutText: '请求超时' };
    return this.#deps.routes.requestWithProxyFallback(url, (agent) => httpRequest(url, { ...request, agent }));
  }
}

/**
 * Accepts 200 to 299, so a redirect such as 302 counts as a failure.
 */
export function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

/** Whether the `code` of a business service's reply means success. Some send none. */
export function isSuccessCode(code: string): boolean {
  // Letter case doesn't matter: "success" passes, but "00" does not.
  return ['', '0', 'SUCCESS'].includes(code.toUpperCase());
}

/** Masks secrets in a response body and truncates it for logging. */
export function maskBody(text: string): string {
  // Masking comes before the cut, because a secret cut at character 500 might no longer be
  // recognized and would stay readable in part.
  return maskSecretsInText(text).slice(0, 500);
}

/**
 * Returns undefined for JSON that is a bare number, text or null. An array passes, as its type is
 * "object" too.
 */
export function parseObject(text: string): Record<string, unknown> | undefined {
  const value = parseJson(text);
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
}

/**
 * Doesn't throw on missing fields: a text field that is absent or of another type becomes an empty
 * string, so callers must check the tokens they need.
 */
export function readTokens(response: Record<string, unknown>): IssuedTokens {
  const text = (name: string) => (typeof response[name] === 'string' ? response[name] : '');
  const seconds = Number(idOf(response.expires_in));
  return {
    accessToken: text('access_token'),
    expiresIn: Number.isFinite(seconds) ? seconds : DEFAULT_LIFETIME_SECONDS,
    scope: text('scope'),
    tokenType: text('token_type'),
    idToken: text('id_token'),
    refreshToken: text('refresh_token').trim() || undefined,
  };
}

/** A numeric uid can exceed the safe integer range, so its digits are then read from the raw JSON text. */
export function readUid(uid: unknown, text: string): string {
  if (typeof uid === 'string') return uid.trim();
  if (typeof uid !== 'number') return '';
  // For example, 9007199254740993123 is above 2^53 - 1 and loses its last digits as a number, so
  // String(uid) would name another account. The pattern copies the digits from the text, up to 30
  // of them.
  return Number.isSafeInteger(uid) ? String(uid) : (/"uid"\s*:\s*(\d{1,30})/.exec(text)?.[1] ?? '');
}
