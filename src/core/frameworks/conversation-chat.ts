import type { ChatMessage } from '#shared/chat/chat';
import type { ChatFacet, HistoryReadOptions } from './contract.ts';

type RoutedOperation =
  | 'send'
  | 'abort'
  | 'getMessages'
  | 'getHistoryPage'
  | 'renameConversation'
  | 'deleteConversation';

/** The operations on an existing conversation, which are the same for every framework. */
export interface ConversationChat extends Required<Pick<ChatFacet, RoutedOperation>> {
  getFullMessages(conversationId: string, options?: HistoryReadOptions): Promise<ChatMessage[]>;
}

type ReadFilter = (conversationId: string, messages: ChatMessage[]) => ChatMessage[];

/** Wraps a framework's chat facet so that every read passes through the filter. */
export function conversationChat(chat: ChatFacet, filter: ReadFilter): ConversationChat {
  const getMessages: ChatFacet['getMessages'] = async (id, limit, options) =>
    filter(id, await chat.getMessages(id, limit, options));
  return {
    send: (...args) => chat.send(...args),
    abort: (id) => chat.abort(id),
    renameConversation: (id, title) => chat.renameConversation(id, title),
    deleteConversation: (id) => chat.deleteConversation(id),
    getMessages,
    getFullMessages: (id, options) => getMessages(id, 0, options),
    async getHistoryPage(id, options) {
      if (!chat.getHistoryPage)
        return { messages: await getMessages(id, 0, options), nextCursor: null, hasMore: false };
      const page = await chat.getHistoryPage(id, options);
      return { ...page, messages: filter(id, page.messages) };
    },
  };
}
