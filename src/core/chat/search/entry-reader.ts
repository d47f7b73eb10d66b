import type { ChatMessage, Conversation } from '#shared/chat/chat';
import { type SearchTextEntry, searchableMessageText } from './hits.ts';
import { createSearchTextCache } from './text-cache.ts';

export type CancelTest = () => boolean;

export interface EntryReaderDeps {
  userKey(): string;
  readMessages(conversation: Conversation, isCancelled: CancelTest): Promise<ChatMessage[]>;
  /** Changes whenever stored messages may change while `updatedAt` does not. Undefined turns the cache off. */
  cacheSignal?(): string | undefined;
  isConversationRunning?(conversationId: string): boolean;
  /** Changes whenever the conversation's messages may change while `updatedAt` does not. */
  revisionOf?(conversationId: string): number;
}

/** Reads the searchable text of conversations through a cache. */
export function createEntryReader(deps: EntryReaderDeps) {
  const cache = createSearchTextCache();
  let cacheUser: string | undefined;

  function isRunning(conversationId: string): boolean {
    try {
      return deps.isConversationRunning?.(conversationId) ?? true;
    } catch {
      return true;
    }
  }

  return {
    /** Call before each request. Returns the cache signal for its reads. */
    prepareCache(): string | undefined {
      const signal = deps.cacheSignal?.();
      const user = signal === undefined ? undefined : deps.userKey();
      if (user !== cacheUser) cache.clear();
      cacheUser = user;
      return signal;
    },

    /** Puts cached conversations first. Otherwise each would leave a full cache just before its turn. */
    toCacheOrder(conversations: Conversation[]): Conversation[] {
      const isCached = ({ id }: Conversation) => cache.has(id);
      return [...conversations.filter(isCached), ...conversations.filter((each) => !isCached(each))];
    },

    async readEntries(conversation: Conversation, isCancelled: CancelTest, signal: string | undefined) {
      const running = isRunning(conversation.id);
      const state = [conversation.updatedAt, deps.revisionOf?.(conversation.id), signal, running ? 'run' : 'idle'];
      const stamp = signal === undefined ? '' : state.join('\0');
      const cached = stamp && cache.get(conversation.id, stamp);
      if (cached) return cached;
      const entries = (await deps.readMessages(conversation, isCancelled)).flatMap((message): SearchTextEntry[] => {
        const { id, role, createdAt, conversationId } = message;
        const text = conversationId === conversation.id ? searchableMessageText(message, !running) : '';
        return text ? [{ id, role, createdAt, text }] : [];
      });
      if (stamp && !isCancelled()) cache.put(conversation.id, stamp, entries);
      return entries;
    },
  };
}
