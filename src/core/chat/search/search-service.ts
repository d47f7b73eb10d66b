import type { Conversation, ConversationListing } from '#shared/chat/chat';
import {
  type ChatSearchHit,
  type ChatSearchProgress,
  type ChatSearchRequest,
  type ChatSearchResult,
  type ChatSearchWarmProgress,
  type ChatSearchWarmRequest,
  type ChatSearchWarmResult,
  compareSearchHits,
  SEARCH_QUERY_MAX_LENGTH,
} from '#shared/chat/search';
import { mapLimited } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type CancelTest, createEntryReader, type EntryReaderDeps } from './entry-reader.ts';
import { createMarkdownTest, findHits, foldSpaces, type MarkdownTest } from './hits.ts';
import { createPause } from './pause.ts';
import { createProgressBuffer } from './progress.ts';
import { SEARCH_TEXT_CACHE_MAX_CONVERSATIONS } from './text-cache.ts';

export interface ChatSearchDeps extends EntryReaderDeps {
  /** Most recently updated first. */
  readListing(isCancelled: CancelTest): Promise<ConversationListing>;
  /** Completes the stored messages of a conversation that was used on another device. */
  loadMissedTurns(conversation: Conversation): Promise<void>;
  /** Covers conversations that were deleted while the scan ran. */
  deletedConversationIds(): ReadonlySet<string>;
  trace(event: string, fields: Record<string, unknown>): void;
}

interface Listener<P> {
  onProgress?(progress: P): void;
}

interface ConversationHits {
  /** How many messages were searched. */
  entries: number;
  hits: ChatSearchHit[];
  /** Set if messages may be missing. */
  failure?: { error: unknown } | void;
}

const WORKERS = 2;
const SLOW_READ_MS = 1000;
/** Each search needs all of them. */
const MAX_WARM_CONVERSATIONS = SEARCH_TEXT_CACHE_MAX_CONVERSATIONS;
const MAX_REVISION_LENGTH = 64;
const MAX_REQUEST_ID_LENGTH = 128;

const emptyResult = (cancelled: boolean): ChatSearchResult => ({
  hits: [],
  total: 0,
  nextOffset: null,
  failedConversationIds: [],
  cancelled,
});

