import type { ChatMessage } from './chat.ts';

const MESSAGE_SUFFIXES = [':user', ':assistant'];

/** Returns the prefix shared by the message ids of one turn, or undefined for other ids. */
export function runKeyFromMessageId(id: string | undefined): string | undefined {
  const base = (id ?? '').trim().split('#', 1)[0]!;
  const suffix = MESSAGE_SUFFIXES.find((candidate) => base.endsWith(candidate));
  return (suffix && base.slice(0, -suffix.length)) || undefined;
}

/** Parts of one answer are numbered in their ids. */
const ID_ORDER = new Intl.Collator('en', { numeric: true });

interface Anchored {
  message: ChatMessage;
  anchor: number;
}

/** Sorts by time, but never puts an answer before the question of the same run. */
export function sortMessagesKeepingRunPairs(messages: readonly ChatMessage[]): ChatMessage[] {
  const askedAt = new Map<string, number>();
  for (const { role, id, createdAt } of messages) {
    const key = role === 'user' ? runKeyFromMessageId(id) : undefined;
    if (key) askedAt.set(key, Math.min(askedAt.get(key) ?? createdAt, createdAt));
  }
  return messages
    .map((message): Anchored => {
      const anchor = askedAt.get(runKeyFromMessageId(message.id) ?? '');
      return { message, anchor: anchor ?? message.createdAt };
    })
    .sort(compareAnchored)
    .map((anchored) => anchored.message);
}

function compareAnchored(a: Anchored, b: Anchored): number {
  return (
    a.anchor - b.anchor ||
    Number(b.message.role === 'user') - Number(a.message.role === 'user') ||
    a.message.createdAt - b.message.createdAt ||
    ID_ORDER.compare(a.message.id, b.message.id)
  );
}

/** The list may return the id as the title, in which case a cached real title is preferred. */
export function preferConversationTitle(
  listed: string | undefined,
  remembered: string | undefined,
  conversationId: string,
): string {
  const id = conversationId.trim();
  const titles = [listed?.trim() ?? '', remembered?.trim() ?? ''];
  return titles.find((title) => title && title !== id) ?? titles.find(Boolean) ?? '';
}
