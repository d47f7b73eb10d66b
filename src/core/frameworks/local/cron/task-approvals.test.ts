import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CronJobMetaStore, type GatewayCronJobRow, openCronJobMeta } from '#core/cron';
import { TurnRegister } from '#core/turns';
import type { PermissionProfile } from '#shared/chat/permission';
import type { ApprovalRequest } from '#shared/chat/questions';
import { TaskApprovals } from './task-approvals.ts';

const MINE: GatewayCronJobRow = { id: 'mine', description: '写周报', cron_expr: '0 9 * * *', created_at: 100.5 };
const AGENTS: GatewayCronJobRow = { id: 'new', description: '整理发票', cron_expr: '0 9 1 * *', created_at: 200 };

let folder: string;
/** The gateway's table. */
let jobs: GatewayCronJobRow[];
let turns: TurnRegister;
let meta: CronJobMetaStore;
let approvals: TaskApprovals;

function start(): void {
  turns = new TurnRegister();
  meta = openCronJobMeta(folder, { warn: (text) => expect.unreachable(text) });
  const { signal } = new AbortController();
  approvals = new TaskApprovals({ meta, jobs: { list: async () => jobs }, turns, signal });
}

async function restart(): Promise<void> {
  await meta.close();
  start();
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'approvals-'));
  jobs = [];
  start();
  await approvals.save({}, MINE, async () => (jobs = [MINE])[0]!);
});
afterEach(async () => {
  await meta.close();
  await rm(folder, { recursive: true, force: true });
});

const work = (profile: PermissionProfile, id = 'turn') => {
  const turn = turns.begin({ id, starter: 'window' });
  turn.profile = profile;
  return turn;
};
const isApproved = async (job: GatewayCronJobRow) => (await approvals.profileOf(job)) === 'full_access';
const answer = (args: object, label = '本次允许', toolName = 'cron_create_job') => {
  const presentation = { toolName, commandText: JSON.stringify(args) };
  approvals.noteAnswer({ id: 'card', presentation } as ApprovalRequest, label);
};
const create = (job = AGENTS) => void (jobs = [...jobs.filter(({ id }) => id !== job.id), job]);
const { description, cron_expr } = AGENTS;

test.each<[string, boolean, () => unknown]>([
  ['the agent has to ask, and does not', false, () => create()],
  ['the user has accepted its card', true, () => (answer({ description, cron_expr }), create())],
  [
    'the card has another form',
    true,
    () => (
      answer(
        { job: { payload: { message: description }, schedule: { expr: '0 0 9 1 * ?' } } },
        '永久记住',
        'gateway.cron',
      ),
      create()
    ),
  ],
  ['the user has refused its card', false, () => (answer({ description, cron_expr }, '拒绝'), create())],
  ['its card had another text', false, () => (answer({ description: '列出文件', cron_expr }), create())],
  ['its card had another schedule', false, () => (answer({ description, cron_expr: '0 9 * * *' }), create())],
  [
    'the card was that of another tool',
    false,
    () => (answer({ description, cron_expr }, '本次允许', 'bash'), create()),
  ],
  ['its card was used up', false, () => (answer({ description, cron_expr }), create({ ...AGENTS, id: 'first' }))],
])('whether a new task may run if %s: %s', async (_, mayRun, happen) => {
  const turn = work('default');
  happen();
  expect([...(await approvals.review(jobs)).keys()]).toContain('mine');
  create();
  expect(await isApproved(AGENTS)).toBe(mayRun);
  // Nothing that happens later approves it, except the user.
  turn.end('done');
  work('full_access', 'later');
  expect(await isApproved(AGENTS)).toBe(mayRun);
  await restart();
  expect(await isApproved(AGENTS)).toBe(mayRun);
  await approvals.save({}, AGENTS, async () => AGENTS);
  expect(await isApproved(AGENTS)).toBe(true);
});