/** Finds a keyword in stored messages. One request is active at a time: a new one cancels the one before. */
export function createChatSearchService(deps: ChatSearchDeps) {
  const { prepareCache, toCacheOrder, readEntries } = createEntryReader(deps);
  let active: { requestId: string; cancelled: boolean } | undefined;

  function cancel(requestId?: string): void {
    if (active && (requestId === undefined || requestId === active.requestId)) active.cancelled = true;
  }

  function begin({ requestId, conversationIds, clientRevision = '' }: ChatSearchWarmRequest) {
    cancel();
    const request = (active = { requestId, cancelled: false });
    const user = deps.userKey();
    const startedAt = Date.now();
    const requested = new Set(conversationIds.filter((id) => typeof id === 'string'));
    const isCancelled = () => request.cancelled || deps.userKey() !== user;
    return {
      isCancelled,
      requested,
      revisionLength: clientRevision?.length <= MAX_REVISION_LENGTH ? clientRevision.length : 0,
      elapsed: () => Date.now() - startedAt,
      trace: (event: string, fields: Record<string, unknown>) => deps.trace(event, { requestId, ...fields }),
      async list() {
        const { conversations, readEnvironments } = await deps.readListing(isCancelled);
        const listed = conversations.filter(({ id }) => requested.has(id));
        // With a complete list, the others have been deleted.
        const isComplete = readEnvironments.includes('本地') && readEnvironments.includes('云端');
        const listedIds = new Set(listed.map(({ id }) => id));
        return { listed, unlistedIds: isComplete ? [] : [...requested].filter((id) => !listedIds.has(id)) };
      },
    };
  }

  /** Reads what is stored, even if it can't be completed. */
  async function read(
    conversation: Conversation,
    isCancelled: CancelTest,
    signal: string | undefined,
    isNeeded: MarkdownTest,
  ) {
    const failure = await deps.loadMissedTurns(conversation).catch((error: unknown) => ({ error }));
    return { entries: await readEntries(conversation, isCancelled, signal, isNeeded), failure };
  }

  async function scan(
    { isCancelled, trace }: ReturnType<typeof begin>,
    conversations: Conversation[],
    hitsOf: (conversation: Conversation) => Promise<ConversationHits>,
    onScanned: (hits: ChatSearchHit[]) => void,
  ) {
    const found: ChatSearchHit[][] = [];
    const failedIds: string[] = [];
    const pause = createPause();
    await mapLimited(conversations, WORKERS, async (conversation) => {
      await pause();
      if (isCancelled()) return;
      const startedAt = Date.now();
      const timing = () => ({ conversationId: conversation.id, ms: Date.now() - startedAt });
      const { entries, hits, failure } = await hitsOf(conversation).catch((error: unknown): ConversationHits => ({
        entries: 0,
        hits: [],
        failure: { error },
      }));
      if (isCancelled()) return;
      if (failure) {
        const { error } = failure;
        failedIds.push(conversation.id);
        trace('search.failed-conversation', { ...timing(), code: errorCode(error), error: errorMessage(error) });
      } else if (timing().ms >= SLOW_READ_MS) {
        trace('search.slow-conversation', { ...timing(), entries, hits: hits.length });
      }
      found.push(hits);
      onScanned(hits);
    });
    return { hits: found.flat(), scanned: found.length, failedIds };
  }

  async function search(request: ChatSearchRequest, { onProgress }: Listener<ChatSearchProgress> = {}) {
    if (!isRequestId(request?.requestId)) throw new Error('搜索请求无效');
    const { requestId, query } = request;
    if (
      typeof query !== 'string' ||
      query.length > SEARCH_QUERY_MAX_LENGTH ||
      !Array.isArray(request.conversationIds)
    ) {
      throw new Error('搜索关键词或范围无效');
    }
    const run = begin(request);
    const { isCancelled, trace, elapsed, revisionLength } = run;
    const keyword = foldSpaces(query);
    if (!keyword) return emptyResult(false);
    const limit = clamp(request.limit, 1, 100) ?? 50;
    const offset = clamp(request.offset, 0, Infinity) ?? 0;
    const signal = prepareCache();
    const mayMatch = createMarkdownTest(keyword);
    const cancelled = (fields: Record<string, unknown>) => {
      trace('search.cancelled', { ms: elapsed(), ...fields });
      return emptyResult(true);
    };
    trace('search.start', {
      keywordLength: keyword.length,
      offset,
      limit,
      cache: signal !== undefined,
      revisionLength,
    });

    const listing = await run.list().catch((error: unknown) => {
      if (!isCancelled()) throw error;
    });
    if (!listing) return cancelled({ phase: 'list' });
    const { listed: conversations, unlistedIds } = listing;
    const total = conversations.length;
    trace('search.listed', { requested: run.requested.size, conversations: total, ms: elapsed() });

    let isFirstBatch = true;
    const progress = createProgressBuffer((batch) => {
      if (offset > 0 || isCancelled()) return;
      if (isFirstBatch)
        trace('search.first-progress', { scanned: batch.scannedConversations, total, found: batch.foundHits });
      isFirstBatch = false;
      notify(onProgress, { ...batch, requestId, totalConversations: total });
    });
    const hitsOf = async (conversation: Conversation) => {
      const { entries, failure } = await read(conversation, isCancelled, signal, mayMatch);
      return { entries: entries.length, hits: findHits(conversation.id, entries, keyword), failure };
    };
    const { hits, scanned, failedIds } = await scan(run, toCacheOrder(conversations), hitsOf, progress.add);
    progress.stop();
    if (isCancelled()) return cancelled({ scanned });

    const deleted = deps.deletedConversationIds();
    const sorted = hits.filter((hit) => !deleted.has(hit.conversationId)).sort(compareSearchHits);
    const failed = [...failedIds, ...unlistedIds].filter((id) => !deleted.has(id)).sort();
    progress.flush(sorted.length);
    trace('search.done', {
      ms: elapsed(),
      conversations: total,
      hits: sorted.length,
      failed: failed.length,
      limit,
      offset,
    });
    return {
      hits: sorted.slice(offset, offset + limit),
      total: sorted.length,
      nextOffset: offset + limit < sorted.length ? offset + limit : null,
      failedConversationIds: failed,
      cancelled: false,
    };
  }

  /** Fills the cache ahead of a search, one conversation at a time. */
  async function warm(
    request: ChatSearchWarmRequest,
    { onProgress }: Listener<ChatSearchWarmProgress> = {},
  ): Promise<ChatSearchWarmResult> {
    if (!isRequestId(request?.requestId)) throw new Error('预热请求无效');
    if (!Array.isArray(request.conversationIds)) throw new Error('预热会话列表无效');
    const { isCancelled, list, trace, elapsed, revisionLength } = begin(request);
    const limit = clamp(request.limit, 1, MAX_WARM_CONVERSATIONS) ?? MAX_WARM_CONVERSATIONS;
    const targets = (await list()).listed.slice(0, limit);
    const counts = { requestId: request.requestId, warmedConversations: 0, totalConversations: targets.length };
    const signal = prepareCache();
    if (signal !== undefined) {
      trace('warm.start', { targets: targets.length, revisionLength });
      const pause = createPause();
      for (const conversation of toCacheOrder(targets)) {
        await pause();
        if (!isCancelled()) await read(conversation, isCancelled, signal, () => true).catch(() => undefined);
        if (isCancelled()) break;
        counts.warmedConversations += 1;
        notify(onProgress, { ...counts, done: false });
      }
      const warmed = counts.warmedConversations;
      trace('warm.done', { warmed, targets: targets.length, ms: elapsed(), cancelled: isCancelled() });
    }
    notify(onProgress, { ...counts, done: true });
    return { ...counts, cancelled: isCancelled() };
  }

  return { search, cancel, warm };
}

function isRequestId(value: unknown): boolean {
  return typeof value === 'string' && value.length > 0 && value.length <= MAX_REQUEST_ID_LENGTH;
}

function clamp(value: number | undefined, min: number, max: number): number | undefined {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, Math.floor(value!))) : undefined;
}

function notify<P>(listener: ((progress: P) => void) | undefined, progress: P): void {
  try {
    listener?.(progress);
  } catch {
    // The result doesn't depend on the progress being delivered.
  }
}
