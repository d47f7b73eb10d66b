import type { ChatCapacity } from '../../contract.ts';
import { FrameworkError } from '../../errors.ts';
import type { AgentRequest } from '../link/client.ts';

/** The user is waiting for the reason. */
const REASON_TIMEOUT_MS = 3000;

/** Asks the agent whether it has room for another turn. */
export async function checkCapacity(
  request: AgentRequest,
  conversationId?: string,
  timeoutMs?: number,
): Promise<ChatCapacity> {
  const params = { ...(conversationId && { session_id: conversationId }) };
  const { allowed, activeSessions, limit } = await request('chat.capacity', params, timeoutMs);
  if (typeof allowed !== 'boolean' || !isAtLeast(activeSessions, 0) || !isAtLeast(limit, 1)) {
    throw new Error('无法检查后端并发状态，请确认后端已更新后重试');
  }
  return { allowed, activeSessions, limit };
}

/** Throws if the agent has no room for another turn. Call it after a refusal, whose reason may be in any language. */
export async function requireCapacity(request: AgentRequest, conversationId: string): Promise<void> {
  const capacity = await checkCapacity(request, conversationId, REASON_TIMEOUT_MS).catch(() => undefined);
  if (!capacity || capacity.allowed) return;
  const message = `已有 ${capacity.activeSessions} 个任务在进行，不能再多。请等其中一个结束后再发送`;
  throw new FrameworkError(message, 'CAPACITY');
}

function isAtLeast(value: unknown, minimum: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= minimum;
}
