/*
 * Drives createMessageSearch with fake timers and a backend whose requests stay open until a test
 * settles them. setUp records the requests and cancelled ids, catches the progress listener and
 * opens the search at once. The tests then type, land answers out of step and compare what is
 * shown with what was sent. The steps of 300 ms let the typing delay pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatSearchHit, ChatSearchProgress, ChatSearchRequest, ChatSearchResult } from '#shared/chat/search';
import { createMessageSearch } from './message-search.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The id follows from the time, so two hits with the same number are the same message.
 */
const hit = (createdAt: number) => ({ conversationId: 'c', messageId: `m${createdAt}`, createdAt }) as ChatSearchHit;

function setUp() {
  const sent: (ChatSearchRequest & { resolve(result: ChatSearchResult): void; reject(): void })[] = [];
  const cancelled: string[] = [];
  let listener = (_batch: ChatSearchProgress) => {};
  const search = createMessageSearch({
    searchMessages: (request) => new Promise((resolve, reject) => sent.push({ ...request, resolve, reject })),
    cancelMessageSearch: async (id) => void cancelled.push(id),
    onSearchProgress(next) {
      listener = next;
      return () => {};
    },
  });
  return {
    search,
    sent,
    cancelled,
    close: search.open(),
    shown: () => search.store.getState().result?.hits.map(({ createdAt }) => createdAt),
    progress: (requestId: string, hits: ChatSearchHit[]) =>
      listener({ requestId, hits, foundHits: 9, scannedConversations: 1, totalConversations: 2 }),
    // Settles one request by its place in the sending order. Moving the timers on also lets
    // promise callbacks run and sends a request that was waiting.
    async land(index: number, hits: ChatSearchHit[], nextOffset: number | null = null) {
      sent[index]!.resolve({ hits, nextOffset, total: 9, failedConversationIds: [], cancelled: false });
      await vi.advanceTimersByTimeAsync(300);
    },
  };
}

test('fast typing sends one request, and abandoned requests are cancelled and never shown', async () => {
  const { search, sent, cancelled, close, land, shown } = setUp();
  for (const keyword of ['', '季', '季度']) search.search(keyword, ['c']);
  await vi.advanceTimersByTimeAsync(300);
  expect(sent.map(({ query }) => query)).toEqual(['季度']);
  search.search('总结', ['c']);
  // This answer belongs to the keyword that has just been replaced, so it must not appear.
  await land(0, [hit(1)]);
  expect(shown()).toBeUndefined();
  close();
  // After the first entry, the cancelled ids are those of both sent requests: one given up for the
  // new keyword, the other by closing.
  expect(cancelled.slice(1)).toEqual(sent.map(({ requestId }) => requestId));
});

test('progress and pages show each message once, and a refresh waits for the request in flight', async () => {
  const { search, sent, progress, land, shown } = setUp();
  search.search('季度', ['c']);
  await vi.advanceTimersByTimeAsync(20_000);
  progress(sent[0]!.requestId, [hit(2)]);
  // Repeats hit 2, which must be merged and not added again. The batch for another request id is
  // ignored.
  progress(sent[0]!.requestId, [hit(2), hit(3)]);
  progress('another', [hit(4)]);
  expect(shown()).toEqual([3, 2]);
  expect(search.store.getState()).toMatchObject({ isSlow: true, result: { nextOffset: null } });

  await land(0, [hit(3), hit(2)], 2);
  search.loadMore();
  await vi.advanceTimersByTimeAsync(300);
  // The page is still being loaded, so the refresh is sent only after it lands. It starts again at
  // offset 0 with a higher revision, hence "0/1".
  search.retry();
  await land(1, [hit(2), hit(1)]);
  expect(shown()).toEqual([3, 2, 1]);
  expect(sent.map(({ offset, clientRevision }) => `${offset}/${clientRevision}`)).toEqual(['0/0', '2/0', '0/1']);
});

test('new messages and tasks restart a search, but not one that the user has stopped', async () => {
  const { search, sent, land, shown } = setUp();
  search.search('季度', ['c']);
  await vi.advanceTimersByTimeAsync(300);
  await land(0, [hit(1)]);
  search.search('季度', ['c', 'd']);
  await vi.advanceTimersByTimeAsync(300);
  expect(sent.map(({ conversationIds }) => conversationIds.length)).toEqual([1, 2]);
  search.stop();
  // After a stop, even a changed set of conversations sends nothing and keeps the results. Only
  // retry starts the search again.
  search.search('季度', ['c', 'd', 'e']);
  await vi.advanceTimersByTimeAsync(300);
  expect([sent.length, shown(), search.store.getState().pending]).toEqual([2, [1], false]);
  search.retry();
  await vi.advanceTimersByTimeAsync(300);
  expect(sent).toHaveLength(3);
});

test('pages that the user has loaded stay when new messages arrive, and a failed one can be repeated', async () => {
  const { search, sent, land, shown } = setUp();
  search.search('季度', ['c']);
  await vi.advanceTimersByTimeAsync(300);
  await land(0, [hit(3), hit(2)], 2);
  search.loadMore();
  await vi.advanceTimersByTimeAsync(300);
  // The same search again stands for new messages. It comes while the second page is loading and
  // must not discard the first one.
  search.search('季度', ['c']);
  sent[1]!.reject();
  await vi.advanceTimersByTimeAsync(300);
  // Repeats the failed page at offset 2 instead of starting again at 0.
  search.retry();
  await vi.advanceTimersByTimeAsync(300);
  await land(2, [hit(1)]);
  search.search('季度', ['c']);
  await vi.advanceTimersByTimeAsync(300);
  expect(shown()).toEqual([3, 2, 1]);
  expect(sent.map(({ offset }) => offset)).toEqual([0, 2, 2]);
});
