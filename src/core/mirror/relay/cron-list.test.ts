import { expect, onTestFinished, test, vi } from 'vitest';
import type { Log } from '#core/base';
import { delay } from '#shared/lib/async';
import { CronListCache } from './cron-list.ts';

test('changes collapse into spaced refreshes, and a failed one keeps the list', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let calls = 0;
  const respond = async () => {
    const ans = { call: ++calls };
    await delay(1000);
    return { status: ans.call !== 2, ans };
  };
  const cache = new CronListCache(respond, {} as Log);
  cache.startRefreshing();
  await vi.advanceTimersByTimeAsync(4000);
  expect(cache.list).toEqual({ call: 1 });

  vi.setSystemTime(0);
  for (let change = 0; change < 3; change += 1) cache.notifyChanged();
  await vi.advanceTimersByTimeAsync(9000);
  expect(calls).toBe(1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([calls, cache.list]).toEqual([2, { call: 1 }]);

  cache.stopRefreshing();
  expect(vi.getTimerCount()).toBe(0);
});
