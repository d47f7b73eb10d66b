import { type Log, type UserArea, type UserScope, formatError } from '#core/base';
import type { FrameworkHealth, FrameworkId, RuntimeHealth } from '#shared/agent/runtime';
import type { ChatMessage, Conversation, DeleteConversationsResult, OpenTurn } from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import type { CronScope } from '#shared/cron/cron';
import { errorMessage } from '#shared/lib/errors';
import type { AgentFramework, ChatFacet, CronFacet, FrameworkEventSink } from './contract.ts';
import { FrameworkError } from './errors.ts';
import type { FrameworkRegistry } from './registry.ts';

export interface FrameworkServiceDeps {
  registry: FrameworkRegistry;
  log: Log;
  /** A fresh one for each user: his conversations lie in his own folder. */
  createLocalFramework(sink: FrameworkEventSink, user: UserScope): AgentFramework;
  runtime: {
    probe(): Promise<RuntimeHealth>;
    ensureRunning(): Promise<RuntimeHealth>;
    acceptFrameworkHealth(health: FrameworkHealth): void;
  };
  /** Where the events of every framework arrive. */
  onEvent(event: FrameworkEvent): void;
  /** Takes out of stored messages what content safety has rejected. */
  withholdRejected(conversationId: string, messages: ChatMessage[]): ChatMessage[];
}

const DELETE_FAILED = '删除失败，请稍后重试。';

/** Owns the frameworks, and knows which of them a conversation belongs to. */
export class FrameworkService implements UserArea {
  readonly #deps: FrameworkServiceDeps;
  #local: AgentFramework | undefined;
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
  }

  /** Ends what still runs for the user. */
  async leave(): Promise<void> {
    await this.disconnect();
    this.#local = undefined;
  }

  async disconnect(): Promise<void> {
    await this.#local?.disconnect();
  }

  /** Connects the local agent once its process runs. Never fails. */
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

  /** The latest request wins; a switch that fails leaves the former framework active. */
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

  active(): AgentFramework {
    return this.#deps.registry.active();
  }

  /** Where a conversation lives: with the agent on this computer, the only place there is. */
  conversationFramework(_conversationId: string): AgentFramework {
    return this.active();
  }

  /** The host folder that a conversation works in. */
  async resolveConversationProjectDir(conversationId: string): Promise<string | undefined> {
    return this.conversationFramework(conversationId).chat.resolveConversationProjectDir(conversationId);
  }

  /** The scheduled tasks of one place. */
  cron(scope: CronScope = 'my-pc'): CronFacet {
    if (scope === 'cloud-pc') throw new FrameworkError('云端连接未就绪，请检查云端对话配置与登录态', 'CLOUD_NOT_READY');
    return this.local().cron;
  }

  scheduledTurns(): OpenTurn[] {
    return this.#local?.cron.openTurns() ?? [];
  }

  async forgetWorkspace(workspaceId: string): Promise<void> {
    await this.#local?.forgetWorkspace(workspaceId);
  }

  /** The chat of a conversation; whatever is read back shows what the user may see. */
  chatForConversation(conversationId: string): ChatFacet {
    const { chat } = this.conversationFramework(conversationId);
    const { withholdRejected } = this.#deps;
    return {
      ...chat,
      getMessages: async (id, limit) => withholdRejected(id, await chat.getMessages(id, limit)),
      async getHistoryPage(id, request) {
        const page = await chat.getHistoryPage(id, request);
        return { ...page, messages: withholdRejected(id, page.messages) };
      },
    };
  }

  /** Newest first. */
  async listSidebarConversations(): Promise<Conversation[]> {
    const rows = await this.local().chat.listConversations();
    return rows.map((row) => ({ ...row, group: '本地' as const })).sort((a, b) => b.updatedAt - a.updatedAt);
  }

  async deleteConversations(ids: string[]): Promise<DeleteConversationsResult> {
    const result: DeleteConversationsResult = { deletedIds: [], failed: [] };
    for (const id of new Set(ids)) {
      try {
        await this.conversationFramework(id).chat.deleteConversation(id);
        result.deletedIds.push(id);
      } catch (error) {
        result.failed.push({ id, error: errorMessage(error) || DELETE_FAILED });
      }
    }
    return result;
  }

  /** The agent on this computer; it alone has skills, experts and a memory. */
  local(): AgentFramework {
    if (!this.#local) throw new FrameworkError('没有已注册的框架', 'NO_FRAMEWORK');
    return this.#local;
  }
}
