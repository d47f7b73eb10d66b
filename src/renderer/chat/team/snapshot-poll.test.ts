import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { EMPTY_TEAM } from '../../store/teams/team-state.ts';
import { pollSnapshot } from './snapshot-poll.ts';

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }));
afterEach(() => void vi.useRealTimers());

it('backs off while nothing changes, and reads nothing while events arrive', async () => {
  const reads: number[] = [];
  let isLive = false;
  const stop = pollSnapshot({
    team: () => EMPTY_TEAM,
    refresh: async () => void reads.push(Date.now()),
    lastEventAt: () => (isLive ? Date.now() : 0),
    isHidden: () => false,
  });
  await vi.advanceTimersByTimeAsync(32_000);
  const gaps = reads.map((at, index) => at - (reads[index - 1] ?? 100_000));
  expect(gaps).toEqual([1000, 1600, 2560, 4096, 6554, 8000, 8000]);

  isLive = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(reads).toHaveLength(7);
  isLive = false;
  await vi.advanceTimersByTimeAsync(1000);
  stop();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(reads).toHaveLength(8);
});
