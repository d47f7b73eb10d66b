import type { WebSocket } from 'ws';
import { formatError } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { DEFAULT_PLATFORM_USER_ID } from '#shared/mirror/protocol';
import { CloudConnectionError, type ConnectDeps, connect, describeClose } from './connect.ts';
import { formatCloudChatDownlinkLog, formatCloudChatUplinkLog } from './frame-log.ts';
import {
  type AgentResponseFrame,
  type CloudChatFrame,
  type MsgDetailContext,
  buildCloudChatFrame,
  cloudInboundTaskId,
  cloudInboundTaskIdForLog,
  isCloudInboundTerminal,
  isCloudReply,
} from './frames.ts';
import { MEMORY_SESSION_ID, buildMemoryQueryRequest } from './memory-frames.ts';
import { type MemoryQueryResult, PendingMemoryRequests } from './memory-requests.ts';

const MEMORY_QUERY_TIMEOUT_MS = 15_000;
/** A minute of checks, because the network needs some time to come back after a sleep. */
const MAX_UNANSWERED_PINGS = 12;
/** Longer than `checkConnection` takes. */
const CONFIRM_TIMEOUT_MS = 70_000;
/** An idle socket that is older may have been lost during a sleep. */
const IDLE_SOCKET_MS = 60_000;

export interface CloudChatClientDeps extends ConnectDeps {
  platformAgentId?(): string;
}

export interface MemoryQueryOptions {
  /** Includes the wait for the connection. */
  timeoutMs?: number;
  signal?: AbortSignal;
  requestId?: string;
}

/**
 * The one socket to the cloud agent, shared by chat turns, scheduled-task queries and memory queries. It opens on
 * demand and closes when nothing is pending.
 */
export class CloudChatClient {
  readonly #deps: CloudChatClientDeps;
  #url = '';
  #uid = '';
  /** Set only once it has opened. */
  #ws: WebSocket | undefined;
  #lastUsedAt = 0;
  #unansweredPings = 0;
  #connecting: { done: Promise<void>; abort: AbortController } | undefined;
  #chatWaiters = 0;
  /** One entry for each memory query that waits for the connection. */
  readonly #memoryWaiters = new Set<AbortController>();
  /** The session id of each task that was sent and has not ended. */
  readonly #inFlight = new Map<string, string>();
  readonly #memoryRequests: PendingMemoryRequests;
  readonly #replyListeners = new Set<(frame: AgentResponseFrame) => void>();
  readonly #closedListeners = new Set<() => void>();

  constructor(deps: CloudChatClientDeps = {}) {
    this.#deps = deps;
    this.#memoryRequests = new PendingMemoryRequests(deps.logger);
  }

