/*
 * Connects the auxiliary model service to the framework, the model proxy and the bridge. The
 * service reads titles and history through the framework and reports a new title by broadcast. The
 * returned handlers forward bridge calls to that same service, and the user area cancels its calls
 * when the user leaves.
 */
import type { Log, UserArea } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import type { Runtime } from '#core/runtime';
import { type AreaHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import { AuxLlmService } from './aux-llm-service.ts';
import { extractAuxTurns } from './visible-text.ts';

interface AuxiliaryDeps {
  log: Log;
  frameworks: FrameworkService;
  modelProxy: Runtime['modelProxy'];
  broadcast: Broadcast;
}

/** The prompts quote only the end of a conversation. */
const HISTORY_PAGE = { cursor: null, limit: 200 };

export function createAuxiliary({ log, frameworks, modelProxy, broadcast }: AuxiliaryDeps) {
  const service = new AuxLlmService({
    logger: log,
    configProvider: () => modelProxy.clientConfig(),
    // A conversation missing from the sidebar list has no title here, which the service treats as
    // unnamed.
    getConversationTitle: async (id) =>
      (await frameworks.listSidebarConversations()).find((row) => row.id === id)?.title,
    renameConversation: (id, title) => frameworks.chatForConversation(id).renameConversation(id, title),
    // An automatic title is no new message, so the conversation is not marked unread.
    onTitleRenamed: (conversationId) => broadcast(IPC.chat.changed, { conversationId, markUnread: false }),
    // May reject: the service then goes on with an empty history.
    async getConversationTurns(id) {
      const { messages } = await frameworks.chatForConversation(id).getHistoryPage(id, HISTORY_PAGE);
      return extractAuxTurns(messages);
    },
  });
  const handlers: AreaHandlers<'aux'> = {
    suggestTitles: (conversationId) => service.suggestTitles(conversationId),
    polish: (request) => service.polish(request),
    cancelPolish: (target) => service.cancelPolish(target),
    suggestCronNames: (prompt, key) => service.suggestCronNames(prompt, key),
  };
  // Covers calls that still wait for a permit as well as running ones.
  const userArea: UserArea = { leave: async () => service.cancelAll() };
  return { service, handlers, userArea };
}
