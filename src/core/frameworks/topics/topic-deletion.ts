import { formatError } from '#core/base';
import type { Conversation, DeleteConversationsResult } from '#shared/chat/chat';
import { errorMessage } from '#shared/lib/errors';
import { isCloudMainTopicConvId } from '#shared/mirror/ids';
import { FrameworkError } from '../errors.ts';
import {
  type ConversationMode,
  type TopicScope,
  chatOf,
  modeOf,
  phoneTopicOf,
  resolveRemoteTopicConvId,
} from './scope.ts';

const DELETE_FAILED = '删除失败，云端任务繁忙，请稍后重试。';
const AGENT_NOT_READY = '助手还没有启动，请稍后重试';
const MAIN_TOPIC_UNDELETABLE = '主话题不可删除';
/** The start of the topic id of a cloud conversation that was created on this computer. */
const OWN_CLOUD_TOPIC_PREFIX = 'desktop-cloud-';

interface Target {
  id: string;
  mode: ConversationMode;
  convId: string;
}

const isMainTopic = ({ id, convId }: Target) => [id, convId].some(isCloudMainTopicConvId);

/** Deletes a conversation's cloud topic first, so that the other devices don't keep what is gone here. */
export function createTopicDeletion(scope: TopicScope, invalidateLookup: (convId: string) => void) {
  const { signal, log, tombstones, marks, deletedTopics, phone, reports } = scope;
  /** Conversations whose topic is gone but whose local deletion has failed. A retry skips the cloud. */
  const completedRemoteDeletes = new Set<string>();

  function targetOf(id: string, mode = modeOf(scope, id)): Target {
    return { id, mode, convId: resolveRemoteTopicConvId(scope, id, mode) };
  }

  /** A conversation that the cloud has never confirmed can be deleted while the cloud is unreachable. */
  function needsCloud({ id, mode, convId }: Target): boolean {
    if (completedRemoteDeletes.has(id)) return false;
    if (marks.isReported(convId) || scope.cloud.store.wasListed(convId)) return true;
    return mode === 'cloud' ? !convId.startsWith(OWN_CLOUD_TOPIC_PREFIX) : phoneTopicOf(phone(), id) !== undefined;
  }

  /** Checked before the cloud is asked, or the conversation would be gone on the other devices only. */
  async function requireAgent(mode: ConversationMode): Promise<void> {
    if (mode === 'local') {
      await scope.local.ready().catch((cause: unknown) => {
        throw new Error(AGENT_NOT_READY, { cause });
      });
    }
    signal.throwIfAborted();
  }

  async function deleteTopicOnCloud({ id, mode, convId }: Target): Promise<void> {
    if (!convId) {
      log.warn(`[delete-topic] conv_id 为空 conversationId=${id}`);
      throw new Error(DELETE_FAILED);
    }
    try {
      log.info(`[delete-topic] 已同步 conv_id=${(await reports.deleteTopic({ convId, sandboxType: mode })).conv_id}`);
    } catch (error) {
      log.warn(`[delete-topic] 失败 conversationId=${id} conv_id=${convId}: ${formatError(error)}`);
      throw new Error(DELETE_FAILED, { cause: error });
    }
  }

  /** Returns the ids of the topics that were deleted, which is none if the request fails. */
  async function deleteTopicsOnCloud(targets: Target[], mode: ConversationMode): Promise<string[]> {
    const convIds = [...new Set(targets.map(({ convId }) => convId))];
    if (convIds.length === 0) return [];
    try {
      const reply = await reports.deleteTopics({ convIds, sandboxType: mode });
      const named = reply.conv_ids.length > 0 ? reply.conv_ids : convIds;
      const deleted = named.filter((convId) => !reply.failed_conv_ids?.includes(convId));
      log.info(`[delete-topics] 已同步 mode=${mode} ok=${deleted.length}/${convIds.length}`);
      return deleted;
    } catch (error) {
      const ids = targets.map(({ id }) => id).join(',');
      log.warn(`[delete-topics] 失败 mode=${mode} conversationIds=${ids}: ${formatError(error)}`);
      return [];
    }
  }

  async function deleteLocally({ id, mode, convId }: Target): Promise<void> {
    signal.throwIfAborted();
    completedRemoteDeletes.add(id);
    deletedTopics.add(convId);
    phone()?.beforeDelete(id);
    try {
      await chatOf(scope, mode).deleteConversation(id);
    } catch (error) {
      deletedTopics.delete(convId);
      throw error;
    }
    phone()?.forget(id);
    // Their reports, which may wait for the network, would bring the topic back on the other devices.
    reports.forgetUnsentTurns(id);
    invalidateLookup(convId);
    tombstones.clearTopic(convId);
    marks.clearTopic(convId);
    completedRemoteDeletes.delete(id);
  }

  return {
    isDeletedTopic: (convId: string): boolean => deletedTopics.has(convId),

    async deleteConversation(id: string): Promise<void> {
      const target = targetOf(id);
      if (isMainTopic(target)) throw new FrameworkError(MAIN_TOPIC_UNDELETABLE, 'CLOUD_MAIN_TOPIC_UNDELETABLE');
      await requireAgent(target.mode);
      if (needsCloud(target)) await deleteTopicOnCloud(target);
      // The cloud may still have the start of a turn.
      else if (!completedRemoteDeletes.has(id)) deleteTopicOnCloud(target).catch(() => undefined);
      await deleteLocally(target);
    },

    async deleteConversations(ids: string[]): Promise<DeleteConversationsResult> {
      const result: DeleteConversationsResult = { deletedIds: [], failed: [] };
      const targets = [...new Set(ids.map((id) => id.trim()).filter(Boolean))].map((id) => targetOf(id));
      for (const { id } of targets.filter(isMainTopic)) result.failed.push({ id, error: MAIN_TOPIC_UNDELETABLE });
      for (const mode of ['cloud', 'local'] as const) {
        const group = targets.filter((target) => target.mode === mode && !isMainTopic(target));
        if (group.length === 0) continue;
        try {
          await requireAgent(mode);
        } catch (error) {
          signal.throwIfAborted();
          result.failed.push(...group.map(({ id }) => ({ id, error: errorMessage(error) })));
          continue;
        }
        const request = deleteTopicsOnCloud(
          group.filter(({ id }) => !completedRemoteDeletes.has(id)),
          mode,
        );
        const deleted = group.some(needsCloud) ? await request : [];
        for (const target of group) {
          try {
            if (needsCloud(target) && !deleted.includes(target.convId)) throw new Error(DELETE_FAILED);
            await deleteLocally(target);
            result.deletedIds.push(target.id);
          } catch (error) {
            result.failed.push({ id: target.id, error: errorMessage(error) || DELETE_FAILED });
          }
        }
      }
      return result;
    },

    /** Applies a deletion that came from the cloud. */
    deleteConversationFromRemoteSync: (mode: ConversationMode, { id }: Conversation): Promise<void> =>
      deleteLocally(targetOf(id, mode)),
  };
}
