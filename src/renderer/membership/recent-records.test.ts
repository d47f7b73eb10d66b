import { expect, test, vi } from 'vitest';
import { createRecentRecords } from './recent-records.ts';

const PAGE = { total: 0, currentPage: 1, pageSize: 5, records: [] };

test('callers share a request for a minute, unless they force one or are another user', async () => {
  let now = 0;
  const request = vi.fn(async () => PAGE);
  const fetchRecords = createRecentRecords(request, () => now);
  await Promise.all([fetchRecords(undefined), fetchRecords('a'), fetchRecords('a')]);
  await fetchRecords('a');
  expect(request).toHaveBeenCalledTimes(1);
  now = 60_000;
  await Promise.all([fetchRecords('a'), fetchRecords('a', '', true), fetchRecords('b')]);
  expect(request).toHaveBeenCalledTimes(4);
});

test('a failure reaches every waiting caller and is not cached', async () => {
  const request = vi.fn(async () => PAGE).mockRejectedValueOnce(new Error('offline'));
  const fetchRecords = createRecentRecords(request);
  const results = await Promise.allSettled([fetchRecords('a'), fetchRecords('a', '', true)]);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(await fetchRecords('a')).toBe(PAGE);
});
