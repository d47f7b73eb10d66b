import { type Log, type UserArea, type UserScope, formatError } from '#core/base';
import type { FrameworkHealth, FrameworkId, RuntimeHealth } from '#shared/agent/runtime';
import type {
  ChatMessage,
  Conversation,
  ConversationListing,
  DeleteConversationsResult,
  OpenTurn,
} from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import type { CronScope } from '#shared/cron/cron';
import { errorMessage } from '#shared/lib/errors';
import type { AgentFramework, CancelTest, CronFacet, FrameworkEventSink, LocalFramework } from './contract.ts';
import { type ConversationChat, conversationChat } from './conversation-chat.ts';
import { readConversationListing } from './conversation-listing.ts';
import { FrameworkError } from './errors.ts';
import type { FrameworkRegistry } from './registry.ts';

export interface FrameworkServiceDeps {
  registry: FrameworkRegistry;
  log: Log;
  /** Called for each user, because conversations are stored in the user's own folder. */
  createLocalFramework(sink: FrameworkEventSink, user: UserScope): LocalFramework;
  runtime: {
    probe(): Promise<RuntimeHealth>;
    ensureRunning(): Promise<RuntimeHealth>;
    acceptFrameworkHealth(health: FrameworkHealth): void;
  };
  /** Receives the events of all frameworks. */
  onEvent(event: FrameworkEvent): void;
  /** Removes content rejected by content safety from stored messages. */
  withholdRejected(conversationId: string, messages: ChatMessage[]): ChatMessage[];
}

const DELETE_FAILED = '删除失败，请稍后重试。';

/** Owns the frameworks and routes each conversation to its framework. */
export class FrameworkService implements UserArea {
  readonly #deps: FrameworkServiceDeps;
  #local: LocalFramework | undefined;
  #wasLocalActive = false;
  #switchEpoch = 0;

  constructor(deps: FrameworkServiceDeps) {
    this.#deps = deps;
  }

