import { type IncomingMessage, type Server, type ServerResponse, createServer } from 'node:http';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import type { Log } from '../log/logger.ts';
import { isBearer, listen, portOf, sendJson, signalOf } from './serving.ts';

/** Thrown by a tool server's handler to reply with an error. */
export class ToolError extends ZarnError {
  readonly status: number;
  readonly hint?: string;

  constructor(status: number, code: string, message: string, hint?: string) {
    super(message, code);
    this.status = status;
    this.hint = hint;
  }
}

type ErrorText = [code: string, message: string];

export interface ToolListeners {
  pipePath?: string;
  /** Whether to listen on loopback. */
  tcp?: boolean;
  /** By default a free port. */
  port?: number;
}

export interface ToolCall {
  request: IncomingMessage;
  response: ServerResponse;
  path: string;
  /** Aborts when the agent's command ends without the reply, because it was stopped or took too long. */
  signal: AbortSignal;
}

export interface ToolServerOptions extends ToolListeners {
  /** Log line prefix. */
  tag: string;
  /** Precedes "已监听" in the log. */
  name?: string;
  /** Request and idle timeout. None by default, because a tool may work for a long time. */
  timeoutMs?: number;
  /** Read on every request. Without a token, the server isn't ready. */
  token(): string | undefined;
  /** The reason that is logged for a wrong token. */
  mismatchText?: string;
  /** Replied with the statuses 503, 401 and 500. */
  errors: { notReady: ErrorText; badToken: ErrorText; internal: ErrorText };
  /** Members of an error reply beside `error`. */
  errorFields?: object;
  /** Gets the requests with the right token. What it returns is sent with status 200, unless it has replied itself. */
  handle(call: ToolCall): Promise<object | void>;
  log?: Pick<Log, 'info' | 'warn'>;
}

/** A JSON server on a pipe, a loopback port or both, through which the agent's skills use the application. */
export class ToolServer {
  readonly #options: ToolServerOptions;
  #tcp: Server | undefined;
  #pipe: Server | undefined;

  constructor(options: ToolServerOptions) {
    this.#options = options;
  }

  /** Never rejects: a listener that fails is logged, and stays down until the server is stopped and started again. */
  async start(): Promise<void> {
    const { tcp, pipePath } = this.#options;
    await Promise.all([
      tcp && !this.#tcp ? this.#listen((this.#tcp = this.#create())) : undefined,
      pipePath && !this.#pipe ? this.#listen((this.#pipe = this.#create()), pipePath) : undefined,
    ]);
  }

  stop(): void {
    for (const server of [this.#tcp, this.#pipe]) {
      server?.close();
      server?.closeAllConnections();
    }
    this.#tcp = this.#pipe = undefined;
  }

  /** Undefined unless the loopback listener is up. */
  get origin(): string | undefined {
    return this.#tcp?.listening ? `http://127.0.0.1:${portOf(this.#tcp)}` : undefined;
  }

  /** Also serves a request that another server has received. Never rejects. */
  async handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { tag, errors, errorFields, handle, log } = this.#options;
    const signal = signalOf(response);
    try {
      this.#authenticate(request);
      const reply = await handle({ request, response, path: (request.url ?? '/').split('?', 1)[0] ?? '', signal });
      if (reply && !response.headersSent) sendJson(response, 200, reply);
    } catch (error) {
      if (signal.aborted) return;
      if (!(error instanceof ToolError)) log?.warn(`${tag} 请求处理异常: ${errorMessage(error)}`);
      const { status, code, message, hint } =
        error instanceof ToolError ? error : new ToolError(500, ...errors.internal);
      if (!response.headersSent) sendJson(response, status, { ...errorFields, error: { code, message, hint } });
    } finally {
      if (!response.writableEnded) response.end();
    }
  }

  #authenticate({ headers, method = 'GET', url = '/' }: IncomingMessage): void {
    const { tag, errors, mismatchText = 'skillToken 不匹配', log } = this.#options;
    const token = this.#options.token();
    if (!token) throw new ToolError(503, ...errors.notReady);
    if (isBearer(headers.authorization, token)) return;
    log?.warn(`${tag} 拒绝请求：${mismatchText}（${method} ${url}）`);
    throw new ToolError(401, ...errors.badToken);
  }

  #create(): Server {
    const server = createServer((request, response) => void this.handleRequest(request, response));
    server.requestTimeout = server.timeout = this.#options.timeoutMs ?? 0;
    return server;
  }

  async #listen(server: Server, pipePath?: string): Promise<void> {
    const { tag, name = '', port, log } = this.#options;
    try {
      await listen(server, pipePath, port);
      log?.info(`${tag} ${name}已监听${pipePath ? `命名管道 ${pipePath}` : ` 127.0.0.1:${portOf(server)}`}`);
    } catch (error) {
      log?.warn(`${tag} 监听失败: ${errorMessage(error)}`);
    }
  }
}
