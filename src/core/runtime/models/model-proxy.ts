/*
 * Takes the agent's model calls on a loopback port, and on a pipe if one is given, and forwards
 * them with `proxyModelCall`. Both listeners share one handler, which checks the path, reads the
 * settings anew for each call and works out the target URL and trace id. Traces are set and
 * cleared from outside between calls and looked up while a call is handled.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Logger, NetworkRoutes } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { CallError } from '../proxies/call-error.ts';
import { LocalServer, type LocalServerOptions } from '../proxies/local-server.ts';
import { upstreamUrl } from '../proxies/upstream.ts';
import type { AccountCredential } from './access.ts';
import type { ModelGateways } from './gateways.ts';
import { SESSION_HEADER, TRACE_HEADER, proxyModelCall } from './model-call.ts';
import type { ModelProxySettings } from './settings.ts';
import { TurnTraces } from './turn-traces.ts';

const BASE_PATH = '/v1';

export interface ModelProxyDeps {
  settings: Pick<ModelProxySettings, 'getModelProxyConfig' | 'readForCall'>;
  gateways: ModelGateways;
  account: AccountCredential;
  routes: NetworkRoutes;
  /** The key that the agent authenticates with. */
  proxyKey(): string;
  /** A pipe to listen on in addition to the loopback port. */
  pipePath?: string;
  log: Pick<Logger, 'info' | 'warn' | 'error' | 'writeRaw'>;
}

/** Proxies all of the agent's model calls, so the agent never sees the service's address or credentials. */
export class ModelProxy {
  readonly #deps: ModelProxyDeps;
  readonly #traces = new TurnTraces();
  readonly #server: LocalServer;
  readonly #pipeServer: LocalServer | undefined;

  constructor(deps: ModelProxyDeps) {
    this.#deps = deps;
    const options: LocalServerOptions = {
      tag: '[model-proxy]',
      name: '模型代理',
      internalError: '模型代理内部错误',
      listenError: '启动失败',
      token: deps.proxyKey,
      log: deps.log,
      handle: (request, response) => this.#handle(request, response),
    };
    const { pipePath } = deps;
    this.#server = new LocalServer(options);
    // Only the pipe and the error text differ, so a call through the pipe needs the same key and
    // takes the same path through `#handle`.
    this.#pipeServer = pipePath ? new LocalServer({ ...options, pipePath, listenError: '管道监听失败' }) : undefined;
  }

  async start(): Promise<void> {
    // Without a pipe the second item is `undefined`, which counts as done. If either listener
    // fails, the start as a whole rejects.
    await Promise.all([this.#server.start(), this.#pipeServer?.start()]);
  }

  dispose(): void {
    this.#server.dispose();
    this.#pipeServer?.dispose();
  }

  /** The base URL given to the agent. */
  get apiBase(): string {
    return this.#server.origin + BASE_PATH;
  }

  /** What the core needs to call the configured model through this proxy itself. */
  clientConfig(): { apiBase: string; proxyKey: string; model: string } {
    const { proxyKey, settings } = this.#deps;
    return { apiBase: this.apiBase, proxyKey: proxyKey(), model: settings.getModelProxyConfig().modelName };
  }

  /** Attributes the conversation's subsequent model calls to this trace. */
  setTraceId(conversationId: string, traceId: string): void {
    this.#traces.set(conversationId, traceId);
  }

  /**
   * With a trace id, a late cleanup of an earlier turn leaves the trace of a newer one in place.
   */
  clearTraceId(conversationId: string, traceId?: string): void {
    this.#traces.clear(conversationId, traceId);
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '';
    // The slash is part of the check, so `/v1x` is refused and the rest of the path is sure to
    // begin with a slash.
    if (!path.startsWith(`${BASE_PATH}/`)) throw new CallError(404, '模型代理不提供该地址');
    // Settings that can't be read end the call with a 503. Going on with a default could send the
    // user's request to a service they didn't choose.
    const config = await this.#deps.settings.readForCall().catch((error: unknown) => {
      throw new CallError(503, `模型服务设置：${errorMessage(error)}`, { cause: error });
    });
    // The local prefix is cut off, so `/v1/chat/completions` becomes `/chat/completions` under the
    // configured base.
    await proxyModelCall(request, response, {
      ...this.#deps,
      config,
      url: upstreamUrl(config.apiBase, path.slice(BASE_PATH.length)),
      traceId: this.#findTrace(request),
    });
  }

  #findTrace({ headers }: IncomingMessage): string | undefined {
    // A trace id sent by the agent comes first. Without a session header the lookup gets
    // `undefined` and falls back to the latest trace.
    const named = headers[TRACE_HEADER] ?? this.#traces.find(headers[SESSION_HEADER]?.toString());
    return named?.toString();
  }
}