  async enter(user: UserScope): Promise<void> {
    const { registry, runtime, onEvent } = this.#deps;
    const sink: FrameworkEventSink = {
      onEvent,
      onHealthChange: (health) => {
        if (!user.signal.aborted) runtime.acceptFrameworkHealth(health);
      },
    };
    const framework = this.#deps.createLocalFramework(sink, user);
    this.#local = framework;
    registry.register(framework);
    // A change of user keeps the chosen environment.
    if (this.#wasLocalActive) await registry.switchTo(framework.id);
  }

  /** Stops the user's running turns. */
  async leave(): Promise<void> {
    const { registry } = this.#deps;
    try {
      await this.disconnect();
    } finally {
      this.#wasLocalActive = registry.list().some(({ id, active }) => active && id === 'rezuvevoviz');
      this.#local = undefined;
      registry.unregister('rezuvevoviz');
    }
  }

  async disconnect(): Promise<void> {
    await this.#local?.disconnect();
  }

  /** Connects to the local agent if its process is running. Never rejects. */
  async connectRezuveVoviz(): Promise<boolean> {
    const framework = this.#local;
    if (!framework) return false;
    try {
      const { phase } = await this.#deps.runtime.probe();
      if (phase !== 'running' && phase !== 'connecting') {
        this.#deps.log.info(`RezuveVoviz 框架已注册（状态: ${phase}）`);
        return false;
      }
      await framework.connect();
      return true;
    } catch (error) {
      this.#deps.log.warn(`RezuveVoviz 注册失败: ${formatError(error)}`);
      return false;
    }
  }

  /** The latest request wins. A failed switch restores the previous framework. */
  async switchFramework(id: FrameworkId): Promise<void> {
    const { registry, runtime } = this.#deps;
    const epoch = ++this.#switchEpoch;
    const previous = registry.list().find((item) => item.active)?.id;
    await registry.switchTo(id);
    if (id !== 'rezuvevoviz') return;
    try {
      const health = await runtime.ensureRunning();
      if (health.phase !== 'running' && health.phase !== 'connecting') {
        throw new Error(health.error || `当前状态: ${health.phase}`);
      }
      await this.#local?.connect();
    } catch (error) {
      if (epoch === this.#switchEpoch && previous) await registry.switchTo(previous);
      throw error;
    }
  }

  /** The framework that receives new conversations. Use `conversationFramework` for an existing one. */
  active(): AgentFramework {
    return this.#deps.registry.active();
  }

  /** Returns the framework that owns a conversation, whichever one is active. */
  conversationFramework(conversationId: string): { framework: AgentFramework; mode: 'local' | 'cloud' } {
    const cloud = this.#cloudOwnerOf(conversationId);
    return cloud ? { framework: cloud, mode: 'cloud' } : { framework: this.getDovrinFramework(), mode: 'local' };
  }

  #cloudOwnerOf(conversationId: string): AgentFramework | undefined {
    const cloud = this.#deps.registry.find('cloud');
    try {
      return cloud?.holdsConversation?.(conversationId) ? cloud : undefined;
    } catch {
      // A broken cloud store must not block local conversations.
      return undefined;
    }
  }

  /** Returns the conversation's working folder on the host. Cloud conversations have none. */
  async resolveConversationProjectDir(conversationId: string): Promise<string | undefined> {
    if (this.#cloudOwnerOf(conversationId)) return undefined;
    return this.getDovrinFramework().chat.resolveConversationProjectDir(conversationId);
  }

  /** Returns the scheduled tasks API for a scope. */
  cron(scope: CronScope = 'my-pc'): CronFacet {
    const owner = scope === 'cloud-pc' ? this.#deps.registry.find('cloud') : this.getDovrinFramework();
    if (!owner) throw new FrameworkError('云端连接未就绪，请检查云端对话配置与登录态', 'CLOUD_NOT_READY');
    return owner.cron;
  }

  scheduledTurns(): OpenTurn[] {
    return this.#local?.cron.openTurns() ?? [];
  }

  async forgetWorkspace(workspaceId: string): Promise<void> {
    await this.#local?.forgetWorkspace(workspaceId);
  }

  /** Returns a conversation's chat API, with rejected content filtered out of its history. */
  chatForConversation(conversationId: string): ConversationChat {
    const { framework, mode } = this.conversationFramework(conversationId);
    const { withholdRejected } = this.#deps;
    // The cloud's store redacts its answers when it writes them.
    return conversationChat(framework.chat, mode === 'local' ? withholdRejected : (_id, messages) => messages);
  }

  /** Lists the conversations of all frameworks. Rejects only if cancelled, or if none of them could be read. */
  async readConversationListing(isCancelled?: CancelTest): Promise<ConversationListing> {
    const { registry, log } = this.#deps;
    const frameworks = { local: this.getDovrinFramework(), cloud: registry.find('cloud') };
    return readConversationListing(frameworks, log, isCancelled);
  }

  /** Newest first. */
  async listSidebarConversations(isCancelled?: CancelTest): Promise<Conversation[]> {
    return (await this.readConversationListing(isCancelled)).conversations;
  }

  async deleteConversations(ids: string[]): Promise<DeleteConversationsResult> {
    const result: DeleteConversationsResult = { deletedIds: [], failed: [] };
    for (const id of new Set(ids)) {
      try {
        await this.chatForConversation(id).deleteConversation(id);
        result.deletedIds.push(id);
      } catch (error) {
        result.failed.push({ id, error: errorMessage(error) || DELETE_FAILED });
      }
    }
    return result;
  }

  /** Returns the local agent's framework, the only one with questions, diffs, skills, experts and memory. */
  getDovrinFramework(): LocalFramework {
    if (!this.#local) throw new FrameworkError('没有已注册的框架', 'NO_FRAMEWORK');
    return this.#local;
  }
}
