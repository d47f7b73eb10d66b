import { type Log, type UserArea, type UserScope, formatError } from '#core/base';
import type { ConversationReportSink } from '#core/reports';
import type { FrameworkHealth, FrameworkId, RuntimeHealth } from '#shared/agent/runtime';
import type { ChatMessage, Conversation, ConversationListing } from '#shared/chat/chat';
import { isLikelyPhoneNativeConvId, isPelvoSessionId } from '#shared/chat/conversation-ids';
import type { FrameworkEvent } from '#shared/chat/events';
import { findDeletedMessageIds } from '#shared/chat/turn-deletion';
import type { CronScope } from '#shared/cron/cron';
import { type CloudFiles, createCloudFiles } from './cloud-files/local-copies.ts';
import type { CloudSide, OpenCloudSide } from './cloud-side.ts';
import type {
  AgentFramework,
  CronFacet,
  FrameworkEventSink,
  HistoryReadOptions,
  ListOptions,
  LocalFramework,
} from './contract.ts';
import { type ConversationChat, type ReadFilter, conversationChat } from './conversation-chat.ts';
import { readConversationListing } from './conversation-listing.ts';
import { FrameworkError } from './errors.ts';
import { FrameworkSwitch } from './framework-switch.ts';
import { withPresentFiles } from './present-files.ts';
import type { FrameworkRegistry } from './registry.ts';
import { type Topics, createTopics } from './topics/create-topics.ts';
import { wrapConversationReportSink } from './topics/report-sink.ts';
import { type ConversationMode, type PhoneTopics, type ReportClient, type TopicScope, modeOf } from './topics/scope.ts';
import { SyncTopicTombstone } from './topics/tombstones.ts';
import { TopicMarks } from './topics/topic-marks.ts';

export interface FrameworkServiceDeps {
  registry: FrameworkRegistry;
  log: Log;
  /** Called for each user, because conversations are stored in the user's own folder. */
  createLocalFramework(
    sink: FrameworkEventSink,
    user: UserScope,
    deleteConversations: Topics['deleteConversations'],
  ): LocalFramework;
  openCloudSide: OpenCloudSide;
  reports: ReportClient;
  runtime: {
    probe(): Promise<RuntimeHealth>;
    ensureRunning(): Promise<RuntimeHealth>;
    acceptFrameworkHealth(health: FrameworkHealth): void;
  };
  /** Receives the events of all frameworks. */
  onEvent(event: FrameworkEvent): void;
  /** Removes content rejected by content safety from stored messages. */
  withholdRejected(conversationId: string, messages: ChatMessage[]): ChatMessage[];
  /** Returns where a file is that was named before its folder moved. */
  presentPath(path: string): Promise<string>;
}

/** Everything that belongs to the signed-in user. Nothing of it is reused for the next one. */
interface UserFrameworks extends TopicScope {
  topics: Topics;
  cloudFiles: CloudFiles;
}

/** Owns the frameworks and routes each conversation to its framework. */
export class FrameworkService implements UserArea {
  /** What the frameworks report their turns to. */
  readonly reportSink: ConversationReportSink;
  readonly #deps: FrameworkServiceDeps;
  readonly #switch: FrameworkSwitch;
  #user: UserFrameworks | undefined;
  #phone: PhoneTopics | undefined;

  constructor(deps: FrameworkServiceDeps) {
    this.#deps = deps;
    this.#switch = new FrameworkSwitch(deps);
    this.reportSink = wrapConversationReportSink(deps.reports, () => this.#phone, deps.log);
    deps.reports.setOnFinalReported((conversationId) => this.#noteReported(conversationId));
  }

  async enter(user: UserScope): Promise<void> {
    const { registry, runtime, log, reports, onEvent } = this.#deps;
    const { root, signal } = user;
    const sink: FrameworkEventSink = {
      onEvent,
      onHealthChange: (health) => {
        if (!signal.aborted) runtime.acceptFrameworkHealth(health);
      },
    };
    const [tombstones, marks] = [new SyncTopicTombstone(root, log), new TopicMarks(root, log)];
    const [cloud] = await Promise.all([
      this.#deps.openCloudSide(user, {
        onEvent,
        reportSink: this.reportSink,
        historyLoader: (id) => topics.loadHistoryForReading(id),
      }),
      tombstones.load(),
      marks.load(),
    ]);
    const scope: TopicScope = {
      signal,
      log,
      emit: (event) => void (signal.aborted || onEvent(event)),
      local: this.#deps.createLocalFramework(sink, user, (ids) => topics.deleteConversations(ids)),
      cloud,
      tombstones,
      marks,
      deletedTopics: new Set(),
      phone: () => this.#phone,
      reports,
    };
    const topics: Topics = createTopics(scope);
    this.#user = { ...scope, topics, cloudFiles: createCloudFiles(cloud, root) };
    // The first one becomes active. The window returns to the cloud if this user left it there.
    registry.register(scope.local);
    registry.register(cloud.framework);
    await cloud.framework.connect();
  }

