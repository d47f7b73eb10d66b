import { randomUUID } from 'node:crypto';
import { type ConversationReportSink, resolveConversationReportTitle } from '#core/reports';
import type { FrameworkHealth } from '#shared/agent/runtime';
import type { ChatAttachment, ChatMessage, ChatSendOptions, Conversation } from '#shared/chat/chat';
import type { TurnStreamEvent } from '#shared/chat/events';
import { isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { blockOfUpload } from '#shared/chat/user-context';
import { textOf } from '#shared/lib/fields';
import type {
  AgentFramework,
  ChatFacet,
  ChatSendControl,
  CronFacet,
  FrameworkEventSink,
  HistoryReadOptions,
} from '../contract.ts';
import { CUT_OFF_TEXT, FrameworkError } from '../errors.ts';
import { withTimesInOrder } from '../times-in-order.ts';
import type { CloudChatClient } from './client/client.ts';
import { CloudConnectionError, toConnectionFailure } from './client/connect.ts';
import { buildCloudChatFrame } from './client/frames.ts';
import type { CloudFileBackfillService } from './files/backfill.ts';
import type { CloudStore } from './store/cloud-store.ts';
import { isMainTopic, newCloudSessionId } from './store/topic-rows.ts';
import { CloudActiveTask } from './turns/active-task.ts';
import { ReplyMapping } from './turns/reply-mapping.ts';
import { type TurnModel, buildTurnParts } from './turns/request-parts.ts';
import { CLOUD_TASK_DISCONNECTED_TEXT, RunningTurns } from './turns/running-turns.ts';

type HistoryLoader = (conversationId: string) => Promise<void>;

export interface CloudFrameworkOptions {
  conn: CloudChatClient;
  store: CloudStore;
  /** The cloud's scheduled tasks, over the same client. */
  cron: CronFacet;
  /** Returns the name of the default model. Without one, the cloud chooses the model. */
  modelProvider?(): string | undefined;
  /** Returns the model's normalized input modes, unless the catalog lacks the model or has greyed it out. */
  modelInputProvider?(modelName: string): string[] | undefined;
  files?: Pick<CloudFileBackfillService, 'fetch'>;
  reportSink?: ConversationReportSink;
  /** Fetches a conversation's history from the cloud into the store. */
  historyLoader?: HistoryLoader;
}

/** Runs the turns of cloud conversations on the cloud agent. */
export class CloudFramework implements AgentFramework {
  readonly id = 'cloud';
  readonly label = '云端';
  readonly cron: CronFacet;
  readonly chat: ChatFacet = {
    send: (id, text, options, control) => this.#send(id, text, options, control),
    abort: async (id) => this.#abort(id),
    listConversations: async () => this.#options.store.list(),
    getMessages: (id, _limit, options) => this.#getMessages(id, options),
    getHistoryPage: async (id, page) => ({
      messages: await this.#getMessages(id, page),
      nextCursor: null,
      hasMore: false,
    }),
    createConversation: async ({ title }) => this.#options.store.create(title),
    deleteConversation: async (id) => this.#delete(id),
    renameConversation: async (id, title) => this.#rename(id, title),
  };

  readonly #options: CloudFrameworkOptions;
  readonly #turns: RunningTurns;
  readonly #replies: ReplyMapping;
  #historyLoaded = new Set<string>();
  #subscriptions: (() => void)[] = [];

  constructor(sink: Pick<FrameworkEventSink, 'onEvent'>, options: CloudFrameworkOptions) {
    this.#options = options;
    this.cron = options.cron;
    const emit = (event: TurnStreamEvent) => {
      // Only the cloud keeps the unfinished answer, so a window that opens later needs the cloud's history again.
      if (event.type === 'aborted' || event.type === 'error') this.#historyLoaded.delete(event.conversationId);
      sink.onEvent(event);
    };
    const deps = { ...options, emit };
    this.#turns = new RunningTurns(deps);
    this.#replies = new ReplyMapping({ ...deps, turns: this.#turns });
  }

  /** Only subscribes to the client, which connects on demand. */
  async connect(): Promise<void> {
    if (this.#subscriptions.length > 0) return;
    const { conn } = this.#options;
    this.#subscriptions = [
      conn.on('cloudMessage', (frame) => this.#replies.handleCloudMessage(frame)),
      conn.onConnectionClosed(() => {
        for (const task of this.#turns.all()) this.#turns.fail(task, CLOUD_TASK_DISCONNECTED_TEXT);
      }),
    ];
  }

  /** Ends every running turn and leaves the client, which may outlive this framework. A send subscribes again. */
  async disconnect(): Promise<void> {
    this.#turns.endAll(CUT_OFF_TEXT);
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
  }

  /** The socket is closed between turns, so "stopped" is the usual result. */
  async health(): Promise<FrameworkHealth> {
    const checked = { framework: this.id, checkedAt: Date.now() } as const;
    return this.#options.conn.isReady()
      ? { ...checked, phase: 'running', endpoint: '云端' }
      : { ...checked, phase: 'stopped', error: '云端连接未就绪' };
  }

  hasActiveRun(): boolean {
    return this.#turns.all().length > 0;
  }

  clearHistoryLoadedSession(): void {
    this.#historyLoaded = new Set();
  }

  async #send(
    conversationId: string,
    text: string,
    options: ChatSendOptions,
    control: ChatSendControl,
  ): Promise<ChatMessage> {
    const { conn, store } = this.#options;
    const sessionId = textOf(this.#require(conversationId).externalKey) ?? newCloudSessionId();
    await this.#ensureConnected(sessionId, control.signal);
    // The conversation may have been deleted while the connection opened.
    const conversation = this.#require(conversationId);

    this.#abort(conversationId);
    const id = textOf(options.interactionId) ?? randomUUID();
    const { attachments = [] } = options;
    const parts = buildTurnParts(text, this.#resolveModel(options.model), attachments);
    const task = new CloudActiveTask(conversationId, sessionId, id);
    void this.connect();
    this.#turns.begin(task);
    try {
      conn.sendCloudRequest(buildCloudChatFrame(conn.getMsgDetailContext(), { sessionId, id, parts }));
    } catch (error) {
      this.#turns.forget(task);
      throw error instanceof CloudConnectionError ? error : new FrameworkError('发送云端请求失败', 'CLOUD_SEND_FAILED');
    }

    const uploaded = attachments.filter(({ uri }) => textOf(uri));
    const syncInteractionId = this.#beginReport(conversation, id, text, uploaded) ?? id;
    task.syncInteractionId = syncInteractionId;
    store.appendUserMessage(conversationId, text, uploaded.map(blockOfUpload), {
      syncInteractionId,
      messageId: `${id}:user`,
    });
    return { id, conversationId, role: 'assistant', blocks: [], createdAt: Date.now(), syncInteractionId };
  }

  #require(conversationId: string): Conversation {
    const conversation = this.#options.store.get(conversationId);
    if (conversation) return conversation;
    throw new FrameworkError('该会话不属于云电脑环境，已拒绝发送（未创建新话题）', 'CONVERSATION_ENV_MISMATCH');
  }

  /** Ends at once if the user stops the turn. */
  async #ensureConnected(sessionId: string, signal: AbortSignal): Promise<void> {
    const { conn } = this.#options;
    try {
      await conn.ensureConnected(sessionId, signal);
      signal.throwIfAborted();
    } catch (error) {
      signal.throwIfAborted();
      throw toConnectionFailure(error);
    }
    if (!conn.isReady()) throw new FrameworkError('云端连接未就绪，请检查云端对话配置与登录态', 'CLOUD_NOT_READY');
  }

  #resolveModel(requested: string | undefined): TurnModel {
    const defaultModel = textOf(this.#options.modelProvider?.());
    // The window then offers the models of the user's own service, which the cloud doesn't know.
    if (!defaultModel) return {};
    const chosen = textOf(requested);
    const modelName = chosen && chosen !== 'auto' ? chosen : defaultModel;
    const modelInput = this.#options.modelInputProvider?.(modelName);
    return { modelName, ...(modelInput?.length ? { modelInput } : {}) };
  }

  /** Returns the turn's sync interaction id, if it is reported. */
  #beginReport(conversation: Conversation, runId: string, query: string, uploaded: ChatAttachment[]) {
    const { reportSink } = this.#options;
    const attachments = uploaded.map(({ fileId = '', name, uri = '' }) => {
      return { fileId: fileId.trim(), fileName: name, fileUrl: uri.trim(), fileType: '' };
    });
    return reportSink?.beginTurn({
      conversationId: conversation.id,
      runId,
      query,
      title: resolveConversationReportTitle(conversation.title, query),
      sandboxType: 'cloud',
      reportConvId: conversation.externalKey,
      ...(attachments.length > 0 && { attachments }),
    });
  }

  #abort(conversationId: string): void {
    const task = this.#turns.of(conversationId);
    if (task) this.#turns.abort(task);
  }

  #delete(conversationId: string): void {
    if (this.#isMainTopic(conversationId)) throw new FrameworkError('主话题不可删除', 'CLOUD_MAIN_TOPIC_UNDELETABLE');
    this.#abort(conversationId);
    this.#options.store.delete(conversationId);
  }

  #rename(conversationId: string, title: string): void {
    if (this.#isMainTopic(conversationId)) throw new FrameworkError('主话题不可修改', 'CLOUD_MAIN_TOPIC_IMMUTABLE');
    this.#options.store.rename(conversationId, title);
    this.#options.reportSink?.updateTitle({ conversationId, title });
  }

  #isMainTopic(id: string): boolean {
    return isMainTopic(this.#options.store.get(id) ?? { id });
  }

  async #getMessages(conversationId: string, { strict }: HistoryReadOptions = {}): Promise<ChatMessage[]> {
    const loaded = this.#historyLoaded;
    try {
      if (!loaded.has(conversationId)) await this.#options.historyLoader?.(conversationId);
      loaded.add(conversationId);
    } catch (error) {
      // The stored messages are shown, and the next read tries again. Without any, the task would seem to be empty.
      if (strict && this.#options.store.getMessages(conversationId).length === 0) throw error;
    }
    const messages = withTimesInOrder(this.#options.store.getMessages(conversationId));
    const running = this.#turns.of(conversationId);
    const last = messages.at(-1);
    // The application was killed during the turn. The cloud may have gone on, but can't be asked now.
    const isCutOff = !running && last?.role === 'user' && turnIdsOf(last).runId !== undefined;
    if (isCutOff) return messages.with(-1, { ...last, runningElsewhereAt: 0 });
    // A window that opens during the answer has missed its beginning.
    const answer = running?.answerSoFar();
    const isStored =
      answer && messages.some((each) => each.role === 'assistant' && isSameTurn(turnIdsOf(each), turnIdsOf(answer)));
    return answer && !isStored ? [...messages, answer] : messages;
  }
}
