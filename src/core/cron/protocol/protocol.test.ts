import { afterEach, expect, test, vi } from 'vitest';
import type { CronRun, CronTask, TaskSchedule } from '#shared/cron/cron';
import type { Fields } from '#shared/lib/fields';
import {
  flattenQueryTimeListAns,
  mapCloudCronJob,
  mapCloudCronRun,
  mapRunStatus,
  toCloudJobDefinition,
} from './cloud-records.ts';
import { CRON_QUERY_HEADER, extractCronQueries } from './queries.ts';
import { type QueriedTasks, cronQueryResponder } from './responder.ts';

const NAME = '长'.repeat(60);

afterEach(() => void vi.useRealTimers());

test.each<[TaskSchedule, string, object]>([
  [{ kind: 'once', runAt: Date.parse('2031-06-05T20:30:00Z') }, ' [zarn:once]', { at: '2031-06-06T04:30:00+08:00' }],
  [{ kind: 'interval', everyMs: 1_800_000, weekdays: [1, 2] }, ' [zarn:interval]', { expr: '*/30 * * * 1,2' }],
  [{ kind: 'cron', expr: '0 9 * * 0,1,2,3,4,5,6', timezone: 'UTC' }, ' [zarn:everyday]', { tz: 'UTC' }],
  [{ kind: 'cron', expr: '0 9 1 * *', timezone: 'UTC' }, '', { expr: '0 9 1 * *' }],
])('%o survives the way through the cloud', (schedule, suffix, wire) => {
  const job = toCloudJobDefinition({ name: `${NAME}尾`, prompt: '写', schedule });
  expect(job.schedule).toMatchObject(wire);
  expect(mapCloudCronJob({ ...job, id: ' j ' })).toMatchObject({
    id: 'j',
    name: NAME + suffix,
    prompt: '写',
    schedule,
  });
});

test('finds the well-formed queries of a frame', () => {
  const event = (payload: object, header: object = CRON_QUERY_HEADER) => ({ header, payload });
  const events = [
    event({ action: ' ' }),
    event({ action: 'list' }, { name: 'CronQuery' }),
    event({ action: 'run', jobId: ' j ' }),
  ];
  const params = { message: { parts: [{ kind: 'text' }, { kind: 'data', data: { events } }] } };
  expect(extractCronQueries({ method: 'message/stream', params })).toEqual([{ action: 'run', jobId: 'j' }]);
  expect(extractCronQueries({ method: 'other', params })).toEqual([]);
});

test('a run that failed counts as failed in any of the usual words', () => {
  const words = ['Failed', 'failure', 'canceled', 'aborted', 'timeout', 'timed_out'];
  expect(new Set(words.map(mapRunStatus))).toEqual(new Set(['failed']));
});

test("the phone's queries are answered in the forms that the cloud uses", async () => {
  const schedule = { kind: 'cron', expr: '0 9 * * *', timezone: 'Nowhere/Land' } as const;
  const task = (id: string): CronTask => ({
    id,
    name: id,
    prompt: '写',
    schedule,
    enabled: true,
    createdAt: 1,
    scope: 'my-pc',
  });
  const run: CronRun = {
    id: 'r',
    taskId: 'b',
    taskName: 'b',
    startedAt: 5,
    finishedAt: 9,
    status: 'failed',
    summary: 'read ECONNRESET',
  };
  const tasks = {
    list: async () => ['a', 'b', 'c'].map(task),
    listRuns: async () => [run],
    update: async (id, patch) => ({ ...task(id), ...patch }),
  } satisfies Partial<QueriedTasks> as unknown as QueriedTasks;
  const ask = async (action: string, params = {}, jobId?: string) =>
    (await cronQueryResponder(tasks, { action, params, jobId })).ans;

  expect(await ask('list', { offset: 1, limit: 1 })).toMatchObject({
    jobs: [{ id: 'b', state: { nextRunAtMs: null, lastRunStatus: 'error', lastDurationMs: 4 } }],
    hasMore: true,
    nextOffset: 2,
  });
  expect(flattenQueryTimeListAns(await ask('queryTimeList')).map(mapCloudCronRun)).toMatchObject([
    { ...run, summary: '模型服务连接失败，请检查网络或代理' },
  ]);
  expect(await ask('update', { patch: { enabled: false } }, 'a')).toMatchObject({
    name: 'a',
    enabled: false,
    schedule: { expr: '0 9 * * *' },
  });
  expect(await ask('runs', { limit: 5 }, 'b')).toMatchObject({
    entries: [{ runId: 'r', error: '模型服务连接失败，请检查网络或代理' }],
  });
  await expect(ask('remove')).rejects.toThrow('缺少 jobId');
});