  /** Sets the address and the user. It doesn't connect. */
  start(config: { url: string; uid: string }): void {
    const url = config.url.trim();
    const uid = config.uid.trim();
    if (url !== this.#url || uid !== this.#uid) this.stop();
    this.#url = url;
    this.#uid = uid;
    if (!url) this.#deps.logger?.info('[cloud-chat] 云端对话 URL 未配置（请在设置页配置）');
  }

  stop(): void {
    this.#connecting?.abort.abort(new CloudConnectionError('云端对话连接已取消'));
    this.#connecting = undefined;
    this.#closeWs();
  }

  isReady(): boolean {
    return !!this.#ws && this.#ws.readyState === this.#ws.OPEN;
  }

  getState() {
    return { connected: this.isReady(), ready: this.#url !== '', reconnectAttempts: 0, port: 0 };
  }

  getMsgDetailContext(): MsgDetailContext {
    return { agentId: this.#deps.platformAgentId?.() ?? '', userId: this.#uid || DEFAULT_PLATFORM_USER_ID };
  }

  /** The signal ends the caller's wait, and the attempt to connect too if nobody else needs it. */
  async ensureConnected(traceId = '', signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    // A task that was stopped leaves the socket open until the cloud confirms, which it may never do.
    if (Date.now() - this.#lastUsedAt > IDLE_SOCKET_MS) this.closeIfIdle();
    this.#lastUsedAt = Date.now();
    this.#chatWaiters += 1;
    try {
      if (this.isReady()) await this.#confirmConnection(signal);
      if (this.isReady()) return;
      const connected = this.#getOrStartConnection(traceId.trim());
      await new Promise<void>((resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
        connected.then(resolve, reject);
      });
    } finally {
      this.#chatWaiters -= 1;
      // Otherwise the user's next question would join an attempt that may never succeed.
      if (signal?.aborted) this.closeIfIdle();
    }
  }

  /** Throws if the frame wasn't written. */
  sendCloudRequest(frame: CloudChatFrame): void {
    if (!this.isReady()) throw new CloudConnectionError('云端连接未就绪');
    if (!this.#write(frame)) throw new Error('发送云端请求失败');
    const taskId = frame.id.trim();
    if (taskId) this.#inFlight.set(taskId, frame.sessionId);
  }

  sendCloudCancel(sessionId: string, taskId: string): void {
    this.#write(buildCloudChatFrame(this.getMsgDetailContext(), { sessionId, id: taskId }));
  }

  /** Stops waiting for the task's end. The socket stays open. */
  discardInFlight(taskId: string): void {
    this.#inFlight.delete(taskId.trim());
  }

  /** Call it every 5 seconds. Closes the socket if the cloud no longer responds: a lost connection still looks open. */
  checkConnection(): void {
    if (this.#unansweredPings === MAX_UNANSWERED_PINGS) return this.#ws?.terminate();
    this.#unansweredPings += 1;
    this.#ws?.ping();
  }

  on(_event: 'cloudMessage', listener: (frame: AgentResponseFrame) => void): () => void {
    this.#replyListeners.add(listener);
    return () => void this.#replyListeners.delete(listener);
  }

  /** The listener is called whenever an open socket goes away, whichever side closed it. */
  onConnectionClosed(listener: () => void): () => void {
    this.#closedListeners.add(listener);
    return () => void this.#closedListeners.delete(listener);
  }

  async sendMemoryQuery(action: string, body: object, options: MemoryQueryOptions = {}): Promise<MemoryQueryResult> {
    const { timeoutMs = MEMORY_QUERY_TIMEOUT_MS, signal } = options;
    const deadline = Date.now() + timeoutMs;
    const cancelled = `memory query cancelled: ${action}`;
    if (signal?.aborted) throw new Error(cancelled);
    const requests = this.#memoryRequests;
    let release = () => {};
    try {
      if (!this.isReady()) await this.#waitForMemoryConnection(timeoutMs, signal);
      if (signal?.aborted) throw new Error(cancelled);
      if (!this.isReady()) throw new Error('memory query unavailable: agent/message is not ready');

      const frame = buildCloudChatFrame(this.getMsgDetailContext(), buildMemoryQueryRequest(action, body, options));
      const answer = requests.add(frame.id, action);
      const cancel = () => requests.fail(frame.id, cancelled);
      const timeOut = () => {
        requests.warn(`请求超时 requestId=${frame.id} action=${action} timeoutMs=${timeoutMs}`);
        requests.fail(frame.id, `memory query timeout: ${action}`);
      };
      const timer = setTimeout(timeOut, Math.max(1, deadline - Date.now()));
      signal?.addEventListener('abort', cancel);
      release = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', cancel);
      };
      if (!this.#write(frame)) requests.fail(frame.id, `memory query send failed: ${action}`);
      return await answer;
    } finally {
      release();
      this.closeIfIdle();
    }
  }

  cancelMemoryQueries(reason = 'cancelled'): void {
    const message = `memory query cancelled: ${reason}`;
    for (const waiter of this.#memoryWaiters) waiter.abort(new Error(message));
    this.#memoryWaiters.clear();
    this.#memoryRequests.failAll(message);
    this.closeIfIdle();
  }

  /** Closes the socket, or drops the attempt to open one, if nobody needs it. */
  closeIfIdle(): void {
    const users = this.#chatWaiters + this.#memoryWaiters.size + this.#inFlight.size + this.#memoryRequests.size;
    if (users === 0) this.stop();
  }

  /** Resolves once the cloud responds, or once `checkConnection` has found out that the connection is lost. */
  async #confirmConnection(signal?: AbortSignal): Promise<void> {
    let unsubscribe = () => {};
    const settled = new Promise<void>((resolve) => {
      unsubscribe = this.onConnectionClosed(resolve);
      for (const event of ['pong', 'message']) this.#ws!.once(event, () => resolve());
      this.#ws!.ping();
    });
    await withTimeout(settled, CONFIRM_TIMEOUT_MS, () => undefined, signal).finally(unsubscribe);
  }

  async #waitForMemoryConnection(timeoutMs: number, signal?: AbortSignal): Promise<void> {
    const waiter = new AbortController();
    const cancel = () => waiter.abort(new Error('memory query cancelled while connecting'));
    const timeOut = () => {
      throw new Error(`memory query connect timeout (${timeoutMs}ms)`);
    };
    this.#memoryWaiters.add(waiter);
    signal?.addEventListener('abort', cancel);
    try {
      await withTimeout(this.#getOrStartConnection(MEMORY_SESSION_ID), timeoutMs, timeOut, waiter.signal);
    } finally {
      signal?.removeEventListener('abort', cancel);
      this.#memoryWaiters.delete(waiter);
    }
  }

  #getOrStartConnection(traceId: string): Promise<void> {
    if (this.#connecting) return this.#connecting.done;
    this.#closeWs();
    const abort = new AbortController();
    const { signal } = abort;
    const onOpen = (socket: WebSocket) => this.#adopt(socket, traceId);
    // A cancelled attempt ends at once, even while it waits for a credential.
    const done = new Promise<void>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      connect(this.#deps, { url: this.#url, uid: this.#uid, traceId, signal, onOpen }).then(resolve, reject);
    }).finally(() => {
      if (this.#connecting?.abort === abort) this.#connecting = undefined;
    });
    this.#connecting = { done, abort };
    return done;
  }

  #adopt(socket: WebSocket, traceId: string): void {
    const { logger } = this.#deps;
    const context = { conversationId: traceId || undefined };
    this.#ws = socket;
    this.#lastUsedAt = Date.now();
    this.#unansweredPings = 0;
    for (const event of ['pong', 'message']) socket.on(event, () => (this.#unansweredPings = 0));
    socket.on('message', (data: Buffer) => this.#guarded(() => this.#handleMessage(data.toString())));
    socket.on('error', (error) => logger?.warn(`[cloud-chat] 云端对话连接错误: ${error.message}`, context));
    socket.on('close', (code, reason) => {
      logger?.warn(describeClose(code, reason), context);
      this.#closeWs(` (${code})`);
    });
  }

  #closeWs(detail = ''): void {
    const socket = this.#ws;
    this.#ws = undefined;
    this.#inFlight.clear();
    if (!socket) return;
    this.#memoryRequests.failAll(`memory query disconnected: agent/message closed${detail}`);
    socket.removeAllListeners().on('error', () => {});
    socket.close();
    for (const listener of Array.from(this.#closedListeners)) this.#guarded(listener);
  }

  #write(frame: CloudChatFrame): boolean {
    if (!this.isReady()) return false;
    const { logger } = this.#deps;
    const context = { conversationId: frame.sessionId, requestId: frame.id };
    logger?.info(`[cloud-chat][上行] ${formatCloudChatUplinkLog(frame)}`, context);
    try {
      this.#ws!.send(JSON.stringify(frame));
      return true;
    } catch (error) {
      logger?.warn(`[cloud-chat][上行] 发送失败: ${errorMessage(error)}`, context);
      return false;
    }
  }

  #handleMessage(text: string): void {
    const parsed = parseJson(text);
    const frame = isFields(parsed) ? parsed : undefined;
    this.#deps.logger?.info(
      `[cloud-chat][下行] ${formatCloudChatDownlinkLog(text, parsed)}`,
      frame && this.#logContextOf(frame),
    );
    if (!frame || this.#memoryRequests.tryResolve(frame) || !isCloudReply(frame)) return;

    const isTerminal = isCloudInboundTerminal(frame);
    const onlyTaskId = isTerminal && !cloudInboundTaskId(frame) ? this.#onlyTaskOf(frame) : undefined;
    const reply = onlyTaskId ? { ...frame, id: onlyTaskId } : frame;
    for (const listener of Array.from(this.#replyListeners)) this.#guarded(() => listener(reply));
    if (isTerminal) this.#completeInFlight(cloudInboundTaskId(reply));
  }

  /** The task that a reply without a task id must belong to, unless it names another session. */
  #onlyTaskOf(frame: AgentResponseFrame): string | undefined {
    if (this.#inFlight.size !== 1) return undefined;
    const [taskId, sessionId] = this.#inFlight.entries().next().value!;
    return (textOf(frame.sessionId) ?? sessionId) === sessionId ? taskId : undefined;
  }

  #logContextOf(frame: AgentResponseFrame) {
    const requestId = cloudInboundTaskIdForLog(frame);
    const conversationId = textOf(frame.sessionId) ?? this.#inFlight.get(requestId ?? '');
    return conversationId ? { conversationId, requestId } : undefined;
  }

  #completeInFlight(taskId: string | undefined): void {
    const { logger } = this.#deps;
    if (taskId) this.#inFlight.delete(taskId);
    const tasks = this.#inFlight.size;
    const requests = this.#memoryRequests.size;
    if (!taskId && tasks > 1) {
      logger?.warn(`[cloud-chat] 收到终帧但无 jsonrpc.id，进行中任务=${tasks}，保持连接`);
    } else if (tasks + requests > 0) {
      logger?.info(
        `[cloud-chat] 收到终帧 task=${taskId ?? '(无)'}，仍有 ${tasks} 个对话任务、${requests} 个记忆请求，保持连接`,
      );
    } else {
      logger?.info('[cloud-chat] 收到 isFinal=true，无进行中任务，关闭一次性对话连接');
      this.closeIfIdle();
    }
  }

  /** Neither a malformed frame nor a failing listener may stop the others. */
  #guarded(run: () => void): void {
    try {
      run();
    } catch (error) {
      this.#deps.logger?.warn(`[cloud-chat] 处理消息失败: ${formatError(error)}`);
    }
  }
}
