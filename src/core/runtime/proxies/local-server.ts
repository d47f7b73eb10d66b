import { type IncomingMessage, type Server, type ServerResponse, createServer } from 'node:http';
import { type Log, ToolError, formatError, isBearer, listen, portOf, sendJson } from '#core/base';
import { CallError } from './call-error.ts';

export interface LocalServerOptions {
  /** Log line prefix. */
  tag: string;
  name: string;
  /** Message returned to the caller on an unexpected error. */
  internalError: string;
  listenError: string;
  /** Pipe to listen on. If omitted, listens on a free loopback port. */
  pipePath?: string;
  /** The bearer token that callers must present. */
  token(): string;
  handle(request: IncomingMessage, response: ServerResponse): Promise<void>;
  log: Pick<Log, 'info' | 'error'>;
}

/** A token-protected HTTP server for the agent's processes. */
export class LocalServer {
  readonly #options: LocalServerOptions;
  #server: Server | undefined;

  constructor(options: LocalServerOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    const { tag, name, listenError, pipePath, log } = this.#options;
    const server = createServer((request, response) => void this.#serve(request, response));
    // No timeout, because large uploads and slow skills can take arbitrarily long.
    server.requestTimeout = 0;
    try {
      await listen(server, pipePath);
    } catch (error) {
      log.error(`${tag} ${listenError}: ${formatError(error)}`);
      throw error;
    }
    this.#server = server;
    log.info(`${tag} ${name}已监听${pipePath ? `命名管道 ${pipePath}` : ` 127.0.0.1:${portOf(server)}`}`);
  }

  dispose(): void {
    this.#server?.close();
    this.#server?.closeAllConnections();
    this.#server = undefined;
  }

  get origin(): string {
    if (!this.#server) throw new Error(`${this.#options.name}未运行`);
    return `http://127.0.0.1:${portOf(this.#server)}`;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { tag, internalError, token, handle, log } = this.#options;
    try {
      if (!isBearer(request.headers.authorization, token())) throw new CallError(401, '本地访问密钥无效');
      await handle(request, response);
    } catch (error) {
      if (response.destroyed) return;
      const isKnown = error instanceof CallError || error instanceof ToolError;
      const status = isKnown ? error.status : 500;
      if (status === 500) log.error(`${tag} 请求处理异常: ${formatError(error)}`);
      // Destroy the connection so that the caller doesn't mistake a partial response for a complete one.
      if (response.headersSent) return void response.destroy();
      sendJson(response, status, { error: { message: isKnown ? error.message : internalError } });
    }
  }
}