test.each<[object, TaskSchedule]>([
  [
    { kind: 'at', at: '2031-06-06T04:30:00+08:00' },
    { kind: 'once', runAt: Date.parse('2031-06-05T20:30:00Z') },
  ],
  [
    { kind: 'every', everyMs: 1_800_000 },
    { kind: 'interval', everyMs: 1_800_000 },
  ],
  [
    { kind: 'cron', expr: '0 9 * * *', tz: 'UTC' },
    { kind: 'cron', expr: '0 9 * * *', timezone: 'UTC' },
  ],
])('the phone adds a task with the schedule %o', async (wire, schedule) => {
  const tasks = {
    create: async (input) => ({ ...input, id: 'new', createdAt: 1, enabled: true, scope: 'my-pc' }),
  } satisfies Partial<QueriedTasks> as unknown as QueriedTasks;
  const job = { name: '喝水 [zarn:once]', payload: { kind: 'agentTurn', message: '提醒我' }, schedule: wire };
  const { ans } = await cronQueryResponder(tasks, { action: 'add', params: { job } });
  expect(mapCloudCronJob(ans as Fields)).toMatchObject({ id: 'new', name: '喝水', prompt: '提醒我', schedule });
  await expect(cronQueryResponder(tasks, { action: 'add', params: { job: { ...job, schedule: {} } } })).rejects.toThrow(
    '执行频率无效',
  );
});

test('the phone can ask for the tasks in the order of their next run', async () => {
  const task = (id: string, inMs: number, enabled = true): CronTask => {
    const schedule: TaskSchedule = { kind: 'once', runAt: Date.now() + inMs };
    return { id, name: id, prompt: '', schedule, enabled, createdAt: 1, scope: 'my-pc' };
  };
  const tasks = {
    list: async () => [task('off', 1, false), task('late', 7_200_000), task('soon', 3_600_000)],
    listRuns: async () => [],
  } satisfies Partial<QueriedTasks> as unknown as QueriedTasks;
  const params = { sortBy: 'nextRunAtMs', sortDir: 'asc', limit: 2 };
  const { ans } = await cronQueryResponder(tasks, { action: 'list', params });
  expect(ans).toMatchObject({ jobs: [{ id: 'soon' }, { id: 'late' }], hasMore: true });
});

test('the phone learns when an interval really runs next', async () => {
  vi.useFakeTimers({ now: new Date(2026, 5, 15, 10, 7), toFake: ['Date'] });
  const schedule: TaskSchedule = { kind: 'interval', everyMs: 7_200_000, windowStart: '09:00', windowEnd: '18:00' };
  const task: CronTask = { id: 'a', name: 'a', prompt: '', schedule, enabled: true, createdAt: 1, scope: 'my-pc' };
  const tasks = { list: async () => [task], listRuns: async () => [] } as Partial<QueriedTasks> as QueriedTasks;
  const { ans } = await cronQueryResponder(tasks, { action: 'list' });
  expect(ans).toMatchObject({ jobs: [{ state: { nextRunAtMs: new Date(2026, 5, 15, 11).getTime() } }] });
});
