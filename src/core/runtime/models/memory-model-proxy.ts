import type { IncomingMessage, ServerResponse } from 'node:http';
import { LocalServer } from '../proxies/local-server.ts';
import { upstreamUrl } from '../proxies/upstream.ts';
import { TRACE_HEADER, proxyModelCall } from './model-call.ts';
import type { ModelProxyDeps } from './model-proxy.ts';

/** Requests under this path are background work of the memory sidecar and belong to no turn. */
const BACKGROUND_PATH = '/tamsel/v1/sse-api';

export interface MemoryModelProxyDeps extends Omit<ModelProxyDeps, 'settings'> {
  pipePath: string;
  /** The user who owns the memory. */
  uid(): string | undefined;
}

/** Proxies the memory sidecar's model calls, which always use the account's models. */
export class MemoryModelProxy {
  readonly #deps: MemoryModelProxyDeps;
  readonly #port: LocalServer;
  readonly #pipe: LocalServer;

  constructor(deps: MemoryModelProxyDeps) {
    this.#deps = deps;
    const shared = {
      tag: '[memory-model-proxy]',
      name: '记忆模型代理',
      internalError: '模型代理内部错误',
      token: deps.proxyKey,
      log: deps.log,
    };
    this.#port = new LocalServer({
      ...shared,
      listenError: '启动失败',
      handle: (request, response) => this.#handle(request, response),
    });
    this.#pipe = new LocalServer({
      ...shared,
      listenError: '管道监听失败',
      pipePath: deps.pipePath,
      handle: (request, response) => this.#handle(request, response, this.#backgroundTrace(request)),
    });
  }

  async start(): Promise<void> {
    await Promise.all([this.#port.start(), this.#pipe.start()]);
  }

  dispose(): void {
    this.#port.dispose();
    this.#pipe.dispose();
  }

  get origin(): string {
    return this.#port.origin;
  }

  async #handle(request: IncomingMessage, response: ServerResponse, backgroundTrace?: string): Promise<void> {
    const { origin } = new URL(this.#deps.gateways.defaultBase());
    await proxyModelCall(request, response, {
      ...this.#deps,
      // The sidecar chooses its own models.
      config: { apiBase: origin, modelName: '', provider: '', customHeaders: '', apiKey: '' },
      url: upstreamUrl(origin, request.url ?? ''),
      traceId: request.headers[TRACE_HEADER]?.toString() ?? backgroundTrace,
    });
  }

  #backgroundTrace({ url = '' }: IncomingMessage): string | undefined {
    const uid = this.#deps.uid();
    return uid && url.startsWith(BACKGROUND_PATH) ? `memory_${uid}` : undefined;
  }
}
