import type { ChatMessage } from '#shared/chat/chat';

/**
 * The window sorts by time, but a later question may have an earlier time: the clock was set back, or the question was
 * asked on another device. The turns before such a question get earlier times. `until` is when the question after these
 * messages was asked.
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
