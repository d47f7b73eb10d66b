/*
 * Tests that `taskCreator` doesn't create a task twice when the answer to the first request is
 * lost or is an error. A small in-memory service stores what it is given and then throws, so each
 * test can compare the returned task with what is really in the list.
 */
import { expect, test, vi } from 'vitest';
import type { CronTask, CronTaskInput } from '#shared/cron/cron';
import { CLOUD_EVERYDAY_NAME_SUFFIX } from '#shared/cron/job-names';
import { ZarnError } from '#shared/lib/errors';
import { taskCreator } from './create-task.ts';

const input: CronTaskInput = {
  name: '晨报',
  prompt: '汇总昨天的新文件',
  schedule: { kind: 'interval', everyMs: 3_600_000 },
  scope: 'cloud-pc',
};

/** A service that stores each task, but whose first response is lost. */
function setUp(code: string) {
  // Has the same name and prompt as `input` and is passed to `taskCreator` as already known. Only
  // its id keeps it from being taken for the new task.
  const twin: CronTask = { ...input, id: 'old', enabled: true, createdAt: 1, scope: 'cloud-pc' };
  const tasks = [twin];
  const cron = {
    list: vi.fn(async () => [...tasks]),
    create: vi.fn(async (task: CronTaskInput) => {
      // The stored name differs from the requested one, so the lookup must strip the suffix to
      // find the task.
      const name = task.name + CLOUD_EVERYDAY_NAME_SUFFIX;
      const created: CronTask = { ...twin, ...task, name, scope: 'cloud-pc', id: `new-${tasks.length}` };
      tasks.push(created);
      // The length is 2 only after the first creation. A second one would succeed and show up as a
      // third task.
      if (tasks.length === 2) throw new ZarnError('没有回应', code);
      return created;
    }),
    update: vi.fn(async (id: string, patch: object) =>
      Object.assign(
        tasks.find((task) => task.id === id)!,
        patch,
      ),
    ),
  };
  return { cron, tasks, create: taskCreator(cron, [twin]) };
}

test.each(['FRAMEWORK_RPC_TIMEOUT', 'FRAMEWORK_CRON_QUERY_TIMEOUT', 'FRAMEWORK_DISCONNECTED'])(
  'a task that was created despite %s counts as saved',
  async (code) => {
    const { create, tasks } = setUp(code);
    expect(await create(input)).toMatchObject({ id: 'new-1' });
    expect(tasks).toHaveLength(2);
  },
);

test('a retry changes the task that the first attempt created', async () => {
  const { cron, create, tasks } = setUp('FRAMEWORK_CRON_QUERY_TIMEOUT');
  // Makes the lookup right after the failed creation fail too, so the first attempt stays
  // unconfirmed. The retry must then search by the old name, not by the new one.
  cron.list.mockRejectedValueOnce(new Error('没有回应'));
  await expect(create(input)).rejects.toThrow('任务可能已经创建');
  await create({ ...input, name: '早报' });
  expect(tasks.map(({ id, name }) => `${id} ${name}`)).toEqual(['old 晨报', 'new-1 早报']);
});

test('a task that exists although it was refused, as on a full disk, is found by a retry', async () => {
  const { cron, create, tasks } = setUp('FRAMEWORK_CRON_RPC_FAILED');
  await expect(create(input)).rejects.toThrow('没有回应');
  // This code doesn't count as a lost response, so the list is read only when the user tries
  // again.
  expect(cron.list).not.toHaveBeenCalled();
  expect(await create(input)).toMatchObject({ id: 'new-1' });
  expect(tasks).toHaveLength(2);
});