  /** Ends the user's running turns and saves their records. */
  async leave(): Promise<void> {
    const user = this.#user;
    if (!user) return;
    const results = await Promise.allSettled([user.local.disconnect(), user.cloud.close()]);
    // They record the renames and deletions that the frameworks have only just finished.
    await Promise.all([user.tombstones.close(), user.marks.close()]);
    this.#user = undefined;
    this.#deps.registry.unregister('rezuvevoviz');
    this.#deps.registry.unregister('cloud');
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }

  setPhoneTopics(phone: PhoneTopics): void {
    this.#phone = phone;
  }

  get topics(): Topics {
    return this.#requireUser().topics;
  }

  get cloudFiles(): CloudFiles {
    return this.#requireUser().cloudFiles;
  }

  getCloudStore(): CloudSide['store'] {
    return this.#requireUser().cloud.store;
  }

  getSyncTopicTombstone(): SyncTopicTombstone {
    return this.#requireUser().tombstones;
  }

  /** Returns the local agent's framework, the only one with questions, diffs, skills, experts and memory. */
  getDovrinFramework(): LocalFramework {
    return this.#requireUser().local;
  }

  /** Hands an event to the sink of the frameworks. */
  emit(event: FrameworkEvent): void {
    this.#user?.emit(event);
  }

  /** Gives the scheduled runs that the gateway will start at once their permissions. Never rejects. */
  async expectMissedRuns(): Promise<void> {
    await this.#user?.local.expectMissedRuns();
  }

  /** Call it when the agent's settings have changed without a turn. */
  reloadPermissions(): void {
    void this.#user?.local.permissions.reload();
  }

  /** Connects to the local agent if its process is running. Never rejects. */
  async connectRezuveVoviz(): Promise<boolean> {
    const framework = this.#user?.local;
    return framework ? this.#switch.connectIfRunning(framework) : false;
  }

  switchFramework(id: FrameworkId): Promise<void> {
    return this.#switch.switchTo(id);
  }

  /** Reads the cloud's topics once per user. Resolves to whether that has succeeded; never rejects. */
  async prefetchCloudTopics(): Promise<boolean> {
    const topics = this.#user?.topics;
    await topics?.prefetchCloudTopicsOnce().catch((error: unknown) => {
      this.#deps.log.warn(`[query-topics] 启动预拉失败，沿用本地缓存: ${formatError(error)}`);
    });
    return topics?.isPrefetched() ?? false;
  }

  /** The framework that receives new conversations. Use `conversationFramework` for an existing one. */
  active(): AgentFramework {
    return this.#deps.registry.active();
  }

  /** Returns the framework that owns a conversation, whichever one is active. */
  conversationFramework(conversationId: string): { framework: AgentFramework; mode: ConversationMode } {
    const user = this.#requireUser();
    const mode = modeOf(user, conversationId);
    return { framework: mode === 'cloud' ? user.cloud.framework : user.local, mode };
  }

  /** Returns the id under which the cloud agent knows a conversation, or undefined for a local one. */
  cloudSessionIdForConversation(conversationId: string): string | undefined {
    return this.#user?.cloud.store.get(conversationId)?.externalKey;
  }

