import { type Log, formatError } from '#core/base';
import { PASSING_OAUTH_ERRORS } from '#shared/account/protocol';
import { singleFlight } from '#shared/lib/async';
import { idOf, textOf } from '#shared/lib/fields';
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

/** An access token counts as expired this long before its actual expiry. */
const REFRESH_SKEW_MS = 5 * 60_000;

/** An alternative source of access tokens, tried before the account service. */
export interface GatewayRefresher {
  /** Returns an empty string if the gateway can't be used right now. */
  refresh(refreshToken: string): Promise<string>;
  /** Don't fall back to the account service when the gateway fails. */
  noFallback: boolean;
  /** Refresh on every request for a token. */
  alwaysRefresh: boolean;
}

export interface TokenRefresherDeps {
  log: Log;
  client: AccountClient;
  side: SessionSide;
  /** Identifies the grant in log lines. */
  label: string;
  gateway(): GatewayRefresher | undefined;
}

/** Missing or empty optional fields keep the session's current values. */
type RefreshedTokens = Pick<IssuedTokens, 'accessToken' | 'expiresIn'> & Partial<IssuedTokens>;

/** Keeps the access token of one grant fresh. Failures are logged, never thrown. */
export class TokenRefresher {
  readonly #deps: TokenRefresherDeps;
  #refusedToken: string | undefined;
  /** Concurrent callers share one refresh. */
  readonly refresh = singleFlight(() => this.#refresh());

  constructor(deps: TokenRefresherDeps) {
    this.#deps = deps;
  }

  /** Returns the access token, refreshing it if it expires soon, or null if no valid token is available. */
  async freshAccessToken({ force = false } = {}): Promise<string | null> {
    const { side, gateway } = this.#deps;
    const isForced = force || gateway()?.alwaysRefresh === true;
    const renewed = isForced || isExpiring(side.session) ? await this.refresh() : null;
    return renewed ?? (isExpiring(side.session) ? null : side.session.accessToken);
  }

  /**
   * Whether a service that refuses the access token has refused the sign-in. It has not while the token is only out of
   * date, because the last refresh failed for a passing reason.
   */
  isAccessTokenFinal(): boolean {
    const { session } = this.#deps.side;
    const canRefresh = session?.refreshToken && session.refreshToken !== this.#refusedToken;
    return !canRefresh || Date.now() < session.expiresAt;
  }

  async #refresh(): Promise<string | null> {
    const started = this.#deps.side.session;
    const refreshToken = started?.refreshToken?.trim();
    if (!started || !refreshToken) return null;

    const gateway = this.#deps.gateway();
    if (gateway) {
      const accessToken = await this.#refreshViaGateway(gateway, refreshToken);
      if (accessToken) return this.#apply(started, { accessToken, expiresIn: DEFAULT_LIFETIME_SECONDS }, '网关');
      if (accessToken === null) return null;
    }
    const tokens = await this.#refreshDirectly(refreshToken);
    return tokens && this.#apply(started, tokens, '直连');
  }

  /** Returns undefined to fall back to the account service, or null to give up. */
  async #refreshViaGateway(gateway: GatewayRefresher, refreshToken: string): Promise<string | undefined | null> {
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

  async #refreshDirectly(refreshToken: string): Promise<RefreshedTokens | null> {
    const { log, label, client } = this.#deps;
    this.#refusedToken = undefined;
    try {
      const { status, text } = await client.requestRefresh(refreshToken);
      const result = parseRefreshTokenResponse(text);
      if (result.ok && isSuccess(status)) return result;
      if (!result.ok && isRefusal(status, result.error)) this.#refusedToken = refreshToken;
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
    side.set(
      refreshSessionUser({
        ...started,
        accessToken,
        expiresIn,
        tokenType: tokens.tokenType || started.tokenType,
        scope: tokens.scope || started.scope,
        idToken: tokens.idToken || started.idToken,
        // A new refresh token invalidates the previous one.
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

const UNREADABLE = 'invalid_response';

/** Whether the account service has judged the refresh token, and not just failed. */
function isRefusal(status: number, error: string): boolean {
  return status < 500 && status !== 429 && ![UNREADABLE, ...PASSING_OAUTH_ERRORS].includes(error);
}

export function parseRefreshTokenResponse(body: string): RefreshTokenResult {
  const invalid = (errorDescription: string) => ({ ok: false, error: UNREADABLE, errorDescription }) as const;
  const response = parseObject(body);
  if (!response) return invalid('刷新响应非 JSON');
  const error = idOf(response.error);
  if (error) {
    const subError = idOf(response.sub_error);
    const description = textOf(response.error_description);
    const parts = [description, subError && `sub_error=${subError}`].filter(Boolean);
    return { ok: false, error, errorDescription: parts.join(' ') || undefined };
  }
  const tokens = readTokens(response);
  return tokens.accessToken ? { ok: true, ...tokens } : invalid('刷新响应缺少 access_token');
}
