import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CronJobRpc, GatewayCronJobRow } from '#core/cron';
import { TurnRegister } from '#core/turns';
import { CANCELLED_TOOL_RESULT } from '#shared/agent/protocol';
import type { PermissionProfile } from '#shared/chat/permission';
import type { Fields } from '#shared/lib/fields';
import type { AgentRecord } from '../../../../../dev/agent/agent-record.ts';
import { readHistory } from '../../../../../dev/agent/history.ts';
import { BlockedRuns, type UnfinishedRun } from './blocked-runs.ts';
import type { OpenRun } from './open-runs.ts';

const JOB: GatewayCronJobRow = { id: 'j', enabled: true };
/** Seconds: before and while the stricter profile was in force. */
const [BEFORE, DURING] = [1_800_000_000, 1_800_000_010];

let turns: TurnRegister;
/** The jobs of the scheduled turns. */
let jobIds: Map<string, string>;
let job: GatewayCronJobRow | undefined;
let deleted: string[];
let records: AgentRecord[];
let dialect: 'usual' | 'alternate';
let hasRoom: boolean;
let repeated: GatewayCronJobRow[];
let unfinished: (UnfinishedRun | undefined)[];
let blocked: BlockedRuns;
let lifetime: AbortController;

afterEach(() => void vi.useRealTimers());

beforeEach(() => {
  turns = new TurnRegister();
  jobIds = new Map([
    ['r0', 'j'],
    ['r2', 'j'],
    ['other', 'news'],
  ]);
  turns.begin({ id: 'strict', starter: 'phone', text: '整理发票' }).profile = 'default';
  [job, deleted, repeated, unfinished, dialect] = [JOB, [], [], [], 'usual'];
  [lifetime, hasRoom] = [new AbortController(), true];
  blocked = new BlockedRuns({
    rpc: async () => ({ get: async () => job }) as unknown as CronJobRpc,
    history: {
      async request(method, params = {}) {
        if (method !== 'chat.capacity') return readHistory(records, params, dialect) as Fields;
        return { allowed: hasRoom, activeSessions: 8, limit: 8 };
      },
    },
    sessions: { isDeleted: (id) => deleted.includes(id), titleOf: async () => undefined },
    turns,
    jobOf: (turnId) => jobIds.get(turnId),
    async fireCronJob(fired, run) {
      repeated.push(fired);
      unfinished.push(run);
    },
    signal: lifetime.signal,
    log: { info: vi.fn(), warn: vi.fn(), error: vi.fn(), writeAudit: vi.fn() },
  });
});

/** The records of a run. Each call is given by its time and its result, if it has one. */
function recordRun(...calls: [number, string?][]): void {
  const record = (part: string, fields: Partial<AgentRecord>): AgentRecord => {
    return { id: `r1:${part}`, role: 'assistant', timestamp: BEFORE, event_type: 'chat.user', ...fields };
  };
  records = [record('user', { role: 'user' })];
  calls.forEach(([timestamp, result], index) => {
    const tool_call = { name: 'run', tool_call_id: `t${index}`, arguments: {} };
    records.push(record(`assistant#b${index}`, { timestamp, event_type: 'chat.tool_call', tool_call }));
    const outcome = { tool_name: 'run', tool_call_id: `t${index}`, result, is_error: true };
    if (result) records.push(record(`assistant#c${index}`, { timestamp, event_type: 'chat.tool_result', ...outcome }));
  });
}

test.each<[string, [number, string?][], 'stop' | 'stop-midway' | undefined]>([
  ['its first tool was stopped', [[DURING, CANCELLED_TOOL_RESULT]], 'stop'],
  [
    'a tool has run before',
    [
      [BEFORE, '写好了'],
      [DURING, CANCELLED_TOOL_RESULT],
    ],
    'stop-midway',
  ],
  [
    'a tool has run beside it',
    [
      [DURING, '写好了'],
      [DURING, CANCELLED_TOOL_RESULT],
    ],
    'stop-midway',
  ],
  ['the agent died during the call', [[DURING]], 'stop-midway'],
  ['the call was made under its own profile', [[BEFORE, CANCELLED_TOOL_RESULT]], undefined],
  ['all tools have run', [[DURING, '写好了']], undefined],
  ['it called no tool', [], undefined],
])('how a failed run is repeated if %s', async (_, calls, repeatAfter) => {
  recordRun(...calls);
  const restriction = { by: turns.get('strict')!, from: (BEFORE + 5) * 1000, until: (DURING + 5) * 1000 };
  const run: OpenRun = { job: JOB, turn: turns.get('strict')!, since: 0, restriction };
  const explain = async (explained: OpenRun) => {
    const failed = { conversationId: 's1', runId: 'r1', ...blocked.noteFailure(), at: 0 };
    const explaining = blocked.explain(explained, failed);
    await vi.runAllTimersAsync();
    return explaining;
  };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  for (dialect of ['usual', 'alternate'] as const) {
    const blockage = await explain(run);
    expect(blockage?.repeatAfter).toBe(repeatAfter);
    if (blockage)
      expect(blockage.text).toMatch(repeatAfter === 'stop' ? /「整理发票」.*重新开始/ : /「整理发票」.*接着做完/);
  }
  expect(await explain({ ...run, isStopped: true })).toBeUndefined();
  // The agent has refused the run for a reason of its own.
  records = [];
  expect(await explain(run)).toBeUndefined();
  const refused = { ...run, restriction: undefined };
  // The agent has refused it because it had no room, because of a question, or because the task's last run takes long.
  hasRoom = false;
  expect(await explain(refused)).toMatchObject({ repeatAfter: 'refusal', text: expect.stringContaining('上限') });
  turns.begin({ id: 'q', starter: 'window', conversationId: 's1' });
  expect(await explain(refused)).toMatchObject({ repeatAfter: 'refusal', text: expect.stringContaining('问题') });
  turns.begin({ id: 'other', starter: 'schedule', conversationId: 's1' });
  expect(await explain(refused)).toMatchObject({
    repeatAfter: 'refusal',
    text: expect.stringContaining('其他任务'),
  });
  turns.begin({ id: 'r0', starter: 'schedule', conversationId: 's1' });
  expect(await explain(refused)).toMatchObject({ isSkipped: true });
  recordRun(...calls);
  expect(await explain({ ...run, restriction: undefined })).toBeUndefined();
});

