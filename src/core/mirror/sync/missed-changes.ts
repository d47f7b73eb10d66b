import type { Conversation } from '#shared/chat/chat';
import { DELETED_STATUS } from '#shared/mirror/protocol';
import type { SyncTopicUpdate } from '../frames/sync-update.ts';
import type { TopicUpdatesDeps } from './topic-updates.ts';

export interface MissedChange {
  conversation: Conversation;
  update: SyncTopicUpdate;
}

type MissedChangesDeps = Pick<
  TopicUpdatesDeps,
  'topics' | 'agent' | 'reports' | 'tombstones' | 'deviceId' | 'permissionOf'
>;

/** Reads what other devices have changed in this computer's topics while it wasn't listening. */
export class MissedChanges {
  readonly #deps: MissedChangesDeps;
  /** The topics that may have deleted turns, which a list of topics doesn't name. */
  #unchecked = new Set<string>();

  constructor(deps: MissedChangesDeps) {
    this.#deps = deps;
  }

  /** Lists the deletions and renames of whole topics, and the access that was taken away. */
  async readTopics(): Promise<MissedChange[]> {
    const { topics, agent, reports, deviceId, permissionOf } = this.#deps;
    const { items, deletedConvIds } = await reports.queryAllTopics({ sandboxType: await deviceId() });
    const listed = new Map(items.map((topic) => [topic.conv_id, topic]));
    const deleted = new Set(deletedConvIds);
    this.#unchecked = new Set(listed.keys());
    const conversations = await agent.chat.listConversations();
    return conversations.flatMap((conversation): MissedChange[] => {
      const { id } = conversation;
      const conv_id = topics.resolveRemoteTopicConvId(id, 'local');
      if (deleted.has(conv_id)) {
        return [{ conversation, update: { conv_id, status: DELETED_STATUS, topic_summary: { title: '' } } }];
      }
      const topic = listed.get(conv_id);
      if (!topic) return [];
      const title = topics.settleTitle(topic, 'local');
      const permission_mode = topics.settlePermission(id, topic, permissionOf(id));
      const isRenamed = title !== conversation.title && !reports.isFormerTitle(id, title);
      if (!isRenamed && !permission_mode) return [];
      return [{ conversation, update: { conv_id, topic_summary: { title }, permission_mode } }];
    });
  }

  /** Returns the deletions of single turns in one conversation. Reads them once after each list of topics. */
  async readDeletedTurns(conversationId: string): Promise<MissedChange | undefined> {
    const { topics, reports, tombstones } = this.#deps;
    const conv_id = topics.resolveRemoteTopicConvId(conversationId, 'local');
    // A turn that the cloud doesn't have yet would look like a deleted one.
    if (reports.activeReportConvIds().includes(conv_id) || !this.#unchecked.delete(conv_id)) return undefined;
    const { deleted } = await reports.queryAllConversations({ convId: conv_id, sandboxType: 'local' });
    const known = tombstones.deletionsOf(conv_id)?.deletedInteractionIds ?? [];
    const deleted_interactions = deleted.filter((row) => !known.includes(row.sync_interaction_id));
    const conversation = deleted_interactions.length > 0 && (await topics.findLocalConversationById(conversationId));
    return conversation
      ? { conversation, update: { conv_id, topic_summary: { title: '' }, deleted_interactions } }
      : undefined;
  }
}
