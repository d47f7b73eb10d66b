/*
 * Checks how createRecentRecords shares and caches requests and how joinRecordPages drops repeats.
 * The first test injects its own clock, so a minute passes without waiting.
 */
import { expect, test, vi } from 'vitest';
import { createRecentRecords } from './recent-records.ts';
import { joinRecordPages } from './record-pages.ts';

const PAGE = { total: 0, currentPage: 1, pageSize: 5, records: [] };

test('callers share a request for a minute, unless they force one or are another user', async () => {
  let now = 0;
  const request = vi.fn(async () => PAGE);
  const fetchRecords = createRecentRecords(request, () => now);
  await Promise.all([fetchRecords(undefined), fetchRecords('a'), fetchRecords('a')]);
  await fetchRecords('a');
  expect(request).toHaveBeenCalledTimes(1);
  now = 60_000;
  // At exactly 60,000 ms the cached page is stale. The first call sends a request; the forced one
  // and the one for 'b' wait for it and then send their own, which makes four in all.
  await Promise.all([fetchRecords('a'), fetchRecords('a', '', true), fetchRecords('b')]);
  expect(request).toHaveBeenCalledTimes(4);
});

test('a failure reaches every waiting caller and is not cached', async () => {
  const request = vi.fn(async () => PAGE).mockRejectedValueOnce(new Error('offline'));
  const fetchRecords = createRecentRecords(request);
  // The forced call waits for the first request and fails with it, so the single rejection reaches
  // both.
  const results = await Promise.allSettled([fetchRecords('a'), fetchRecords('a', '', true)]);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(await fetchRecords('a')).toBe(PAGE);
});

test('a charge is listed once if another was added while the pages were read', () => {
  const page = (total: number, ...changes: string[]) => ({
    ...PAGE,
    total,
    records: changes.map((change) => ({ change })),
  });
  const changesOf = (...pages: ReturnType<typeof page>[]) => joinRecordPages(pages).map(({ change }) => change);
  // The total grows from 4 to 5, so one record is compared and the second '-3' is dropped. Between
  // the last two pages the total stays at 5 and nothing is removed.
  expect(changesOf(page(4, '-4', '-3'), page(5, '-3', '-2'), page(5, '-1'))).toEqual(['-4', '-3', '-2', '-1']);
  expect(changesOf(page(4, '-1', '-1'), page(4, '-1', '-1'))).toHaveLength(4);
});
