import { type Log, formatError } from '#core/base';
import { singleFlight } from '#shared/lib/async';
import {
  type AccountClient,
  DEFAULT_LIFETIME_SECONDS,
  type IssuedTokens,
  isSuccess,
  maskBody,
  parseObject,
  readTokens,
} from './account-client.ts';
import type { SessionSide } from './session-side.ts';
import { type AuthSession, refreshSessionUser } from './session.ts';

/** How long before its end an access token is no longer handed out. */
const REFRESH_SKEW_MS = 5 * 60_000;

/** A second way to a new access token, tried before the account service itself. */
export interface GatewayRefresher {
  /** Answers an empty text when it can't serve now. */
  refresh(refreshToken: string): Promise<string>;
  /** The account service is not asked when this way fails. */
  noFallback: boolean;
  /** Every request for a token brings a new one. */
  alwaysRefresh: boolean;
}

export interface TokenRefresherDeps {
  log: Log;
  client: AccountClient;
  side: SessionSide;
  /** Tells in log lines which side it is. */
  label: string;
  gateway(): GatewayRefresher | undefined;
}

/** What a refresh brings; an empty text leaves what the session holds. */
type RefreshedTokens = Pick<IssuedTokens, 'accessToken' | 'expiresIn'> & Partial<IssuedTokens>;

/** Keeps the access token of one side usable. Its failures are logged, never thrown. */
export class TokenRefresher {
  readonly #deps: TokenRefresherDeps;
  /** Callers that come during a refresh share it. */
  readonly refresh = singleFlight(() => this.#refresh());

  constructor(deps: TokenRefresherDeps) {
    this.#deps = deps;
  }

  /** The access token, renewed when it is about to expire; null when there is none that works. */
  async freshAccessToken({ force = false } = {}): Promise<string | null> {
    const { side, gateway } = this.#deps;
    const isForced = force || gateway()?.alwaysRefresh === true;
    const renewed = isForced || isExpiring(side.session) ? await this.refresh() : null;
    return renewed ?? (isExpiring(side.session) ? null : side.session.accessToken);
  }

  async #refresh(): Promise<string | null> {
    const started = this.#deps.side.session;
    const refreshToken = started?.refreshToken?.trim();
    if (!started || !refreshToken) return null;

    const gateway = this.#deps.gateway();
    if (gateway) {
      const accessToken = await this.#askGateway(gateway, refreshToken);
      if (accessToken) return this.#apply(started, { accessToken, expiresIn: DEFAULT_LIFETIME_SECONDS }, '网关');
      if (accessToken === null) return null;
    }
    const tokens = await this.#askDirectly(refreshToken);
    return tokens && this.#apply(started, tokens, '直连');
  }

  /** Undefined when the account service is to be asked instead, null when nobody is. */
  async #askGateway(gateway: GatewayRefresher, refreshToken: string): Promise<string | undefined | null> {
    const { log, label } = this.#deps;
    try {
      const token = (await gateway.refresh(refreshToken)).trim();
      if (token) return token;
      log.warn(`刷新${label}网关返回空 token，降级直连`);
      return undefined;
    } catch (error) {
      if (gateway.noFallback) {
        log.warn(`刷新${label}Access Token 网关失败（GATEWAY_ONLY 不降级直连）: ${formatError(error)}`);
        return null;
      }
      log.warn(`刷新${label}网关失败，降级直连: ${formatError(error)}`);
      return undefined;
    }
  }

  async #askDirectly(refreshToken: string): Promise<RefreshedTokens | null> {
    const { log, label, client } = this.#deps;
    try {
      const { status, text } = await client.requestRefresh(refreshToken);
      const result = parseRefreshTokenResponse(text);
      if (result.ok && isSuccess(status)) return result;
      const reason = result.ok ? '' : [result.error, result.errorDescription].filter(Boolean).join(' ');
      const detail = reason ? `${reason}（HTTP ${status}）` : `HTTP ${status}`;
      log.warn(`刷新${label}Access Token 失败: ${detail} body=${maskBody(text)}`);
    } catch (error) {
      log.warn(`刷新${label}Access Token 请求失败: ${formatError(error)}`);
    }
    return null;
  }

  async #apply(started: AuthSession, tokens: RefreshedTokens, route: string): Promise<string | null> {
    const { log, label, side } = this.#deps;
    if (side.session !== started) {
      log.warn(`刷新${label}Access Token 返回时会话已变化，丢弃本次刷新结果`);
      return null;
    }
    const { accessToken, expiresIn } = tokens;
    side.hold(
      refreshSessionUser({
        ...started,
        accessToken,
        expiresIn,
        tokenType: tokens.tokenType || started.tokenType,
        scope: tokens.scope || started.scope,
        idToken: tokens.idToken || started.idToken,
        // A server that issues a new one ends the one before.
        refreshToken: tokens.refreshToken ?? started.refreshToken,
        expiresAt: Date.now() + expiresIn * 1000,
      }),
    );
    try {
      await side.save();
      log.info(`刷新${label}Access Token 已刷新（${route}）并写回安全存储（有效期 ${expiresIn}s）`);
    } catch (error) {
      log.warn(`刷新${label}后写回安全存储失败: ${formatError(error)}`);
    }
    return accessToken;
  }
}

function isExpiring(session: AuthSession | null): session is null {
  return !session || Date.now() + REFRESH_SKEW_MS >= session.expiresAt;
}

export type RefreshTokenResult =
  | ({ ok: true } & IssuedTokens)
  | { ok: false; error: string; errorDescription?: string };

export function parseRefreshTokenResponse(body: string): RefreshTokenResult {
  const invalid = (errorDescription: string) => ({ ok: false, error: 'invalid_response', errorDescription }) as const;
  const answer = parseObject(body);
  if (!answer) return invalid('刷新响应非 JSON');
  const error = textOrNumber(answer.error);
  if (error) {
    const subError = textOrNumber(answer.sub_error);
    const description = typeof answer.error_description === 'string' ? answer.error_description : '';
    const parts = [description, subError && `sub_error=${subError}`].filter(Boolean);
    return { ok: false, error, errorDescription: parts.join(' ') || undefined };
  }
  const tokens = readTokens(answer);
  return tokens.accessToken ? { ok: true, ...tokens } : invalid('刷新响应缺少 access_token');
}

function textOrNumber(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
