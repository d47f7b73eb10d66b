import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  type AuditInput,
  type Log,
  type ToolCall,
  ToolError,
  type ToolListeners,
  ToolServer,
  readJsonBody,
  sendJson,
} from '#core/base';
import type { AgentLimits } from '#core/runtime';
import {
  DOCK_ERROR,
  DOCK_MAX_TABS,
  type DockCommandEntry,
  type DockCommandRequest,
  type DockCommandResponse,
  type DockRegistryReport,
  type DockTabEntry,
  GENERIC_DOCK_SURFACES,
  isAgentVisibleConversationKey,
  isDockCommandResponse,
  isDockRegistryReport,
} from '#shared/dock/commands';
import { mapLimited, withTimeout } from '#shared/lib/async';
import { type Fields, fieldsOf, firstText, isFields, itemsOf, stringOf } from '#shared/lib/fields';
import { limitDepth } from '#shared/lib/json';

const TAG = '[dock-pipe-proxy]';
const MAX_BODY_BYTES = 1024 * 1024;
const EXECUTE_TIMEOUT_MS = 15_000;
const ARGS_SUMMARY_LENGTH = 400;
const FILES_AT_ONCE = 32;
const DOCK_PATHS = ['/dock/help', '/dock/state', '/dock/execute', '/dock/conversation'];

const { PROXY_UNAVAILABLE, UI_NOT_READY, WRONG_CONVERSATION, NO_SUCH_TAB } = DOCK_ERROR;

const STATUSES = new Map<string, number>([
  [NO_SUCH_TAB, 404],
  [DOCK_ERROR.STALE_REF, 409],
  [WRONG_CONVERSATION, 403],
  [UI_NOT_READY, 503],
  [DOCK_ERROR.NO_RUNTIME, 500],
]);

const statusForError = (code: string) => STATUSES.get(code) ?? 502;

