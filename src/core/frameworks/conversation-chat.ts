import type { ChatMessage } from '#shared/chat/chat';
import type { ChatFacet, HistoryReadOptions } from './contract.ts';

type RoutedOperation = 'abort' | 'getMessages' | 'getHistoryPage' | 'renameConversation' | 'deleteConversation';

/** The operations on an existing conversation, which are the same for every framework. */
export interface ConversationChat extends Pick<ChatFacet, RoutedOperation> {
  getFullMessages(conversationId: string, options?: HistoryReadOptions): Promise<ChatMessage[]>;
}

/** `readWhole` resolves to the unfiltered history that the messages are a part of. */
export type ReadFilter = (
  conversationId: string,
  messages: ChatMessage[],
  readWhole: () => Promise<ChatMessage[]>,
) => ChatMessage[] | Promise<ChatMessage[]>;

/** Wraps a framework's chat facet so that every read passes through the filter and changes go through `changes`. */
export function conversationChat(
  chat: ChatFacet,
  filter: ReadFilter,
  changes: Pick<ChatFacet, 'renameConversation' | 'deleteConversation'>,
): ConversationChat {
  const getMessages: ChatFacet['getMessages'] = async (id, limit, options) => {
    const messages = await chat.getMessages(id, limit, options);
    const isWhole = limit !== undefined && limit <= 0;
    return filter(id, messages, async () => (isWhole ? messages : chat.getMessages(id, 0, options)));
  };
  return {
    abort: (id) => chat.abort(id),
    renameConversation: (id, title) => changes.renameConversation(id, title),
    deleteConversation: (id) => changes.deleteConversation(id),
    getMessages,
    getFullMessages: (id, options) => getMessages(id, 0, options),
    async getHistoryPage(id, options) {
      const page = await chat.getHistoryPage(id, options);
      const isWhole = options.cursor === null && !page.hasMore;
      const readWhole = async () => (isWhole ? page.messages : chat.getMessages(id, 0, options));
      return { ...page, messages: await filter(id, page.messages, readWhole) };
    },
  };
}
