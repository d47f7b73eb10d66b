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
  const { signal, log, cloud, marks, deletedTopics, reports } = scope;
  /** The newest title of each conversation until the cloud has it. A retry of an older one would bring that back. */
  const unsentTitles = new Map<string, { title: string; mode: ConversationMode }>();
  /** When each permission mode was last sent, by topic and mode. */
  const sentModes = new Map<string, number>();

  async function pushUpdateTopicTitle(
    id: string,
    newTitle: string,
    mode: ConversationMode,
    retryDelaysMs = TITLE_RETRY_DELAYS_MS,
  ): Promise<void> {
    const client = reports();
    const title = newTitle.trim();
    const convId = resolveRemoteTopicConvId(scope, id, mode);
    if (!client || !title || !convId) return;
    const push = { title, mode };
    unsentTitles.set(id, push);
    if (mode === 'cloud') marks.setUnsentTitle(convId, title);
    const attempts = retryDelaysMs.length + 1;
    for (
      let attempt = 1;
      unsentTitles.get(id) === push && !signal.aborted && !deletedTopics.has(convId);
      attempt += 1
    ) {
      try {
        const reply = await client.updateTopicTitle({ convId, title, sandboxType: mode });
        const retried = attempt > 1 ? `（第 ${attempt} 次尝试后成功）` : '';
        log.info(`[update-topic-title] 已同步 conv_id=${reply.conv_id} title=${reply.title}${retried}`);
        if (unsentTitles.get(id) === push) forgetUnsentTitle(id, convId);
      } catch (error) {
        const waitMs = retryDelaysMs[attempt - 1];
        const outcome = waitMs ? `失败，${waitMs}ms 后重试（${attempt}/${attempts}）` : '最终失败 ';
        log.warn(`[update-topic-title] ${outcome}conversationId=${id}: ${formatError(error)}`);
        if (!waitMs) return;
        await delay(waitMs, signal).catch(() => undefined);
      }
    }
  }

  function forgetUnsentTitle(id: string, convId: string): void {
    unsentTitles.delete(id);
    marks.setUnsentTitle(convId, undefined);
  }

  /** An earlier run couldn't send these, and the cloud's next list would replace them. */
  function addTitlesOfEarlierRun(): void {
    for (const [convId, title] of marks.unsentTitles()) {
      const row = cloud.store.findByConvId(convId);
      if (row && !unsentTitles.has(row.id)) unsentTitles.set(row.id, { title, mode: 'cloud' });
      if (!row && cloud.store.isLoaded) marks.setUnsentTitle(convId, undefined);
    }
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

    /** Sends the titles that were given while the cloud couldn't be reached, also in an earlier run. Never rejects. */
    async pushUnsentTitles(): Promise<void> {
      addTitlesOfEarlierRun();
      const pushes = [...unsentTitles].map(([id, { title, mode }]) =>
        pushUpdateTopicTitle(id, title, mode, [TITLE_RETRY_DELAYS_MS[0]!]),
      );
      await Promise.all(pushes);
    },

    /** Applies a title that came from the cloud, without sending it back. */
    async renameConversationFromRemoteSync(mode: ConversationMode, { id }: Conversation, title: string): Promise<void> {
      if (!title.trim()) return;
      const convId = resolveRemoteTopicConvId(scope, id, mode);
      forgetUnsentTitle(id, convId);
      await chatOf(scope, mode).renameConversation(id, title.trim());
      invalidateLookup(convId);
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
