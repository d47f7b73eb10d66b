import type { ChatMessage } from '#shared/chat/chat';

/**
 * The window sorts by time, but if the clock was set back, later questions have earlier times. Whatever the agent
 * recorded before such a question is moved to before it. `until` is when the question after these messages was asked.
 */
export function withTimesInOrder(messages: readonly ChatMessage[], until = Infinity): ChatMessage[] {
  const shifts = new Map<ChatMessage, number>();
  let next = until;
  for (const question of messages.toReversed()) {
    if (question.role !== 'user' || question.createdAt === 0) continue;
    const askedAt = Math.min(question.createdAt, next - 1);
    shifts.set(question, question.createdAt - askedAt);
    next = askedAt;
  }
  let shift = 0;
  return messages.map((message) => {
    shift = shifts.get(message) ?? shift;
    return shift > 0 ? { ...message, createdAt: message.createdAt - shift } : message;
  });
}

/** Adds to the agent's cursor when the oldest question so far was asked, because the next page ends there. */
export function pageCursor(cursor: string | null, messages: readonly ChatMessage[]): string | null {
  const oldest = messages.find(({ role, createdAt }) => role === 'user' && createdAt > 0);
  return cursor === null || !oldest ? cursor : `${oldest.createdAt}@${cursor}`;
}

export function readPageCursor(pageCursor: string | null): { cursor: string | null; until: number } {
  const [, until, cursor] = /^(\d+(?:\.\d+)?)@(.*)$/s.exec(pageCursor ?? '') ?? [];
  return cursor === undefined ? { cursor: pageCursor, until: Infinity } : { cursor, until: Number(until) };
}
