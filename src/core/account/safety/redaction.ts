import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { REJECTED_FILE_TEXT } from '#shared/chat/risk';
import { type RiskRejectEntry, normalizeFileRejectKey } from './reject-registry.ts';

/** Replaces each rejected answer with its reminder. Returns the same array if there are no entries. */
export function applyRiskRedactionFilter(messages: ChatMessage[], entries: readonly RiskRejectEntry[]): ChatMessage[] {
  if (entries.length === 0) return messages;
  const redacted = new Set<RiskRejectEntry>();
  return messages.flatMap((message) => {
    const entry = entries.find((candidate) => isAnswerOf(candidate, message));
    if (!entry) return [message];
    // A failed turn is stored as several messages. Show one reminder for all of them.
    if (redacted.has(entry)) return [];
    redacted.add(entry);
    return [redactMessageForRisk(message, entry.remind)];
  });
}

function isAnswerOf({ mode, requestId, taskId, syncInteractionId }: RiskRejectEntry, message: ChatMessage): boolean {
  if (message.role !== 'assistant') return false;
  if (mode === 'local') return !!requestId && message.id.split('#')[0] === `${requestId}:assistant`;
  const interactionId = message.syncInteractionId?.trim();
  return !!interactionId && (interactionId === syncInteractionId || interactionId === taskId);
}

function redactMessageForRisk(message: ChatMessage, remind: string): ChatMessage {
  const { historyAborted: _, historyOpen: __, historyWarning: ___, references: ____, ...kept } = message;
  return { ...kept, blocks: [{ type: 'text', text: remind, trace: 'error' }], historyError: true, riskRejected: true };
}

/** Marks the file blocks of rejected files. Other messages are returned unchanged. */
export function markRejectedFiles(messages: ChatMessage[], rejectedPaths: ReadonlySet<string>): ChatMessage[] {
  if (rejectedPaths.size === 0) return messages;
  const isRejected = (block: ChatBlock) =>
    block.type === 'file' && !!block.url && rejectedPaths.has(normalizeFileRejectKey(block.url));
  return messages.map((message) => {
    if (!message.blocks.some(isRejected)) return message;
    const blocks = message.blocks.map((block) =>
      isRejected(block)
        ? { ...block, isError: true as const, fileError: 'risk-rejected' as const, errorMessage: REJECTED_FILE_TEXT }
        : block,
    );
    return { ...message, blocks };
  });
}