export interface DockPipeProxyOptions extends ToolListeners {
  logger?: Pick<Log, 'info' | 'warn'>;
  configProvider(): { skillToken?: string } | undefined;
  rendererBridge: { isReady(): boolean; sendExecute(request: DockCommandRequest): void };
  /** Finds out which conversation a skill's process is working for. */
  findCaller(process: Fields): Promise<string | undefined>;
  /** Whether the agent may act for this conversation right now. */
  isAtWork(conversationId: string): boolean;
  limits: Pick<AgentLimits, 'requireFile'>;
  executeTimeoutMs?: number;
  onAudit?(record: Pick<AuditInput, 'event' | 'result' | 'details'>): void;
  browserEndpointHandler?(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

/** Lets skills list the dock's tabs, and relays their commands to the window. */
export class DockPipeProxy extends ToolServer {
  readonly #options: DockPipeProxyOptions;
  readonly #pending = new Map<string, (response: DockCommandResponse) => void>();
  #report: DockRegistryReport | undefined;

  constructor(options: DockPipeProxyOptions) {
    super({
      ...options,
      tag: TAG,
      log: options.logger,
      token: () => options.configProvider()?.skillToken,
      errors: {
        notReady: [PROXY_UNAVAILABLE, '工作台代理未就绪，请稍后重试'],
        badToken: [PROXY_UNAVAILABLE, '工作台代理鉴权失败'],
        internal: [PROXY_UNAVAILABLE, '工作台代理内部错误'],
      },
      errorFields: { ok: false },
      handle: (call) => this.#route(call),
    });
    this.#options = options;
  }

  hasRegistryReport(): boolean {
    return this.#report !== undefined;
  }

  /** Whether the conversation has no room for another tab. */
  isFull(conversationId: string): boolean {
    return this.#visibleTabs(conversationId).length >= DOCK_MAX_TABS;
  }

  /** Returns the tabs that show a web page. */
  pagesOf(conversationId: string): string[] {
    return this.#visibleTabs(conversationId).flatMap((tab) => (tab.url ? tab.tabId : []));
  }

  handleRegistryReport(report: unknown): boolean {
    const isValid = isDockRegistryReport(report);
    if (isValid) this.#report = report;
    else this.#options.logger?.warn(`${TAG} 拒绝注册表上报：载荷形状不合法`);
    return isValid;
  }

  /** Returns false for a malformed response, and for one that nobody waits for any more. */
  handleCommandResponse(response: unknown): boolean {
    if (!isDockCommandResponse(response)) {
      this.#options.logger?.warn(`${TAG} 拒绝命令回执：载荷形状不合法`);
      return false;
    }
    this.#pending.get(response.requestId)?.(response);
    return this.#pending.delete(response.requestId);
  }

  async #route({ request, response, path }: ToolCall): Promise<object | void> {
    if (path.startsWith('/browser/')) {
      if (!this.#options.browserEndpointHandler) throw new ToolError(404, PROXY_UNAVAILABLE, '浏览器端点未装配');
      return this.#options.browserEndpointHandler(request, response);
    }
    if (!DOCK_PATHS.includes(path)) throw new ToolError(404, PROXY_UNAVAILABLE, '工作台代理不支持该路径');
    if (request.method !== 'POST') throw new ToolError(405, PROXY_UNAVAILABLE, `${path} 只接受 POST`);
    if (path === '/dock/conversation') return this.#findConversation(await readBody(request));
    const conversationId = request.headersDistinct['x-zarn-conversation']?.[0]?.trim();
    if (!conversationId) throw new ToolError(403, WRONG_CONVERSATION, '缺少 x-zarn-conversation 会话标识');
    // The ids of all conversations can be read from the agent's files.
    if (!this.#options.isAtWork(conversationId)) {
      throw new ToolError(403, WRONG_CONVERSATION, '这个任务没有在运行，不能操作它的工作台');
    }
    const body = await readBody(request);

    if (path === '/dock/execute') {
      const reply = await this.#execute(conversationId, body);
      return sendJson(response, reply.ok ? 200 : statusForError(reply.error.code), reply);
    }
    const isHelp = path === '/dock/help';
    if (!this.#report) {
      const hint = isHelp ? '稍后重试 /dock/help' : undefined;
      throw new ToolError(503, UI_NOT_READY, '工作台插件注册表未就绪，可稍后重试', hint);
    }
    const { catalogRevision: revision, catalog } = this.#report;
    return isHelp
      ? { ok: true, revision, catalog }
      : { ok: true, tabs: this.#visibleTabs(conversationId).map(({ path: _, url: __, ...tab }) => tab) };
  }

  /** A skill's process isn't told its conversation. The tab that it works on tells, or else how it was started. */
  async #findConversation({ tabId, ...process }: Fields) {
    const owner = this.#ownerOf(tabId);
    const conversationId = owner && this.#options.isAtWork(owner) ? owner : await this.#options.findCaller(process);
    if (conversationId) return { ok: true, conversationId };
    throw new ToolError(
      403,
      WRONG_CONVERSATION,
      '无法确定当前任务',
      '在命令行里直接运行，不要通过别的脚本。可能有别的任务在运行同样的命令：加上 --note 和只有本任务会写的几个字，如 --note "比较报价"',
    );
  }

  #ownerOf(tabId: unknown): string | undefined {
    return this.#report?.tabs.find((tab) => tab.tabId === tabId)?.conversationId;
  }

  #visibleTabs(conversationId: string): DockTabEntry[] {
    if (!isAgentVisibleConversationKey(conversationId)) return [];
    return this.#report?.tabs.filter((tab) => tab.conversationId === conversationId) ?? [];
  }

