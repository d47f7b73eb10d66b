import { type Log, type ToolCall, ToolError, type ToolListeners, ToolServer, readJsonBody } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import type { BrowserExecutor } from './executor.ts';
import { GET_PATHS, HEALTH_PATH, ROUTES } from './routes.ts';

const TAG = '[browser-pipe-proxy]';
const MAX_BODY_BYTES = 1024 * 1024;
const DEFAULT_BODY_IDLE_TIMEOUT_MS = 30_000;

const STATUSES: Record<string, number> = {
  BROWSER_BAD_REQUEST: 400,
  INVALID_URL: 400,
  NO_CONVERSATION: 403,
  WRONG_CONVERSATION: 403,
  NO_SUCH_TAB: 404,
  STALE_REF: 409,
  BROWSER_PROXY_NOT_READY: 503,
  TIMEOUT: 504,
};

const statusForCode = (code: string) => STATUSES[code] ?? 502;

export interface BrowserPipeProxyOptions extends ToolListeners {
  logger?: Pick<Log, 'info' | 'warn'>;
  configProvider(): { skillToken?: string } | undefined;
  /** Returns nothing unless exactly one turn is running. */
  activeConversationProvider?(): string | undefined;
  /** Whether the agent may act for this conversation right now. */
  isAtWork(conversationId: string): boolean;
  limits: Pick<AgentLimits, 'requireHost'>;
  /** Called before each command for a conversation. */
  requireWindow?(conversationId: string): Promise<void>;
  /** Loads the executor on first use. */
  executor(): Promise<BrowserExecutor>;
  bodyIdleTimeoutMs?: number;
}

/** The server through which skills operate the browser tabs of their conversation. */
export class BrowserPipeProxy extends ToolServer {
  constructor(options: BrowserPipeProxyOptions) {
    super({
      ...options,
      tag: TAG,
      name: '浏览器代理',
      log: options.logger,
      token: () => options.configProvider()?.skillToken,
      errors: {
        notReady: ['BROWSER_PROXY_NOT_READY', '浏览器代理未就绪，请稍后重试'],
        badToken: ['BROWSER_TOKEN_INVALID', '浏览器代理鉴权失败'],
        internal: ['BROWSER_UPSTREAM_ERROR', '浏览器代理内部错误'],
      },
      handle: (call) => serve(call, options),
    });
  }
}

async function serve({ request, response, path, signal }: ToolCall, options: BrowserPipeProxyOptions): Promise<object> {
  const { logger, bodyIdleTimeoutMs = DEFAULT_BODY_IDLE_TIMEOUT_MS } = options;
  const route = ROUTES.get(path);
  if (!route) {
    logger?.warn(`${TAG} 拒绝请求：path 不在白名单（${request.method} ${path}）`);
    throw new ToolError(404, 'BROWSER_PATH_NOT_ALLOWED', '浏览器代理不支持该路径');
  }
  const method = GET_PATHS.includes(path) ? 'GET' : 'POST';
  if (request.method !== method) throw new ToolError(405, 'BROWSER_METHOD_NOT_ALLOWED', `${path} 只接受 ${method}`);
  const named = textOf(request.headersDistinct['x-zarn-conversation']?.[0]);
  const conversationId = named ?? (path === HEALTH_PATH ? '' : textOf(options.activeConversationProvider?.()));
  if (conversationId === undefined) {
    throw new ToolError(403, 'NO_CONVERSATION', '缺少 x-zarn-conversation 会话标识（当前没有唯一的活跃轮次）');
  }
  // The ids of all conversations can be read from the agent's files.
  if (named !== undefined && !options.isAtWork(named)) {
    throw new ToolError(403, 'WRONG_CONVERSATION', '这个任务没有在运行，不能操作它的网页');
  }
  const body = await readJsonBody(request, { maxBytes: MAX_BODY_BYTES, timeoutMs: bodyIdleTimeoutMs });
  if (!body.ok) {
    if (body.status === 413) response.setHeader('Connection', 'close');
    throw new ToolError(body.status, 'BROWSER_BAD_REQUEST', body.message);
  }
  try {
    const url = textOf(body.fields.url);
    if (url) await options.limits.requireHost(url);
    if (path !== HEALTH_PATH) await options.requireWindow?.(conversationId);
    const executor = await options.executor();
    signal.throwIfAborted();
    return { ok: true, ...(await route(executor, body.fields, { conversationId, signal })) };
  } catch (error) {
    const [code, message] = [errorCode(error) ?? 'BROWSER_UPSTREAM_ERROR', errorMessage(error)];
    logger?.warn(`${TAG} ${path} 失败(${code}): ${message}`);
    throw error instanceof ToolError ? error : new ToolError(statusForCode(code), code, message);
  }
}
