/*
 * Checks how whole histories are read page by page when the agent fails, changes its data or
 * rejects a page size. `agentWith` plays a script of responses to the cursor and numbered-page
 * readers and keeps the parameters it was sent. The learned page size is module state that lasts
 * beyond a test, so the test of the page limit needs to run before anything else has lowered it.
 */
import { expect, it } from 'vitest';
import type { Fields } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';
import { type PageSize, downgradeCursorPage, readCursorHistory, readPagedHistory } from './history-records.ts';
import { readHistoryPage } from './history.ts';

/** Gives the responses in order. An error is thrown. */
function agentWith(...responses: (Fields | Error)[]) {
  const sent: Fields[] = [];
  const request = async (_method: string, params: Fields = {}) => {
    // `push` returns the new length, so the first request gets response 0. The parameters are kept
    // even if the response is an error.
    const response = responses[sent.push(params) - 1]!;
    if (response instanceof Error) throw response;
    return response;
  };
  return { sent, request };
}

/**
 * Without `next` the read ends here despite `has_more`, because there is no cursor to go on with.
 */
const page = (id: string, next?: string) => ({ messages: [{ id }], has_more: true, next_cursor: next });
const failure = (message: string, code = 'RPC_FAILED') => new FrameworkError(message, code);

it('returns what it has read after a failure, unless it is strict', async () => {
  // A new agent for each read, since a script can be played only once.
  const agent = () => agentWith(page('a', '1'), failure('断开'));
  const partial = { records: [{ id: 'a' }], isWhole: false };
  expect(await readCursorHistory(agent(), 'c', {})).toEqual(partial);
  expect(await readPagedHistory(agent(), 'c', 0, {})).toEqual(partial);
  await expect(readCursorHistory(agent(), 'c', { strict: true })).rejects.toThrow('断开');
  await expect(readPagedHistory(agent(), 'c', 0, { strict: true })).rejects.toThrow('断开');
});

it('takes a missing history for an empty one only on the first page', async () => {
  const missing = failure('invalid page_idx or session history not found');
  expect((await readPagedHistory(agentWith(missing), 'c', 0, { strict: true })).records).toEqual([]);
  // The same error on page 2 means that the history broke off, so a strict read must pass it on.
  await expect(readPagedHistory(agentWith(page('a'), missing), 'c', 0, { strict: true })).rejects.toBe(missing);
});

it('does not repeat records that move to the next numbered page during the read', async () => {
  const numbered = (...ids: string[]) => ({ messages: ids.map((id) => ({ id })), total_pages: 2 });
  const { records } = await readPagedHistory(agentWith(numbered('d', 'c'), numbered('c', 'b')), 'c', 0, {});
  // The second page starts with `c`, which equals the end of what was read, so `withoutOverlap`
  // drops it.
  expect(records.map(({ id }) => id)).toEqual(['d', 'c', 'b']);
});

it('stops before the next request once cancelled', async () => {
  const agent = agentWith(page('a', '1'));
  const isCancelled = () => agent.sent.length > 0;
  await expect(readCursorHistory(agent, 'c', { isCancelled })).rejects.toThrow('历史读取已取消');
  expect(agent.sent).toHaveLength(1);
});

it('starts again once if the history changes during the read', async () => {
  const changed = failure('history snapshot changed');
  const events: string[] = [];
  const trace = (event: string) => void events.push(event);
  const read = await readCursorHistory(agentWith(page('old', '1'), changed, page('new')), 'c', { trace });
  // The retry starts with an empty list, so `old` from the outdated snapshot is gone.
  expect(read.records).toEqual([{ id: 'new' }]);
  expect(events).toEqual(['cursor.start', 'cursor.retry', 'cursor.start', 'cursor.done']);
  await expect(readCursorHistory(agentWith(changed, changed), 'c', { strict: true })).rejects.toBe(changed);
});

it("learns the agent's page limit, whichever read meets it first", async () => {
  const agent = (most: number) => {
    const limits: unknown[] = [];
    const request = async (_method: string, { limit }: Fields = {}) => {
      limits.push(limit);
      if (Number(limit) > most) throw failure(`limit must be between 1 and ${most}`, 'INVALID_HISTORY_CURSOR');
      return { messages: [{ id: 'a', role: 'user' }] };
    };
    return { limits, request };
  };
  const [roomy, tight] = [agent(500), agent(50)];
  await readCursorHistory(roomy, 'c', { largePages: true });
  await readCursorHistory(roomy, 'd', { largePages: true });
  // The first read tries 1000, is told 500 and repeats the page. The second conversation starts at
  // 500, because the limit is kept for the process.
  expect(roomy.limits).toEqual([1000, 500, 500]);
  expect((await readCursorHistory(tight, 'c', {})).records).toHaveLength(1);
  expect((await readHistoryPage(tight, 'c', { cursor: null, limit: 100 })).messages).toHaveLength(1);
  expect(tight.limits).toEqual([200, 50, 50]);
});

it.each<[string, Partial<PageSize>]>([
  ['invalid limit', { limit: 200 }],
  ['limit 1000 exceeds maximum 300', { limit: 300 }],
  ['limit must be <= 2000', {}],
  ['max_bytes must be in 1..4096', { bytes: 4096 }],
  ['unknown parameter max_bytes', { bytes: null }],
  ['rate limit exceeded', {}],
])('adapts the bulk page size to "%s"', (message, changes) => {
  const size = { limit: 1000, bytes: 9000 };
  // The sent size is a copy because `size` itself is lowered. A limit without a stated maximum
  // becomes min(200, 1000 / 2) = 200. A maximum of 2000 is no reason to retry with less than 1000,
  // so nothing changes and the result is false.
  expect(downgradeCursorPage(failure(message), { ...size }, size)).toBe(Object.keys(changes).length > 0);
  expect(size).toEqual({ limit: 1000, bytes: 9000, ...changes });
});
