import type { Log, UserArea } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import type { TurnRegister } from '#core/turns';
import { type AreaHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import { createChatSearchService } from './search-service.ts';

interface SearchDeps {
  log: Log;
  frameworks: FrameworkService;
  turns: Pick<TurnRegister, 'of'>;
  /** Changes whenever content safety withholds another answer. */
  rejectionStamp(): string | undefined;
  broadcast: Broadcast;
}

export type SearchOperation = 'searchMessages' | 'cancelMessageSearch' | 'warmMessageSearch';

/** Every history read reports these, which would be hundreds of log lines for one search. */
const ROUTINE_READ_EVENT = /\.(?:start|done)$/;

export function createSearch(deps: SearchDeps) {
  const { log, frameworks, turns, rejectionStamp, broadcast } = deps;
  let userRoot = '';
  const trace = (event: string, fields: object) => log.info(`[chat-search] ${event} ${JSON.stringify(fields)}`);
  const service = createChatSearchService({
    userKey: () => userRoot,
    readListing: (isCancelled) => frameworks.readConversationListing({ isCancelled }),
    deletedConversationIds: () => frameworks.getDovrinFramework().tombstonedConversationIds(),
    loadMissedTurns: ({ id }) => frameworks.topics.loadMissedTurns(id),
    async readMessages({ id, group, expertType, wasTeam }, isCancelled) {
      if (isCancelled()) return [];
      // A cloud task that has been deleted since the listing would be looked for on this computer.
      if (group === '云端' && frameworks.conversationFramework(id).mode !== 'cloud') return [];
      return frameworks.readStoredMessages(id, {
        teamTimeline: expertType === 'team' || wasTeam,
        strict: true,
        largePages: true,
        isCancelled,
        trace: (event, fields) => ROUTINE_READ_EVENT.test(event) || trace(event, fields),
      });
    },
    cacheSignal: () => (userRoot ? rejectionStamp() : undefined),
    revisionOf: (id) => frameworks.storedRevisionOf(id),
    isConversationRunning: (id) => turns.of(id).length > 0,
    trace,
  });

  const handlers: Pick<AreaHandlers<'chat'>, SearchOperation> = {
    searchMessages: (request) =>
      service.search(request, { onProgress: (progress) => broadcast(IPC.chat.searchProgress, progress) }),
    cancelMessageSearch: (requestId) => service.cancel(requestId),
    warmMessageSearch: (request) => service.warm(request),
  };
  const userArea: UserArea = {
    async enter({ root }) {
      userRoot = root;
    },
    async leave() {
      userRoot = '';
      service.cancel();
    },
  };
  return { handlers, userArea };
}
