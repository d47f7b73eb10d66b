import type { ChatCapacity } from '../../contract.ts';
import type { AgentRequest } from '../link/client.ts';

/** Asks the agent whether it has room for another turn. */
export async function checkCapacity(request: AgentRequest, conversationId?: string): Promise<ChatCapacity> {
  const { allowed, activeSessions, limit } = await request('chat.capacity', {
    ...(conversationId && { session_id: conversationId }),
  });
  if (typeof allowed !== 'boolean' || !isAtLeast(activeSessions, 0) || !isAtLeast(limit, 1)) {
    throw new Error('无法检查后端并发状态，请确认后端已更新后重试');
  }
  return { allowed, activeSessions, limit };
}

function isAtLeast(value: unknown, minimum: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= minimum;
}
