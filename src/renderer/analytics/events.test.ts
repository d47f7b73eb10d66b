/*
 * Checks how request bodies are encoded, how cron calls are classified and read, and how often
 * skills, runs and task changes are reported. The scans take their memory and clock as arguments,
 * so the tests repeat a scan with the same state and expect nothing new. Resource usage is driven
 * through a fake stream and reports asynchronously, so that test polls for its events.
 */
import { expect, test } from 'vitest';
import type { ChatStreamEvent } from '#shared/chat/events';
import type { SkillRecord } from '#shared/skills/skills';
import { type ChatRun, newRun, type RunStatus } from '../chat-model/run.ts';
import { readCronOpItem, resolveCronOp, scanCronOps } from './cron-ops.ts';
import { selectExeTimeRuns } from './exe-time.ts';
import { createResourceUsage } from './resource-usage.ts';
import { serializeRequestBody } from './sdk.ts';

/**
 * The start time of 10 matters below: with the clock at 25, a run without an end time has lasted
 * 15.
 */
const runOf = (conversationId: string, status: RunStatus, more?: Partial<ChatRun>): ChatRun => ({
  ...newRun({ conversationId, userMessageId: '', userText: '', status, startedAt: 10 }),
  ...more,
});

test('a request body survives any file name', () => {
  // An array repeats its key, and undefined gives an empty value. The last value is half a
  // surrogate pair, on which encodeURIComponent would throw; it has to come out as the replacement
  // character.
  expect(serializeRequestBody({ a: ['x&y', 2], b: undefined, c: '\uD83D' })).toBe('a=x%26y&a=2&b=&c=%EF%BF%BD');
});

test('a skill is reported once per run, and not for the model if the user named it', async () => {
  const events: object[] = [];
  let push: (event: ChatStreamEvent) => void;
  const usage = createResourceUsage({
    listConnectors: async () => [{ id: 'mail', name: '邮箱' }],
    track: (_kind, _page, fields) => events.push(fields),
    listSkills: async () => [{ id: 'pdf', name: 'PDF 工具', description: '' } as SkillRecord],
    onStream: (listener) => ((push = listener), () => {}),
    onTeamEvent: () => () => {},
  });
  // This must come before the first push, because push is assigned when the tracker subscribes
  // through onStream.
  usage.initResourceUsageTracking();
  const call = (runId: string, resourceId: string, resourceType = 'Skill') => {
    const resourceCalls = [{ resourceType, resourceId, resourceName: '' }];
    push({ type: 'tool', conversationId: 'c', runId, toolCallId: 't', toolName: '', phase: 'start', resourceCalls });
  };
  // The two names differ only in surrounding spaces, so they must give one event, which is awaited
  // below before the run begins.
  usage.reportCommonCall({ type: 'skill', names: ['PDF 工具', ' PDF 工具 '], conversationId: 'c' });
  // A queued message is sent when the previous turn ends, before the end is seen here.
  push!({ type: 'done', conversationId: 'c' });
  await expect.poll(() => events).toHaveLength(1);
  call('1', 'pdf');
  push!({ type: 'done', conversationId: 'c' });
  // Run 1 adds no event, since the user had named the skill. The five calls of run 2 add two: one
  // for the connector and one for the skill, although "pdf" is called twice. The "tool" resource
  // adds none.
  call('2', 'mail', 'connector');
  call('2', 'connector-mail');
  call('2', 'other', 'tool');
  call('2', 'pdf');
  call('2', 'pdf');
  await expect
    .poll(() => events)
    .toMatchObject([
      { text: 'PDF 工具', cid: 'pdf', source: 'user' },
      { text: 'PDF 工具', cid: 'pdf', source: 'model' },
      { type: 'connector', text: '邮箱' },
    ]);
});

test('a local run is reported once each time it ends', () => {
  const seen = new Map();
  const context = {
    isInCloud: (id: string) => id === 'cloud',
    cronConversationIds: new Set(['a']),
    takeUiSendRun: () => false,
    now: 25,
  };
  // The second run always has the same status as the first but is in the cloud, so it must not
  // appear in any result.
  const scan = (status: RunStatus) =>
    selectExeTimeRuns({ a: runOf('a', status, { error: '[181001] x' }), b: runOf('cloud', status) }, seen, context);
  expect(scan('error')).toMatchObject([
    { durationMs: 15, taskType: 'cron', resultCode: '181001', text: '模型调用失败' },
  ]);
  // An unchanged error isn't reported again. The running state isn't reported either, but it is
  // remembered, which makes the completion below count as a new end.
  expect([scan('error'), scan('running')]).toEqual([[], []]);
  expect(scan('completed')).toMatchObject([{ taskStatus: 'success', resultCode: '', errorInfo: '' }]);
});

test.each([
  ['cron', '{"action":"ADD"}', 'create'],
  ['cron', 'add', undefined],
  ['cron', { action: 'update', patch: { enabled: false } }, 'disable'],
  ['cron', { action: 'update', patch: { enabled: false, schedule: {} } }, 'update'],
  ['cron_toggle_job', {}, 'enable'],
  ['cron_delete_job', {}, 'delete'],
  ['cron_list_jobs', {}, undefined],
])('classifies the call of %s with %j', (name, input, op) => {
  expect(resolveCronOp(name, input)).toBe(op);
});

test('a scheduled task is read from the arguments first, and then from the output', () => {
  // The output is a Python literal without its closing brace. The id 7 from the job wins over "x"
  // from the output, while the name is found only in the output.
  const item = readCronOpItem(
    'cron',
    { job: { id: 7, schedule: { expr: '0 9 * * *' } } },
    `{'id': 'x', 'name': '日报'`,
  );
  expect(item).toEqual({ taskId: '7', taskName: '日报', cron: '0 9 * * *' });
});

test('a change to a scheduled task is listed once as started and once as finished', () => {
  const state = { started: new Set<string>(), finished: new Set<string>() };
  const scan = (status: 'running' | 'failed') => {
    const tool = { id: 't', name: 'cron_add_job', status, startedAt: 1, updatedAt: 1, output: '[182012] x' };
    // The run stays "running" throughout, which shows that the status of the tool alone decides
    // whether a change has finished.
    return scanCronOps({ a: runOf('a', 'running', { tools: [tool] }) }, state, { now: 2 });
  };
  expect(scan('running')).toMatchObject({ started: [{ op: 'create' }], finished: [] });
  expect(scan('failed')).toMatchObject({ started: [], finished: [{ failed: true, resultCode: '182012' }] });
  expect(scan('failed')).toEqual({ started: [], finished: [] });
});
