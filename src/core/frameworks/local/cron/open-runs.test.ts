import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Turn, TurnRegister } from '#core/turns';
import type { PermissionProfile } from '#shared/chat/permission';
import type { CronRun } from '#shared/cron/cron';
import { delay } from '#shared/lib/async';
import { OpenRuns } from './open-runs.ts';

const JOB = { id: 'j' };

let turns: TurnRegister;
let listed: CronRun[];
let listingMs: number;
let looks: number;
let missed: string[];
let isApproved: boolean;
let open: OpenRuns;

beforeEach(() => {
  vi.useFakeTimers();
  turns = new TurnRegister();
  [listed, listingMs, looks, missed, isApproved] = [[], 0, 0, [], true];
  open = new OpenRuns({
    turns,
    permissions: { begin: async (turn: Turn, profile: PermissionProfile) => void (turn.profile = profile) },
    async listRuns() {
      looks += 1;
      if (listingMs > 0) await delay(listingMs);
      return listed;
    },
    findJob: async () => JOB,
    profileOf: async () => (isApproved ? 'full_access' : undefined),
    onMissedPush(run, isOver) {
      missed.push(`${run.id} ${isOver ? 'is over' : 'has begun'}`);
      if (isOver) open.end(open.find(run.taskId, run.id)!, 'done', run.id);
      else void open.see(run.taskId, { id: run.id, startedAt: run.startedAt, conversationId: run.sessionId });
    },
    onNeverBegun: (job) => missed.push(`${job.id} has never begun`),
    signal: new AbortController().signal,
  });
});
afterEach(() => void vi.useRealTimers());

const list = (id: string, status: CronRun['status'], sessionId?: string) =>
  (listed = [
    { id: 'old', taskId: 'j', startedAt: 0, status: 'success' },
    { id, taskId: 'j', startedAt: Date.now(), status, sessionId },
  ]);

test("a run that is never pushed is followed in the gateway's list, and has its permissions all the time", async () => {
  const profiles = new Set<PermissionProfile | undefined>();
  await open.expect(JOB);
  turns.onChange(() => profiles.add(turns.profileInForce), new AbortController().signal);
  list('r1', 'running');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([missed, turns.all().map(({ id }) => id)]).toEqual([['r1 has begun'], ['r1']]);
  expect([...profiles]).toEqual(['full_access']);
  list('r1', 'success');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([missed, turns.all()]).toEqual([['r1 has begun', 'r1 is over'], []]);
});

test('a run that is listed before its conversation is found again with it', async () => {
  await open.expect(JOB);
  list('r1', 'running');
  await vi.advanceTimersByTimeAsync(3000);
  expect(turns.all()).toMatchObject([{ id: 'r1', conversationId: undefined }]);
  list('r1', 'running', 's1');
  await vi.advanceTimersByTimeAsync(1000);
  expect(turns.all()).toMatchObject([{ id: 'r1', conversationId: 's1' }]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(missed).toEqual(['r1 has begun', 'r1 has begun']);
});

test('a run that ends between two looks is found, and one that never begins gives its permissions up', async () => {
  await open.expect(JOB);
  list('r1', 'failed');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([missed, turns.all()]).toEqual([['r1 is over'], []]);
  await open.expect(JOB);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(turns.profileInForce).toBe('full_access');
  await vi.advanceTimersByTimeAsync(120_000);
  expect([missed, turns.all()]).toEqual([['r1 is over', 'j has never begun'], []]);
});

test('an unapproved job is restricted for as long as a run of it may have begun unnoticed', async () => {
  turns.begin({ id: 'other', starter: 'window' }).profile = 'full_access';
  isApproved = false;
  await open.withdraw(JOB);
  expect(turns.profileInForce).toBe('default');
  list('r1', 'running');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([missed, turns.profileInForce]).toEqual([['r1 has begun'], 'default']);
  list('r1', 'failed');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(turns.profileInForce).toBe('full_access');
  await open.withdraw(JOB);
  await vi.advanceTimersByTimeAsync(1500);
  expect(turns.profileInForce).toBe('full_access');
});

test('a list that takes long is read less often, but soon after a job is withdrawn', async () => {
  listingMs = 800;
  await open.expect(JOB);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(looks).toBeLessThan(7);
  await open.withdraw(JOB);
  await vi.advanceTimersByTimeAsync(2000);
  expect(turns.all()).toEqual([]);
});

test('a request that fails starts no run, and a task that has just begun is not expected again', async () => {
  await expect(open.start(() => Promise.reject(new Error('busy')), JOB)).rejects.toThrow('busy');
  expect(turns.all()).toEqual([]);
  await open.start(async () => JOB);
  await open.expect(JOB);
  expect(turns.all()).toHaveLength(1);
});
