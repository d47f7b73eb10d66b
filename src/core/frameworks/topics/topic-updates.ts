import { formatError } from '#core/base';
import type { Conversation } from '#shared/chat/chat';
import type { PermissionProfile } from '#shared/chat/permission';
import { delay } from '#shared/lib/async';
import { isCloudMainTopicConvId, permissionProfileToTopicPropertyMode } from '#shared/mirror/ids';
import { FrameworkError } from '../errors.ts';
import { type ConversationMode, type TopicScope, chatOf, modeOf, resolveRemoteTopicConvId } from './scope.ts';

/** The cloud may not have the topic yet when its first turn gives it a title. */
const TITLE_RETRY_DELAYS_MS = [3000, 10_000, 25_000];
const ECHO_MS = 10_000;

/** Keeps the title and the permission profile of a conversation the same on all devices. */
export function createTopicUpdates(scope: TopicScope, invalidateLookup: (convId: string) => void) {
  const { signal, log, deletedTopics, reports } = scope;
  /** The newest title push of each conversation. A retry of an older one would bring the old title back. */
  const titlePushes = new Map<string, symbol>();
  /** When each permission mode was last sent, by topic and mode. */
  const sentModes = new Map<string, number>();

  async function pushUpdateTopicTitle(id: string, newTitle: string, mode: ConversationMode): Promise<void> {
    const client = reports();
    const title = newTitle.trim();
    const convId = resolveRemoteTopicConvId(scope, id, mode);
    if (!client || !title || !convId) return;
    const push = Symbol();
    titlePushes.set(id, push);
    const attempts = TITLE_RETRY_DELAYS_MS.length + 1;
    for (let attempt = 1; titlePushes.get(id) === push && !signal.aborted && !deletedTopics.has(convId); attempt += 1) {
      try {
        const reply = await client.updateTopicTitle({ convId, title, sandboxType: mode });
        const retried = attempt > 1 ? `（第 ${attempt} 次尝试后成功）` : '';
        log.info(`[update-topic-title] 已同步 conv_id=${reply.conv_id} title=${reply.title}${retried}`);
        break;
      } catch (error) {
        const waitMs = TITLE_RETRY_DELAYS_MS[attempt - 1];
        const outcome = waitMs ? `失败，${waitMs}ms 后重试（${attempt}/${attempts}）` : '最终失败 ';
        log.warn(`[update-topic-title] ${outcome}conversationId=${id}: ${formatError(error)}`);
        if (!waitMs) break;
        await delay(waitMs, signal).catch(() => undefined);
      }
    }
    if (titlePushes.get(id) === push) titlePushes.delete(id);
  }

  return {
    async renameConversation(id: string, title: string): Promise<void> {
      const mode = modeOf(scope, id);
      const convId = resolveRemoteTopicConvId(scope, id, mode);
      if ([id, convId].some(isCloudMainTopicConvId)) {
        throw new FrameworkError('主话题不可修改', 'CLOUD_MAIN_TOPIC_IMMUTABLE');
      }
      await chatOf(scope, mode).renameConversation(id, title);
      invalidateLookup(convId);
      void pushUpdateTopicTitle(id, title, mode);
    },

    /** Applies a title that came from the cloud, without sending it back. */
    async renameConversationFromRemoteSync(mode: ConversationMode, { id }: Conversation, title: string): Promise<void> {
      if (!title.trim()) return;
      titlePushes.delete(id);
      await chatOf(scope, mode).renameConversation(id, title.trim());
      invalidateLookup(resolveRemoteTopicConvId(scope, id, mode));
    },

    /** Never rejects. */
    async updateTopicProperty(conversationId: string, profile: PermissionProfile): Promise<void> {
      const id = conversationId.trim();
      if (!id) return;
      if (modeOf(scope, id) === 'cloud') return log.info(`[topic-property-update] 跳过云端话题 conversationId=${id}`);
      const client = reports();
      if (!client) return log.warn(`[topic-property-update] 不可用 conversationId=${id}`);
      const convId = resolveRemoteTopicConvId(scope, id, 'local');
      const permissionMode = permissionProfileToTopicPropertyMode(profile);
      sentModes.set(`${convId}/${permissionMode}`, Date.now());
      try {
        await client.updateTopicProperty({ convId, permissionMode });
      } catch (error) {
        log.warn(`[topic-property-update] 失败 conversationId=${id}: ${formatError(error)}`);
      }
    },

    /** Whether the cloud only repeats a mode sent from here, which the user may have changed again since. */
    isPermissionEcho: (convId: string, mode: string): boolean =>
      Date.now() - (sentModes.get(`${convId}/${mode}`) ?? -Infinity) < ECHO_MS,
  };
}
