import { createHash, randomInt, randomUUID } from 'node:crypto';
import type { Conversation } from '#shared/chat/chat';
import { isCloudMainTopicConvId } from '#shared/chat/conversation-ids';
import { CLOUD_MAIN_TOPIC_TITLE } from '#shared/mirror/ids';

export const DEFAULT_TITLE = '新对话';

export const randomTail = (length: number) => Array.from({ length }, () => randomInt(36).toString(36)).join('');

export const newCloudSessionId = () => `desktop-cloud-${randomUUID().replaceAll('-', '')}`;

export const externalKeyOf = (row: Conversation) => row.externalKey?.trim() ?? '';

export const isMainTopic = (row: Pick<Conversation, 'id' | 'externalKey'>) =>
  [row.externalKey, row.id].some(isCloudMainTopicConvId);

/** Ids from the cloud end up in folder and file names. The hash keeps two ids apart that are cleaned to the same text. */
export function safeName(id: string): string {
  const hash = createHash('sha256').update(id).digest('hex').slice(0, 16);
  return `${id.replace(/[^\w-]/g, '_').slice(0, 48)}-${hash}`;
}

/** The id of a conversation that was first seen in the cloud. */
export function syncedConversationId(convId: string): string {
  if (isCloudMainTopicConvId(convId)) return `cloud-${convId.replace(/^cloud-/, '')}`;
  return `synced-${/^[\w-]{1,64}$/.test(convId) ? convId : safeName(convId)}`;
}

/** Whether the id was made here for a cloud conversation. Says nothing about whether the conversation still exists. */
export const isCloudConversationId = (id: string) => /^(?:cloud|synced)-/.test(id);

export function resolveCloudTopicTitle(convId: string, title: string): string {
  return isCloudMainTopicConvId(convId) ? CLOUD_MAIN_TOPIC_TITLE : title || DEFAULT_TITLE;
}

/** Prefers more messages, then a conversation created on this computer, then the more recent one. */
export function pickPreferredExternalKeyConversation(
  candidates: Conversation[],
  countMessages: (row: Conversation) => number,
): Conversation {
  const isOwn = (row: Conversation) => Number(row.id.startsWith('cloud-'));
  return candidates.reduce((best, row) => {
    const lead =
      countMessages(row) - countMessages(best) ||
      isOwn(row) - isOwn(best) ||
      (row.updatedAt || 0) - (best.updatedAt || 0);
    return lead >= 0 ? row : best;
  });
}
