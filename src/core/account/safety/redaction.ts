/*
 * Finds file blocks whose normalized URL or path is among the rejected ones and returns copies
 * that carry an error. The input messages aren't modified. The set must hold keys made by
 * `normalizeFileRejectKey`, or equivalent spellings won't match.
 */
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { REJECTED_FILE_TEXT } from '#shared/chat/risk';
import { normalizeFileRejectKey } from './reject-registry.ts';

/** Marks the file blocks of rejected files. Other messages are returned unchanged. */
export function markRejectedFiles(messages: ChatMessage[], rejectedPaths: ReadonlySet<string>): ChatMessage[] {
  if (rejectedPaths.size === 0) return messages;
  const isRejected = (block: ChatBlock) =>
    block.type === 'file' && !!block.url && rejectedPaths.has(normalizeFileRejectKey(block.url));
  return messages.map((message) => {
    // Keeps the same object for an unaffected message, so a caller can compare by identity.
    if (!message.blocks.some(isRejected)) return message;
    const blocks = message.blocks.map((block) =>
      isRejected(block)
        ? { ...block, isError: true as const, fileError: 'risk-rejected' as const, errorMessage: REJECTED_FILE_TEXT }
        : block,
    );
    return { ...message, blocks };
  });
}
