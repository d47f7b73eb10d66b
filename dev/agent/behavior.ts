import { randomUUID } from 'node:crypto';

/** Asks the desktop before a tool runs, when that judges what the agent does. Fails when the tool must not run. */
export async function authorizeTool(
  sessionId: string,
  tool: { id: string; name: string; arguments: unknown },
  signal: AbortSignal,
): Promise<void> {
  const { ZARN_BEHAVIOR_SECURITY, ZARN_SKILL_API_BASE, ZARN_SKILL_TOKEN } = process.env;
  if (ZARN_BEHAVIOR_SECURITY !== '1') return;
  const event = { version: 1, eventId: randomUUID(), mode: 'authorize', stage: 'tool.before', sessionId, tool };
  const response = await fetch(`${ZARN_SKILL_API_BASE}/behavior/events`, {
    method: 'POST',
    headers: { authorization: `Bearer ${ZARN_SKILL_TOKEN}` },
    body: JSON.stringify(event),
    signal,
  }).catch(() => undefined);
  // Without an answer the agent goes on: the user still decides what it may do.
  const reply = response?.ok ? ((await response.json()) as { decision: string; reason?: string }) : undefined;
  if (reply?.decision === 'deny') throw new Error(`安全策略不允许此操作：${reply.reason}`);
}