  async #execute(conversationId: string, body: Fields): Promise<DockCommandResponse> {
    const [surface, command, tabId] = [body.surface, body.command, body.tabId].map((value) => firstText(value));
    if (!surface || !command) throw new ToolError(400, PROXY_UNAVAILABLE, '缺少 surface/command');
    // The window would reject such a request without its id, and the skill would wait for the timeout.
    if (Array.isArray(body.args)) throw new ToolError(400, PROXY_UNAVAILABLE, 'args 必须是 JSON 对象');
    if (!this.#options.rendererBridge.isReady()) {
      throw new ToolError(503, UI_NOT_READY, '渲染层执行器未就绪，可稍后重试');
    }
    const args = isFields(body.args) ? (limitDepth(body.args) as Fields) : {};
    const request: DockCommandRequest = {
      requestId: `dock-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
      surface,
      command,
      ...(Object.keys(args).length > 0 && { args }),
      ...(tabId && { tabId }),
      conversationId,
    };
    this.#checkTarget(request);

    const entry = this.#report?.catalog.find((each) => each.surface === surface && each.name === command);
    if (surface === 'editor') await this.#requireFile(request, entry?.tier);
    // The core reads the changes in the task's folder.
    if (surface === 'git') await this.#options.limits.requireFile('.', 'read', conversationId);
    const reply = await this.#relay(request);
    if (surface === 'git' && reply.ok) reply.result = await this.#withoutClosed(reply.result, conversationId);
    this.#audit(reply.ok ? 'success' : 'failed', {
      surface,
      command,
      ...(tabId && { tabId }),
      ...(entry?.tier === 'mutate' && { argsSummary: JSON.stringify(args).slice(0, ARGS_SUMMARY_LENGTH) }),
      ...(!reply.ok && { errorCode: reply.error.code }),
    });
    return reply;
  }

  #checkTarget({ surface, command, tabId, conversationId }: DockCommandRequest): void {
    if ((this.#ownerOf(tabId) ?? conversationId) !== conversationId) {
      this.#options.logger?.warn(`${TAG} 拒绝 execute：tabId ${tabId} 归属其它会话`);
      this.#audit('denied', { surface, command, reason: WRONG_CONVERSATION });
      throw new ToolError(403, WRONG_CONVERSATION, '目标页签属于其它任务', '切换到该任务后再操作');
    }
    const tabs = this.#visibleTabs(conversationId);
    const isGeneric = tabId && GENERIC_DOCK_SURFACES.includes(surface);
    if (tabs.length === 0 || isGeneric || tabs.some(({ pluginId }) => pluginId === surface)) return;
    this.#audit('denied', { surface, command, reason: NO_SUCH_TAB });
    throw new ToolError(404, NO_SUCH_TAB, '当前任务没有该类型的页签', 'dock-cli state 重枚举');
  }

  /** The user may have opened a document that the agent may not read or change. */
  async #requireFile({ tabId, conversationId }: DockCommandRequest, tier: DockCommandEntry['tier'] = 'mutate') {
    const { limits } = this.#options;
    const path = this.#visibleTabs(conversationId).find((tab) => tab.tabId === tabId)?.path;
    if (path) await limits.requireFile(path, 'read', conversationId);
    if (path && tier === 'mutate') await limits.requireFile(path, 'write', conversationId);
  }

  /** The task's folder may contain folders that are closed to the agent. */
  async #withoutClosed(changes: unknown, conversationId: string): Promise<object> {
    const isReadable = ({ filePath }: Fields) =>
      this.#options.limits.requireFile(stringOf(filePath) ?? '', 'read', conversationId).then(
        () => true,
        () => false,
      );
    const files = itemsOf(fieldsOf(changes).files);
    const readable = await mapLimited(files, FILES_AT_ONCE, isReadable);
    return { files: files.filter((_, index) => readable[index]) };
  }

  #relay(request: DockCommandRequest): Promise<DockCommandResponse> {
    const { requestId } = request;
    const { executeTimeoutMs = EXECUTE_TIMEOUT_MS } = this.#options;
    const replied = new Promise<DockCommandResponse>((resolve) => {
      this.#pending.set(requestId, resolve);
      this.#options.rendererBridge.sendExecute(request);
    });
    const error = { code: PROXY_UNAVAILABLE, message: '渲染层执行器超时未回执' };
    return withTimeout(replied, executeTimeoutMs, () => ({ ok: false as const, requestId, error })).finally(() =>
      this.#pending.delete(requestId),
    );
  }

  #audit(result: AuditInput['result'], details: Fields): void {
    this.#options.onAudit?.({ event: 'dock.execute', result, details });
  }
}

async function readBody(request: IncomingMessage): Promise<Fields> {
  const body = await readJsonBody(request, { maxBytes: MAX_BODY_BYTES });
  if (!body.ok) throw new ToolError(body.status, PROXY_UNAVAILABLE, body.message);
  return body.fields;
}
