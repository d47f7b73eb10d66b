import type { BlockOf, ChatMessage } from './chat.ts';
import { DEFAULT_RISK_REMIND } from './risk.ts';

/** Names an answer that content safety rejected. */
export interface RiskRedactionEntry {
  mode?: 'local' | 'cloud';
  sessionId?: string;
  /** The run id of a local turn. Absent for a rejected question. */
  requestId?: string;
  taskId?: string;
  syncInteractionId?: string;
  /** Shown in place of the rejected content. */
  remind: string;
}

export function riskRemindBlock(remind: string): BlockOf<'text'> {
  return { type: 'text', text: remind.trim() || DEFAULT_RISK_REMIND, trace: 'error' };
}

/** Replaces the content with the reminder, and marks the turn as failed. Returns a redacted message unchanged. */
export function redactMessageForRisk(message: ChatMessage, remind: string): ChatMessage {
  const reminder = riskRemindBlock(remind);
  const [block, ...others] = message.blocks;
  const showsReminder = block?.type === 'text' && block.trace === 'error' && block.text === reminder.text;
  if (message.riskRejected && showsReminder && others.length === 0) return message;
  return { ...message, blocks: [reminder], outcome: 'error', riskRejected: true };
}

/** Redacts the answers that the entries name. Without a mode, both rules apply. Returns the same array if none changed. */
export function applyRiskRedactionFilter(
  messages: ChatMessage[],
  entries: readonly RiskRedactionEntry[],
  mode?: 'local' | 'cloud',
): ChatMessage[] {
  if (entries.length === 0) return messages;
  const shown = new Set<RiskRedactionEntry>();
  const redacted = messages.flatMap((message) => {
    if (message.role !== 'assistant') return [message];
    const local = mode === 'cloud' ? undefined : matchLocalEntry(message, entries);
    const entry = local ?? (mode === 'local' ? undefined : matchCloudEntry(message, entries));
    if (!entry) return [message];
    // A failed turn or a team's turn is stored as several messages. Show one reminder for all of them.
    if (shown.has(entry)) return [];
    shown.add(entry);
    const { memberName, memberTool: _, ...ofLeader } = message;
    return [redactMessageForRisk(memberName ? ofLeader : message, entry.remind)];
  });
  const isSame = redacted.length === messages.length && redacted.every((each, index) => each === messages[index]);
  return isSame ? messages : redacted;
}

function matchLocalEntry({ id, conversationId }: ChatMessage, entries: readonly RiskRedactionEntry[]) {
  const baseId = id.split('#', 1)[0];
  return entries.find(
    ({ requestId, sessionId }) =>
      !!requestId && baseId === `${requestId}:assistant` && (!sessionId || sessionId === conversationId),
  );
}

function matchCloudEntry(message: ChatMessage, entries: readonly RiskRedactionEntry[]) {
  const id = message.syncInteractionId?.trim();
  if (!id) return undefined;
  return entries.find(({ syncInteractionId, taskId }) => id === syncInteractionId?.trim() || id === taskId?.trim());
}