  /** Redacts the stored answers of a cloud conversation that were rejected after their turn had ended. */
  redactPersistedCloud(conversationId: string, remind: string): void {
    if (!this.#user?.cloud.store.applyRiskRedaction(conversationId, remind)) return;
    this.emit({ type: 'conversation-changed', conversationId, markUnread: false });
  }

  /** Returns the conversation's working folder on the host. Cloud conversations have none. */
  async resolveConversationProjectDir(conversationId: string): Promise<string | undefined> {
    const user = this.#requireUser();
    if (modeOf(user, conversationId) === 'cloud') return undefined;
    return user.local.chat.resolveConversationProjectDir(conversationId);
  }

  /** Returns the scheduled tasks API for a scope. */
  cron(scope: CronScope = 'my-pc'): CronFacet {
    const { local, cloud } = this.#requireUser();
    return scope === 'cloud-pc' ? cloud.framework.cron : local.cron;
  }

  async forgetWorkspace(workspaceId: string): Promise<void> {
    await this.#user?.local.forgetWorkspace(workspaceId);
  }

  /** Returns a conversation's chat API. Its changes reach the cloud topic, and its reads omit what was withdrawn. */
  chatForConversation(conversationId: string): ConversationChat {
    const { topics, tombstones, cloud } = this.#requireUser();
    const { framework, mode } = this.conversationFramework(conversationId);
    // The cloud's store applies deletions and redactions when it writes.
    const fetchMissingFiles: ReadFilter = (id, messages) => {
      cloud.backfill.sweepConversation(id);
      void cloud.documents.complete(id);
      return messages;
    };
    const withoutWithdrawn: ReadFilter = async (id, messages, readWhole) => {
      const deletions = tombstones.deletionsOf(topics.resolveRemoteTopicConvId(id, 'local'));
      // Deleted turns are matched by counting texts, which works only on the whole history.
      const deletedIds = deletions && findDeletedMessageIds(await readWhole(), deletions);
      const kept = deletedIds ? messages.filter((message) => !deletedIds.has(message.id)) : messages;
      const shown = this.#deps.withholdRejected(id, this.#phone?.withSentFiles(id, kept) ?? kept);
      return withPresentFiles(shown, this.#deps.presentPath);
    };
    return conversationChat(framework.chat, mode === 'cloud' ? fetchMissingFiles : withoutWithdrawn, topics);
  }

  /** Reads a whole history without asking the cloud, for the search and the artifact index, which read them all. */
  async readStoredMessages(conversationId: string, options?: HistoryReadOptions): Promise<ChatMessage[]> {
    const user = this.#requireUser();
    if (modeOf(user, conversationId) === 'cloud') return user.cloud.store.getMessages(conversationId);
    return this.chatForConversation(conversationId).getFullMessages(conversationId, options);
  }

  /** Changes whenever the stored messages may change while the conversation's `updatedAt` does not. */
  storedRevisionOf(conversationId: string): string {
    const user = this.#requireUser();
    if (modeOf(user, conversationId) === 'cloud') return String(user.cloud.store.revisionOf(conversationId));
    const topicId = user.topics.resolveRemoteTopicConvId(conversationId, 'local');
    return JSON.stringify(user.tombstones.deletionsOf(topicId)) ?? '';
  }

  /** Lists the conversations of all frameworks. Rejects only if cancelled, or if none of them could be read. */
  async readConversationListing(options?: ListOptions): Promise<ConversationListing> {
    const { local, cloud } = this.#requireUser();
    // A store that couldn't be read must not look empty.
    const frameworks = { local, cloud: cloud.store.isLoaded ? cloud.framework : undefined };
    const listing = await readConversationListing(frameworks, this.#deps.log, options);
    const conversations = listing.conversations.map((row) =>
      this.#isNamedByPhoneId(row) ? { ...row, title: row.id } : row,
    );
    return { ...listing, conversations };
  }

  /** The gateway may name a session after the phone's id of the topic, which the window doesn't know. */
  #isNamedByPhoneId({ id, title }: Conversation): boolean {
    if (!isPelvoSessionId(id) || !isLikelyPhoneNativeConvId(title)) return false;
    const phoneId = this.#phone?.getByLocalSessionId(id)?.phoneConvId;
    // Until a new session is paired with its topic, a long number is taken for the id.
    return phoneId ? title === phoneId : title.length >= 10;
  }

  /** Newest first. */
  async listSidebarConversations(): Promise<Conversation[]> {
    return (await this.readConversationListing()).conversations;
  }

  /** Called once the cloud has a turn of the conversation to its end. */
  #noteReported(id: string): void {
    const user = this.#user;
    if (!user) return;
    user.marks.markReported(user.topics.resolveRemoteTopicConvId(id, modeOf(user, id)));
    // The turn was interrupted by a crash, and only the cloud's record of it tells how it has ended.
    if (!user.cloud.store.getMessages(id).some(({ outcome }) => outcome === 'open')) return;
    user.cloud.framework.clearHistoryLoadedSession();
    user.emit({ type: 'conversation-changed', conversationId: id, markUnread: false });
  }

  #requireUser(): UserFrameworks {
    if (!this.#user) throw new FrameworkError('没有已注册的框架', 'NO_FRAMEWORK');
    return this.#user;
  }
}
