import type { IncomingMessage } from 'node:http';
import { type Log, ToolError, type ToolListeners, ToolServer, readJsonBody } from '#core/base';
import type { DesktopAgentService } from './desktop-agent-service.ts';

const MIN_MINT_INTERVAL_MS = 500;
const MIN_TTL_MS = 60_000;
const MAX_TTL_MS = 60 * 60_000;
const MAX_BODY_BYTES = 4096;
const TIMEOUT_MS = 15_000;

const BAD_REQUEST = 'DESKTOP_BAD_REQUEST';
const PROXY_UNAVAILABLE = 'DESKTOP_PROXY_UNAVAILABLE';

const METHODS = new Map([
  ['/desktop/health', 'GET'],
  ['/desktop/client-token', 'POST'],
  ['/desktop/stop', 'POST'],
]);

export interface DesktopControlProxyDeps
  extends ToolListeners, Pick<DesktopAgentService, 'mintClientToken' | 'stopSession' | 'isHostReady'> {
  logger?: Pick<Log, 'info' | 'warn'>;
  configProvider(): { token: string } | undefined;
  /** Rejects with a `ToolError` if the agent may not do all that the user can. */
  requireNoLimits(): Promise<void>;
}

const hostNotReady = () => new ToolError(503, 'DESKTOP_HOST_NOT_READY', '桌面辅助宿主未就绪，请稍后重试');

/** Lets skills get a client token of the desktop-control host, and stop its control session. */
export class DesktopControlProxy extends ToolServer {
  readonly #deps: DesktopControlProxyDeps;
  /** When each rate-limited path last accepted a request. */
  readonly #acceptedAt = new Map<string, number>();

  constructor(deps: DesktopControlProxyDeps) {
    super({
      ...deps,
      tag: '[desktop-control-proxy]',
      log: deps.logger,
      timeoutMs: TIMEOUT_MS,
      token: () => deps.configProvider()?.token,
      mismatchText: '令牌不匹配',
      errors: {
        notReady: [PROXY_UNAVAILABLE, '桌面能力代理未就绪，请稍后重试'],
        badToken: ['DESKTOP_TOKEN_INVALID', '桌面能力代理鉴权失败'],
        internal: [PROXY_UNAVAILABLE, '桌面能力代理内部错误'],
      },
      errorFields: { ok: false },
      handle: ({ request, path }) => this.#route(request, path),
    });
    this.#deps = deps;
  }

  async #route(request: IncomingMessage, path: string): Promise<object> {
    const method = METHODS.get(path);
    if (!method) throw new ToolError(404, BAD_REQUEST, '桌面能力代理不支持该路径');
    if (request.method !== method) throw new ToolError(405, BAD_REQUEST, `${path} 只接受 ${method}`);
    if (path === '/desktop/health') return { ok: true, ready: this.#deps.isHostReady() };

    const now = performance.now();
    if (now - (this.#acceptedAt.get(path) ?? -Infinity) < MIN_MINT_INTERVAL_MS) {
      throw new ToolError(429, 'DESKTOP_RATE_LIMITED', '请求过于频繁，请稍后重试');
    }
    this.#acceptedAt.set(path, now);
    if (path === '/desktop/client-token') {
      await this.#deps.requireNoLimits();
      return this.#mint(request);
    }
    if (!(await this.#deps.stopSession())) throw hostNotReady();
    return { ok: true, stopped: true };
  }

  async #mint(request: IncomingMessage): Promise<object> {
    const body = await readJsonBody(request, { maxBytes: MAX_BODY_BYTES });
    if (!body.ok) throw new ToolError(400, BAD_REQUEST, body.message);
    const { ttlMs } = body.fields;
    const isGiven = typeof ttlMs === 'number' && Number.isFinite(ttlMs);
    const ttl = isGiven ? Math.min(Math.max(Math.floor(ttlMs), MIN_TTL_MS), MAX_TTL_MS) : undefined;
    const minted = this.#deps.isHostReady() && (await this.#deps.mintClientToken(ttl));
    if (!minted) throw hostNotReady();
    return { ok: true, ...minted };
  }
}
