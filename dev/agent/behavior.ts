import { randomUUID } from 'node:crypto';

/** Asks the desktop app to authorize a tool call if behavior checks are enabled. Throws if it is denied. */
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
  // Allow the call if the check is unavailable: the user's permission settings still apply.
  const reply = response?.ok ? ((await response.json()) as { decision: string; reason?: string }) : undefined;
  if (reply?.decision === 'deny') throw new Error(`安全策略不允许此操作：${reply.reason}`);
}
