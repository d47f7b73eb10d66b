/*
 * Tests the recorder of slow calls with a fake clock. Measured functions move the clock forward
 * themselves, so durations are exact and no test has to wait. Each test creates its own recorder
 * and reads the result from its snapshot or the formatted summary.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type SlowSyncRecord, createSlowCallRecorder, formatSlowSyncSummary } from './slow-calls.ts';

let clock: number;
beforeEach(() => {
  clock = 0;
});
afterEach(() => vi.unstubAllEnvs());

const recorder = () => createSlowCallRecorder(() => clock);
/**
 * Returns the duration so that a test can check that `measureSync` passes results through.
 */
const lasting = (ms: number) => () => {
  clock += ms;
  return ms;
};

test('records calls of 500 ms or more, with a stack from 2 s', () => {
  const { measureSync, slowSyncSnapshot } = recorder();
  expect(measureSync('quick', lasting(499))).toBe(499);
  measureSync('slow', 'file', lasting(500));
  // A named function, so that the first stack frame can be recognized.
  function readAll() {
    measureSync('slowest', lasting(2000));
  }
  readAll();
  const { recent, stats } = slowSyncSnapshot();
  expect(recent).toMatchObject([{ label: 'slow', detail: 'file', ms: 500 }, { label: 'slowest' }]);
  expect(recent[0]!.stack).toBeUndefined();
  expect(recent[1]!.stack).toMatch(/^at readAll .* <- at .* <- at /);
  // The statistics include the quick call, 499 + 500 + 2000 = 2999, although `recent` leaves it
  // out.
  expect(stats).toMatchObject({ count: 3, totalMs: 2999, maxMs: 2000 });
  expect(formatSlowSyncSummary(slowSyncSnapshot())).toMatch(
    /^slow=\[slowest 2000ms stack=at readAll .* ; slow 500ms detail=file\] stats5m=\{count=3 total=2999ms max=2000ms\}$/,
  );
});

test('records a call that throws and rethrows its error', async () => {
  const { measureSync, measureAsync, slowSyncSnapshot } = recorder();
  const failure = new Error('broken');
  const fail = () => {
    clock += 600;
    throw failure;
  };
  expect(() => measureSync('sync', fail)).toThrow(failure);
  // The async wrapper turns the throw into a rejection, which must carry the same error object.
  await expect(measureAsync('async', async () => fail())).rejects.toBe(failure);
  expect(slowSyncSnapshot()).toMatchObject({ inFlight: [], recent: [{ label: 'sync' }, { label: 'async' }] });
});

test('includes running calls in the report', () => {
  const { measureSync, slowSyncSnapshot } = recorder();
  expect(formatSlowSyncSummary(slowSyncSnapshot())).toBe('slow=[]');
  measureSync('outer', () => {
    clock += 30;
    // The call is still running and far below 500 ms, but the summary lists it with its time so
    // far.
    expect(formatSlowSyncSummary(slowSyncSnapshot())).toMatch(/^slow=\[outer 30ms\]/);
  });
});

test('does not call a slow or failing sink recursively', () => {
  const { measureSync, setSlowSyncSink, slowSyncSnapshot } = recorder();
  const reported: SlowSyncRecord[] = [];
  setSlowSyncSink((record) => {
    reported.push(record);
    // Slow enough to be recorded itself, which would call the sink again without end. Neither this
    // call nor the error below may show up in `recent` or stop the next report.
    measureSync('log', lasting(900));
    throw new Error('disk full');
  });
  measureSync('work', lasting(900));
  measureSync('more', lasting(900));
  expect(reported.map(({ label }) => label)).toEqual(['work', 'more']);
  expect(slowSyncSnapshot().recent).toHaveLength(2);
});

test('evicts old calls and resets the statistics after five minutes', () => {
  const { measureSync, slowSyncSnapshot } = recorder();
  // One call more than the 32 that are kept, so "0" is evicted.
  for (let i = 0; i < 33; i += 1) measureSync(String(i), lasting(500));
  expect(slowSyncSnapshot().recent.map(({ label }) => label)).toEqual(
    Array.from({ length: 32 }, (_, i) => String(i + 1)),
  );
  clock += 5 * 60 * 1000;
  measureSync('later', lasting(1));
  expect(slowSyncSnapshot().stats).toMatchObject({ count: 1, totalMs: 1 });
});

// 300 ms is below the default of 500, so only the setting of 100 gives a record. Invalid settings
// keep the default and the call still counts in the statistics, while the "off" values stop the
// counting too.
test.each([
  ['off', 0],
  [' False ', 0],
  ['0', 0],
  ['100', 1],
  ['abc', 0],
  ['-5', 0],
  ['', 0],
])('ZARN_SLOW_SYNC_MS=%j gives %i records for a 300 ms call', (setting, records) => {
  vi.stubEnv('ZARN_SLOW_SYNC_MS', setting);
  const { measureSync, slowSyncSnapshot } = recorder();
  measureSync('work', lasting(300));
  expect(slowSyncSnapshot().recent).toHaveLength(records);
  const isOff = ['off', 'false', '0'].includes(setting.trim().toLowerCase());
  expect(slowSyncSnapshot().stats.count).toBe(isOff ? 0 : 1);
});
