import type { ChatMessage } from '#shared/chat/chat';

/** Adds to the agent's cursor when the oldest question so far was asked, because the next page ends there. */
export function pageCursor(cursor: string | null, messages: readonly ChatMessage[]): string | null {
  const oldest = messages.find(({ role, createdAt }) => role === 'user' && createdAt > 0);
  return cursor === null || !oldest ? cursor : `${oldest.createdAt}@${cursor}`;
}

export function readPageCursor(pageCursor: string | null): { cursor: string | null; until: number } {
  const [, until, cursor] = /^(\d+(?:\.\d+)?)@(.*)$/s.exec(pageCursor ?? '') ?? [];
  return cursor === undefined ? { cursor: pageCursor, until: Infinity } : { cursor, until: Number(until) };
}
