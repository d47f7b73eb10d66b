import type { ChatMessage, Conversation } from '#shared/chat/chat';
import type { MarkdownTest, SearchTextEntry } from './hits.ts';
import { createPause } from './pause.ts';
import { createSearchTextCache } from './text-cache.ts';

export type CancelTest = () => boolean;

export interface EntryReaderDeps {
  userKey(): string;
  readMessages(conversation: Conversation, isCancelled: CancelTest): Promise<ChatMessage[]>;
  /** Changes whenever stored messages may change while `updatedAt` does not. Undefined turns the cache off. */
  cacheSignal(): string | undefined;
  isConversationRunning(conversationId: string): boolean;
  /** Changes whenever the conversation's messages may change while `updatedAt` does not. */
  revisionOf(conversationId: string): string;
}

/** Reads the searchable text of conversations through a cache. */
export function createEntryReader(deps: EntryReaderDeps) {
  const cache = createSearchTextCache();
  /** Reads that haven't ended, each with its stamp. */
  const pending = new Map<string, { stamp: string; entries: Promise<SearchTextEntry[]> }>();
  let cacheUser: string | undefined;
  const pause = createPause();

  return {
    /** Call before each request. Returns the cache signal for its reads. */
    prepareCache(): string | undefined {
      const signal = deps.cacheSignal();
      const user = signal === undefined ? undefined : deps.userKey();
      if (user !== cacheUser) {
        cache.clear();
        pending.clear();
      }
      cacheUser = user;
      return signal;
    },

    /** Puts cached conversations first. Otherwise each would leave a full cache just before its turn. */
    toCacheOrder(conversations: Conversation[]): Conversation[] {
      const isCached = ({ id }: Conversation) => cache.has(id);
      return [...conversations.filter(isCached), ...conversations.filter((each) => !isCached(each))];
    },

    /** Parses only the answers whose Markdown passes the test, since parsing all would take half of a first search. */
    async readEntries(
      conversation: Conversation,
      isCancelled: CancelTest,
      signal: string | undefined,
      isNeeded: MarkdownTest,
    ): Promise<SearchTextEntry[]> {
      const entries = await readStored(conversation, isCancelled, signal);
      const needed = entries.filter((entry) => entry.isMarkdown && isNeeded(entry));
      if (needed.length === 0) return entries;
      // Imported lazily to keep the Markdown parser off the startup path.
      const { makeReadable } = await import('./message-text.ts');
      for (const entry of needed) {
        await pause();
        // Another search may have done so meanwhile.
        if (entry.isMarkdown) makeReadable(entry);
      }
      return entries;
    },
  };

  async function readStored(conversation: Conversation, isCancelled: CancelTest, signal: string | undefined) {
    const running = deps.isConversationRunning(conversation.id);
    if (signal === undefined) return readTexts(conversation, running, isCancelled);
    const state = [conversation.updatedAt, deps.revisionOf(conversation.id), signal, running ? 'run' : 'idle'];
    const stamp = JSON.stringify(state);
    const cached = cache.get(conversation.id, stamp);
    if (cached) return cached;
    const shared = pending.get(conversation.id);
    if (shared?.stamp === stamp) return shared.entries;
    return readIntoCache(conversation, running, stamp);
  }

  /**
   * Goes on after its request was cancelled, since the next one wants the same texts: otherwise a long conversation
   * would be read from its start again after each keystroke.
   */
  async function readIntoCache(conversation: Conversation, running: boolean, stamp: string) {
    const { id } = conversation;
    const user = cacheUser;
    const isOutdated = () => deps.userKey() !== user;
    const read = { stamp, entries: readTexts(conversation, running, isOutdated) };
    pending.set(id, read);
    try {
      const entries = await read.entries;
      // An answer that is arriving changes nothing of the stamp.
      if (!running && !isOutdated()) cache.put(id, stamp, entries);
      return entries;
    } finally {
      if (pending.get(id) === read) pending.delete(id);
    }
  }

  async function readTexts(conversation: Conversation, running: boolean, isCancelled: CancelTest) {
    const messages = await deps.readMessages(conversation, isCancelled);
    const { toEntry } = await import('./message-text.ts');
    const entries: SearchTextEntry[] = [];
    for (const message of messages) {
      if (message.conversationId !== conversation.id) continue;
      await pause();
      const entry = toEntry(message, !running);
      if (entry?.text) entries.push(entry);
    }
    return entries;
  }
}
