import type { ChatMessage } from '#shared/chat';
import type { ChatRun } from './run.ts';

/**
 * Stored messages laid over the ones the window has: what only the window has stays, an answer that is stored now
 * replaces its live snapshot, and messages that did not change keep their identity.
 */
export declare function mergeConversationMessages(
  local: readonly ChatMessage[],
  stored: readonly ChatMessage[],
): ChatMessage[];
/** The answer of a run that has ended, when the list doesn't hold it yet. */
export declare function resolvePreviousRunSnapshot(
  run: ChatRun | undefined,
  messages: readonly ChatMessage[],
): ChatMessage | undefined;
export declare function upsertAssistantInConversation(
  messages: readonly ChatMessage[],
  message: ChatMessage,
): ChatMessage[];
export declare function preferRicherMessage(a: ChatMessage, b: ChatMessage): ChatMessage;
/** Whether a refresh brought nothing to draw again. */
export declare function conversationMessagesUnchanged(
  previous: readonly ChatMessage[],
  next: readonly ChatMessage[],
): boolean;
