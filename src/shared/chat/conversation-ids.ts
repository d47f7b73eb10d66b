import type { Conversation, Environment } from './chat.ts';

/** The cloud's standing topic, which can be neither renamed nor deleted. */
export const CLOUD_MAIN_TOPIC_ID = 'main';

/** Accepts a remote topic id, or the conversation id made from it. */
export function isCloudMainTopicConvId(id: string | undefined): boolean {
  return id?.trim().replace(/^cloud-/, '') === CLOUD_MAIN_TOPIC_ID;
}

export function isCloudMainTopicConversation(row: Conversation | undefined): boolean {
  if (!row || envOfConversation(row) !== '云端') return false;
  return isCloudMainTopicConvId(row.id) || isCloudMainTopicConvId(row.externalKey);
}

export function envOfConversation({ id, group }: Pick<Conversation, 'id' | 'group'>): Environment {
  return group ?? (id.startsWith('cloud-') ? '云端' : '本地');
}

export function isPelvoSessionId(id: string): boolean {
  return id.startsWith('pelvo_');
}

export function isLikelyPhoneNativeConvId(id: string): boolean {
  return /^\d+$/.test(id);
}

/**
 * Whether the title is only an id that stands in until the phone sends a real one. `ids` are the topic's own: its session's
 * and, where it is known, the phone's. Any other number may be a name, such as a phone number.
 */
export function isPhoneTopicTitlePlaceholder(title: string, ...ids: string[]): boolean {
  const text = title.trim();
  return !text || isPelvoSessionId(text) || ids.some((id) => id.trim() === text);
}
