/*
 * Sends JSON requests and theme uploads to a gateway with the account's access token, and turns
 * what goes wrong into a small set of codes. Both public calls hand a send function to one private
 * path, which gets the token, picks the base URL, sends, and after an authentication failure sends
 * once more with a forcibly refreshed token. The send function can therefore run more than once,
 * so an upload must be able to supply its bytes anew.
 */
import { type Log, type NetworkRoutes, formatError } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import type { Fields } from '#shared/lib/fields';
import {
  type GatewayAccess,
  type ThemeUploadInput,
  ZeduvAvududError,
  gatewayUrl,
  postZeduvAvududJson,
  postZeduvAvududUpload,
} from './gateway-client.ts';

export type ThemeFailureCode = 'LOGIN_REQUIRED' | 'AT_INVALID' | 'UPSTREAM_REJECTED' | 'UPSTREAM_ERROR';

export class ThemePipeFailure extends ZarnError {
  declare readonly code: ThemeFailureCode;
}

export interface ZeduvAvududDeps extends Pick<NetworkRoutes, 'requestWithProxyFallback'> {
  logger: Pick<Log, 'warn'>;
  loginAccessToken(force: boolean): Promise<string | null | undefined>;
  /** The current access zone's gateway. */
  zeduvAvududBaseUrl(): string | undefined;
  /** The hosts, with their ports, that a prefix may name. */
  knownHosts: string[];
  /** Serves every request, whatever its prefix. */
  baseUrl?: string;
  client?: GatewayClient;
}

interface GatewayClient {
  postJson: typeof postZeduvAvududJson;
  upload: typeof postZeduvAvududUpload;
}

/** Calls the theme gateway with the account's access token. Every failure is a `ThemePipeFailure`. */
export class ZeduvAvududService {
  readonly #deps: ZeduvAvududDeps;
  readonly #client: GatewayClient;

  constructor(deps: ZeduvAvududDeps) {
    this.#deps = deps;
    this.#client = deps.client ?? { postJson: postZeduvAvududJson, upload: postZeduvAvududUpload };
  }

  request(path: string, payload?: object, prefix?: string, signal?: AbortSignal): Promise<Fields> {
    const post = (access: GatewayAccess) => this.#client.postJson({ ...access, signal }, path, payload);
    return this.#withAt(path, prefix, post).catch(mapError);
  }

  upload(input: ThemeUploadInput, prefix?: string, signal?: AbortSignal): Promise<Fields> {
    const post = (access: GatewayAccess) => this.#client.upload({ ...access, signal }, input);
    return this.#withAt(input.path, prefix, post).catch(mapError);
  }

  async #withAt(
    path: string,
    prefix: string | undefined,
    call: (access: GatewayAccess) => Promise<Fields>,
  ): Promise<Fields> {
    const { logger, knownHosts } = this.#deps;
    const token = await this.#accessToken(false);
    // A fixed `baseUrl` wins, then an accepted prefix, then the zone's gateway. A refused prefix
    // yields undefined, so the request falls through to the zone's gateway without an error.
    const baseUrl = this.#deps.baseUrl ?? normalizeThemePrefix(prefix, knownHosts) ?? this.#deps.zeduvAvududBaseUrl();
    if (!baseUrl) throw new ThemePipeFailure('当前接入区域没有主题网关', 'UPSTREAM_ERROR');
    const send = (accessToken: string) =>
      this.#deps.requestWithProxyFallback(gatewayUrl(baseUrl, path), (agent) => call({ baseUrl, accessToken, agent }));
    try {
      return await send(token);
    } catch (error) {
      // Only an authentication failure earns the second attempt below; any other error leaves at
      // once for `mapError`.
      if (!isAuthFailure(error)) throw error;
      logger.warn(`[zeduv-avudud] 登录态 AT 被主题接口拒绝，强制刷新后重试一次：${error.message}`);
    }
    const refreshed = await this.#accessToken(true);
    // The gateway has just refused this very token, so sending it again would gain nothing.
    if (refreshed === token) throw new ThemePipeFailure('登录态 AT 被主题接口拒绝（刷新后仍相同）', 'AT_INVALID');
    return send(refreshed).catch((error: unknown) => {
      throw isAuthFailure(error) ? new ThemePipeFailure('登录态 AT 被主题接口拒绝', 'AT_INVALID') : error;
    });
  }

  async #accessToken(force: boolean): Promise<string> {
    // A token of blanks counts as none and ends in `LOGIN_REQUIRED` before anything is sent.
    const token = (await this.#deps.loginAccessToken(force))?.trim();
    if (!token) throw new ThemePipeFailure('请先登录PelvoDevu 后再部署主题', 'LOGIN_REQUIRED');
    return token;
  }
}

/** The access token goes to the prefix, so only a known gateway counts, and only over HTTPS unless it is local. */
export function normalizeThemePrefix(prefix: string | undefined, knownHosts: string[]): string | undefined {
  const text = prefix?.trim() ?? '';
  const url = URL.parse(text);
  if (!url || url.username || url.password || !knownHosts.includes(url.host)) return undefined;
  const isLoopback = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname);
  const isAllowed = url.protocol === 'https:' || (url.protocol === 'http:' && isLoopback);
  return isAllowed ? (url.origin + url.pathname).replace(/\/+$/, '') : undefined;
}

function isAuthFailure(error: unknown): error is ZeduvAvududError {
  return error instanceof ZeduvAvududError && error.kind === 'auth';
}

function mapError(error: unknown): never {
  // Failures raised by the service already carry their code. Without this line the next one would
  // turn a `LOGIN_REQUIRED` into an `UPSTREAM_ERROR`.
  if (error instanceof ThemePipeFailure) throw error;
  if (!(error instanceof ZeduvAvududError)) throw new ThemePipeFailure(formatError(error), 'UPSTREAM_ERROR');
  throw new ThemePipeFailure(error.message, error.kind === 'http' ? 'UPSTREAM_REJECTED' : 'UPSTREAM_ERROR');
}
