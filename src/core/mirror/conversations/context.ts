import type { Log } from '#core/base';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import { delay } from '#shared/lib/async';

export interface RemoteConvMatch {
  mode: 'local' | 'cloud';
  conversation: Conversation;
}

/** What all parts of one user's mirror need. */
export interface MirrorContext {
  log: Log;
  /** Aborts when the user leaves. Nothing is emitted or retried afterwards. */
  signal: AbortSignal;
  emit(event: FrameworkEvent): void;
}

/** The conversations of the local agent. */
export interface LocalConversations {
  listConversations(): Promise<Conversation[]>;
  getMessages(conversationId: string): Promise<ChatMessage[]>;
  renameConversation(conversationId: string, title: string): Promise<void>;
  bindConversationWorkspace(conversationId: string, workspaceId: string): Promise<void>;
}

export function announceChange({ emit }: MirrorContext, conversationId: string): void {
  emit({ type: 'conversation-changed', conversationId });
  emit({ type: 'task-changed' });
}

/** Resolves to false if the signal aborts first. */
export function waitUnlessAborted(ms: number, signal: AbortSignal): Promise<boolean> {
  return delay(ms, signal).then(
    () => true,
    () => false,
  );
}
