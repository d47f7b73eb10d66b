import type { ChatMessage } from './chat.ts';

/** The part that the ids of one turn's messages have in common; other ids have none. */
export function runKeyFromMessageId(id: string | undefined): string | undefined {
  const base = id?.trim().replace(/#.*$/s, '');
  return base?.match(/^(.+):(?:user|assistant)$/s)?.[1];
}

/** Parts of one answer are numbered in their ids. */
const ID_ORDER = new Intl.Collator('en', { numeric: true });

interface Placed {
  message: ChatMessage;
  anchor: number;
}

/** By time, but an answer never stands before the question of its own run. */
export function sortMessagesKeepingRunPairs(messages: readonly ChatMessage[]): ChatMessage[] {
  const askedAt = new Map<string, number>();
  for (const message of messages) {
    const key = message.role === 'user' ? runKeyFromMessageId(message.id) : undefined;
    if (key !== undefined) askedAt.set(key, Math.min(askedAt.get(key) ?? Infinity, message.createdAt));
  }
  return messages
    .map((message): Placed => {
      const key = runKeyFromMessageId(message.id);
      return { message, anchor: (key !== undefined ? askedAt.get(key) : undefined) ?? message.createdAt };
    })
    .sort(comparePlaced)
    .map((placed) => placed.message);
}

function comparePlaced(a: Placed, b: Placed): number {
  return (
    a.anchor - b.anchor ||
    Number(b.message.role === 'user') - Number(a.message.role === 'user') ||
    a.message.createdAt - b.message.createdAt ||
    ID_ORDER.compare(a.message.id, b.message.id)
  );
}

/** A list may answer the id in place of a title; a remembered real title is better than that. */
export function preferConversationTitle(
  listed: string | undefined,
  remembered: string | undefined,
  conversationId: string,
): string {
  const id = conversationId.trim();
  const titles = [listed?.trim() ?? '', remembered?.trim() ?? ''];
  return titles.find((title) => title && title !== id) ?? titles.find(Boolean) ?? '';
}
