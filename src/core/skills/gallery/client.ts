/*
 * Posts JSON to the market address of the current zone and returns the parsed reply. A call passes
 * through three layers: the account supplies the auth, the network routes supply the agent, and
 * the innermost function makes a single request, which is repeated at most once per agent.
 * Failures surface as coded errors, status errors or the system's own, and the last functions turn
 * the system's into text for the user.
 */
import type { Agent } from 'node:http';
import {
  type MarketAccount,
  type MarketAuth,
  buildMarketHeaders,
  callWithMarketAuth,
  terminalInfo,
} from '#core/account';
import { HttpStatusError, type NetworkRoutes, type ZoneAddresses, httpRequest } from '#core/base';
import { delay } from '#shared/lib/async';
import { ZarnError, errorCode, failureText } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import { API_PREFIX } from '#shared/skills/gallery';

const REQUEST_TIMEOUT_MS = 15_000;
const RETRY_DELAY_MS = 500;

export interface GalleryDeps {
  account: MarketAccount;
  routes: Pick<NetworkRoutes, 'requestWithProxyFallback'>;
  /** Those of the current access zone. */
  addresses(): Pick<ZoneAddresses, 'market' | 'platformAgentId'>;
}

/**
 * Narrowed to two methods, so a plain object can take the place of the class in tests.
 */
export type Gallery = Pick<GalleryClient, 'postGalleryJson' | 'terminalInfo'>;

/** Posts queries to the gallery as the signed-in user, over the user's network route. */
export class GalleryClient {
  readonly #deps: GalleryDeps;

  constructor(deps: GalleryDeps) {
    this.#deps = deps;
  }

  /**
   * Looks the addresses up on each call, so a change of zone needs no new client.
   */
  terminalInfo(): object {
    return terminalInfo(this.#deps.addresses().platformAgentId);
  }

  /** Retries once, except after an `HttpStatusError`. Error messages begin with `label`. */
  async postGalleryJson(path: string, body: unknown, label = '技能市场接口'): Promise<unknown> {
    // Destructuring calls `addresses` without its object, so the function given must not rely on
    // `this`.
    const { account, routes, addresses } = this.#deps;
    const base = addresses().market;
    if (!base) throw new ZarnError(`${label}未配置`, 'MARKET_NOT_CONFIGURED');
    const url = new URL(API_PREFIX + path, base).href;
    return callWithMarketAuth(account, url, (auth) =>
      routes.requestWithProxyFallback(base, (agent) =>
        postJsonOnce(url, body, auth, agent, label).catch(async (error: unknown) => {
          // The server has answered, so the error goes straight to the outer layers. A broken
          // connection or invalid JSON is tried again, and a second failure is passed on.
          if (error instanceof HttpStatusError) throw error;
          await delay(RETRY_DELAY_MS);
          return postJsonOnce(url, body, auth, agent, label);
        }),
      ),
    );
  }
}

async function postJsonOnce(url: string, body: unknown, auth: MarketAuth, agent: Agent | undefined, label: string) {
  const { status, text } = await httpRequest(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...buildMarketHeaders(auth) },
    body: JSON.stringify(body),
    agent,
    idleMs: REQUEST_TIMEOUT_MS,
    timeoutText: `${label}请求超时`,
  });
  if (status < 200 || status > 299) {
    throw new HttpStatusError(`${label}错误（HTTP ${status}）: ${text.slice(0, 200)}`, status);
  }
  // A blank body is read as `{}`, which leaves `undefined` to mean text that isn't JSON.
  const reply = parseJson(text.trim() || '{}');
  if (reply === undefined) throw new ZarnError(`${label}返回了非法 JSON`, 'MARKET_INVALID_REPLY');
  return reply;
}

/** Replaces the system's text for a failed connection or a full disk by one that the user can act on. */
export function galleryFailure(error: unknown): unknown {
  const code = errorCode(error);
  // Errors without a code, such as the mappers' plain ones for an empty page, keep their own
  // message.
  if (error instanceof ZarnError || !code) return error;
  if (code === 'ENOSPC') return new ZarnError(failureText(error), code, { cause: error });
  return new ZarnError('无法连接市场服务，请检查网络后重试', 'MARKET_UNREACHABLE', { cause: error });
}

export function forUser<T>(query: Promise<T>): Promise<T> {
  return query.catch((error: unknown) => {
    throw galleryFailure(error);
  });
}
