import { join } from 'node:path';
import type { Log, UserArea } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import type { TurnRegister } from '#core/turns';
import { type AreaHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import type { ConversationListing } from '#shared/chat/chat';
import { createChatSearchService } from './search-service.ts';
import { type SearchTextStore, createSearchTextStore, removeSearchTexts } from './text-store.ts';

interface SearchDeps {
  log: Log;
  appVersion: string;
  isSafeMode: boolean;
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
  let texts: SearchTextStore | undefined;
  /** From the last whole list of conversations. It lacks those that were deleted in a run that was then killed. */
  let listedIds: ReadonlySet<string> | undefined;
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
    cacheSignal() {
      const rejections = rejectionStamp();
      // Another version may find other texts in the same history.
      return rejections === undefined || !userRoot ? undefined : `${rejections}|${deps.appVersion}`;
    },
    revisionOf: (id) => frameworks.storedRevisionOf(id),
    // Cloud tasks are in memory, and their revisions count from the start.
    storeOf: ({ group }) => (group === '云端' ? undefined : texts),
    isConversationRunning: (id) => turns.of(id).length > 0,
    trace,
  });

  const handlers: Pick<AreaHandlers<'chat'>, SearchOperation> = {
    searchMessages: (request) =>
      service.search(request, { onProgress: (progress) => broadcast(IPC.chat.searchProgress, progress) }),
    cancelMessageSearch: (requestId) => service.cancel(requestId),
    warmMessageSearch: (request) => service.warm(request),
  };
  /** Nothing of a deleted conversation may be left once the application has quit. */
  async function closeTexts(): Promise<void> {
    if (!texts) return;
    const [store, listed] = [texts, listedIds];
    texts = listedIds = undefined;
    const deleted = frameworks.getDovrinFramework().tombstonedConversationIds();
    await store.close((id) => deleted.has(id) || listed?.has(id) === false);
  }
  const userArea: UserArea = {
    async enter({ root }) {
      userRoot = root;
      const path = join(root, 'conversation-texts.db');
      if (!deps.isSafeMode) texts = createSearchTextStore(path, log);
      // Nothing would remove the texts of what the user deletes in safe mode.
      else await removeSearchTexts(path);
    },
    async leave() {
      userRoot = '';
      service.cancel();
      await closeTexts();
    },
  };
  async function noteListing(reading: Promise<ConversationListing>): Promise<void> {
    const store = texts;
    const { conversations, readEnvironments } = await reading;
    const isWhole = readEnvironments.includes('本地') && readEnvironments.includes('云端');
    if (isWhole && texts === store) listedIds = new Set(conversations.map(({ id }) => id));
  }
  return { handlers, userArea, noteListing, dispose: closeTexts };
}
