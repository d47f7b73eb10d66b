import type { LocalTurnDeletions } from './turn-deletion.ts';

/** The cloud has changed a topic, for example because the user worked on it on their phone. */
export interface TopicSyncPush {
  /** The remote topic id. */
  convId: string;
  /** The conversation that the topic belongs to on this computer, if there is one. */
  conversationId?: string;
  /** The whole topic was deleted. */
  deleted?: true;
  /** True if the topic has a new answer, false if the user has read it on another device. */
  unread?: boolean;
  /** The turns that this update deletes. */
  deletions?: LocalTurnDeletions;
}
