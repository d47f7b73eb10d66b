import { createHash, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { type IncomingMessage, type Server, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Logger, formatError } from '#core/app';
import type { AccountCredential } from './access.ts';
import { CallError } from './call-error.ts';
import type { ModelGateways } from './gateways.ts';
import { SESSION_HEADER, TRACE_HEADER, answerModelCall } from './model-call.ts';
import type { ModelProxySettings } from './settings.ts';
import { TurnTraces } from './turn-traces.ts';

const BASE_PATH = '/v1';
const IDLE_MS = 65_000;

export interface ModelProxyDeps {
  settings: Pick<ModelProxySettings, 'getModelProxyConfig'>;
  gateways: ModelGateways;
  account: AccountCredential;
  /** What the agent proves itself with. */
  proxyKey(): string;
  log: Pick<Logger, 'info' | 'warn' | 'error' | 'writeRaw'>;
}

function isBearer(authorization: string | undefined, key: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest();
  return key !== '' && timingSafeEqual(digest(authorization ?? ''), digest(`Bearer ${key}`));
}

/** Nothing outside the service's API base is reached with its credential, whatever the path says. */
function upstreamUrl(apiBase: string, path: string): URL {
  const base = new URL(apiBase);
  const prefix = base.pathname.replace(/\/+$/, '');
  const url = new URL(base.origin + prefix + path.slice(BASE_PATH.length));
  if (!path.startsWith(`${BASE_PATH}/`) || !url.pathname.startsWith(`${prefix}/`)) {
    throw new CallError(404, '模型代理不提供该地址');
  }
  return url;
}

/** The agent's one way to its model: it knows neither the service nor what opens it. */
export class ModelProxy {
  readonly #deps: ModelProxyDeps;
  readonly #traces = new TurnTraces();
  #server: Server | undefined;

  constructor(deps: ModelProxyDeps) {
    this.#deps = deps;
  }

  async start(): Promise<void> {
    const { log } = this.#deps;
    const server = createServer({ keepAliveTimeout: IDLE_MS, headersTimeout: IDLE_MS + 1000 }, (request, response) => {
      void this.#serve(request, response);
    });
    try {
      await once(server.listen(0, '127.0.0.1'), 'listening');
    } catch (error) {
      log.error(`[model-proxy] 启动失败: ${formatError(error)}`);
      throw error;
    }
    this.#server = server;
    log.info(`[model-proxy] 模型代理已监听 127.0.0.1:${(server.address() as AddressInfo).port}`);
  }

  dispose(): void {
    this.#server?.close();
    this.#server?.closeAllConnections();
    this.#server = undefined;
  }

  /** What the agent calls. */
  get apiBase(): string {
    if (!this.#server) throw new Error('模型代理未运行');
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}${BASE_PATH}`;
  }

  /** From here on the conversation's model calls belong to this turn. */
  setTraceId(conversationId: string, traceId: string): void {
    this.#traces.set(conversationId, traceId);
  }

  clearTraceId(conversationId: string, traceId?: string): void {
    this.#traces.clear(conversationId, traceId);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.#answer(request, response);
    } catch (error) {
      const { log } = this.#deps;
      if (response.destroyed) return;
      const status = error instanceof CallError ? error.status : 500;
      if (status === 500) log.error(`[model-proxy] 请求处理异常: ${formatError(error)}`);
      // Whoever has a part of the answer must see that it is broken.
      if (response.headersSent) return void response.destroy();
      response.writeHead(status, { 'content-type': 'application/json' });
      const message = error instanceof CallError ? error.message : '模型代理内部错误';
      response.end(JSON.stringify({ error: { message } }));
    }
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { settings, proxyKey, gateways, account, log } = this.#deps;
    if (!isBearer(request.headers.authorization, proxyKey())) throw new CallError(401, '模型代理密钥无效');
    const config = settings.getModelProxyConfig();
    await answerModelCall(request, response, {
      config,
      url: upstreamUrl(config.apiBase, request.url ?? ''),
      traceId: this.#findTrace(request),
      gateways,
      account,
      log,
    });
  }

  #findTrace({ headers }: IncomingMessage): string | undefined {
    const named = headers[TRACE_HEADER] ?? this.#traces.find(headers[SESSION_HEADER]?.toString());
    return named?.toString();
  }
}