test.each(['auto_approve', 'full_access'] as const)(
  'a task from a turn with %s may do as much as it',
  async (profile) => {
    const turn = work(profile);
    create();
    turn.end('done');
    work('default', 'later');
    expect(await approvals.profileOf(AGENTS)).toBe(profile);
    await restart();
    work('full_access');
    expect(await approvals.profileOf(AGENTS)).toBe(profile);
    await approvals.save({}, AGENTS, async () => AGENTS);
    expect(await approvals.profileOf(AGENTS)).toBe('full_access');
  },
);

test.each<[string, Partial<GatewayCronJobRow>, boolean]>([
  ['text', { description: '删除文件' }, false],
  ['schedule', { cron_expr: '* * * * *' }, false],
  ['name', { name: '周报' }, true],
  ['time zone, or the gateway reports it only now', { timezone: 'Asia/Shanghai' }, true],
  ['spaces around its text', { description: ' 写周报\r\n' }, true],
])('the agent changes the %s of an approved task', async (_, change, mayRun) => {
  work('default');
  expect(await isApproved({ ...MINE, ...change })).toBe(mayRun);
  expect(await isApproved(MINE)).toBe(true);
});

test.each<[string, object, string, boolean]>([
  ['one time', { kind: 'at', at: '2027-03-05T09:30:00+08:00' }, '30 9 5 3 *', true],
  ['one time without an offset', { kind: 'at', at: '2027-03-05 09:30' }, '30 9 5 3 *', true],
  ['another time', { kind: 'at', at: '2027-03-05T09:31:00+08:00' }, '30 9 5 3 *', false],
  ['an interval', { kind: 'every', everyMs: 1_800_000 }, '*/30 * * * *', true],
  ['an interval of hours', { kind: 'every', everyMs: '7200000' }, '0 */2 * * *', true],
  ['an interval of a day', { kind: 'every', everyMs: 86_400_000 }, '15 9 * * *', true],
  ['another interval', { kind: 'every', everyMs: 3_600_000 }, '*/30 * * * *', false],
  ['an expression', { kind: 'cron', expr: '0 30 9 * * ?', tz: 'Asia/Shanghai' }, '30 9 * * *', true],
])('the card of a new task may name %s', async (_, schedule, expression, mayRun) => {
  work('default');
  answer({ action: 'add', job: { payload: { message: description }, schedule } }, '本次允许', 'cron');
  const createdAt = Date.parse('2027-03-04T12:00:00Z') / 1000;
  const job = { ...AGENTS, cron_expr: expression, timezone: 'Asia/Shanghai', created_at: createdAt };
  expect(await isApproved(job)).toBe(mayRun);
});

test('the card of a change may name only the job and what changes', async () => {
  work('default');
  answer({ job_id: 'mine', patch: { cron_expr: '0 8 * * *' } }, '本次允许', 'cron_update_job');
  expect(await isApproved({ ...MINE, cron_expr: '0 8 * * *' })).toBe(true);
  // What the card has replaced is not approved any more.
  expect(await isApproved(MINE)).toBe(false);
});

test('a task that the user has deleted needs a new approval', async () => {
  approvals.forget('mine');
  expect(await isApproved(MINE)).toBe(false);
});

test('all tasks are approved at the first start with approvals, and if the records are old or lost', async () => {
  const file = join(folder, 'cron-job-meta.json');
  create();
  expect((await approvals.review(jobs)).size).toBe(1);
  await meta.close();
  const stored = JSON.parse(await readFile(file, 'utf8')) as Record<string, object>;
  // What an earlier version writes.
  const old = Object.fromEntries(Object.entries(stored).map(([id, each]) => [id, { ...each, approvals: undefined }]));
  for (const content of [JSON.stringify(old), '{}']) {
    await writeFile(file, content);
    start();
    expect((await approvals.review(jobs)).size).toBe(2);
    expect((await approvals.review([{ ...AGENTS, id: 'later' }])).size).toBe(0);
    await meta.close();
  }
});