const runOf = (ran: GatewayCronJobRow, profile: PermissionProfile = 'full_access'): OpenRun => {
  const turn = turns.begin({ id: 'run', starter: 'schedule' });
  turn.profile = profile;
  return { job: ran, turn, since: 0 };
};
const strictTurn = () => turns.get('strict')!;
const deleteTask = () => {
  blocked.noteDeletion('j');
  job = undefined;
};
const askThere = () => {
  const turn = turns.begin({ id: 'q', starter: 'window', conversationId: 's1' });
  turn.accept();
  turn.end('done');
};

test.each<[string, GatewayCronJobRow, () => unknown, boolean]>([
  ['the other turn ends', JOB, () => {}, true],
  ['the gateway has deleted the one-time job', { ...JOB, delete_after_run: true }, () => (job = undefined), true],
  ['the task was deleted elsewhere', JOB, () => (job = undefined), false],
  [
    'the user has deleted a one-time task that they had run early',
    { ...JOB, delete_after_run: true },
    deleteTask,
    false,
  ],
  ['the user has paused the task', JOB, () => (job = { ...JOB, enabled: false }), false],
  ['the task was off anyway', { ...JOB, enabled: false }, () => (job = { ...JOB, enabled: false }), true],
  ['the user has deleted its conversation', JOB, () => deleted.push('s1'), false],
  ['the user has asked something there', JOB, askThere, false],
  ['the user quits', JOB, () => lifetime.abort(), false],
])('whether a run that would have to ask is repeated if %s', async (_, ran, happen, isRepeated) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  blocked.repeat(runOf(ran, 'auto_approve'), 's1', 'stop');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([]);
  happen();
  strictTurn().end('done');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual(isRepeated ? [job ?? ran] : []);
});

test('a run with full access that was stopped halfway goes on in its conversation, beside the stricter turn', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  blocked.repeat(runOf(JOB), 's1', 'stop-midway');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([JOB]);
  expect(unfinished).toEqual([{ conversationId: 's1', prompt: expect.stringContaining('不要重做') }]);
  expect(strictTurn().state).not.toBe('ended');
});

test('runs that the agent had no room for are repeated one after the other, as soon as it has', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  strictTurn().end('done');
  hasRoom = false;
  const jobs = ['a', 'b', 'c'].map((id) => ({ ...JOB, id }));
  jobs.forEach((each) => blocked.repeat(runOf(each), `of ${each.id}`, 'refusal'));
  job = undefined;
  jobs.forEach((each) => (each.delete_after_run = true));
  await vi.advanceTimersByTimeAsync(5000);
  expect(repeated).toEqual([]);
  hasRoom = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(repeated).toEqual([jobs[0]]);
  await vi.runAllTimersAsync();
  expect(repeated).toEqual(jobs);
});

test('a run that was refused is repeated once the questions in its conversation are answered', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  strictTurn().end('done');
  const ask = (id: string, starter: 'window' | 'schedule' = 'window') => {
    const turn = turns.begin({ id, starter, conversationId: 's1' });
    turn.accept();
    return turn;
  };
  const refuse = () => blocked.repeat(runOf(JOB), 's1', 'refusal');
  const first = ask('q1');
  refuse();
  first.end('done');
  // The window sends the next message of the queue.
  const second = ask('q2');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([]);
  second.end('done');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([JOB]);

  const third = ask('other', 'schedule');
  refuse();
  third.end('done');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([JOB, JOB]);

  const fourth = ask('q3');
  refuse();
  // The task runs again by itself.
  ask('r2', 'schedule').end('done');
  fourth.end('done');
  await vi.runAllTimersAsync();
  expect(repeated).toEqual([JOB, JOB]);
});
