import { expect, test } from 'vitest';
import { DueJobs } from './due-jobs.ts';
import { type GatewayCronJobRow, claimDesktopCronJob, desktopCronUnparkPatch, mapGatewayCronJob } from './job-rows.ts';

test('reports each due job once a minute, whatever goes wrong with the others', async () => {
  const job = (id: string, fields = {}): GatewayCronJobRow => ({ id, cron_expr: '* * * * *', ...fields });
  const jobs = [job('zone', { timezone: 'Nowhere/Land' }), job('fails'), job('off', { enabled: false }), job('due')];
  const log: string[] = [];
  const due = new DueJobs({
    list: async () => jobs,
    async onDue({ id }) {
      if (id === 'fails') throw new Error('busy');
      log.push(id);
    },
    onError: (_, failed) => log.push(`${failed?.id}!`),
  });
  for (const now of [0, 15_000, 60_000]) await due.tick(now);
  expect(log).toEqual(['zone!', 'fails!', 'due', 'zone!', 'zone!', 'fails!', 'due']);
});

test('with a lead, a job is reported once before its minute begins', async () => {
  const fired: string[] = [];
  const due = new DueJobs({
    list: async () => [{ id: 'hourly', cron_expr: '0 * * * *', timezone: 'UTC' }],
    onDue: async ({ id }) => void fired.push(id),
    onError: () => undefined,
    leadMs: 20_000,
  });
  const hour = 3_600_000;
  for (const [now, times] of [
    [hour - 21_000, 0],
    [hour - 20_000, 1],
    [hour - 5000, 1],
    [hour + 10_000, 1],
  ] as const) {
    await due.tick(now);
    expect(fired).toHaveLength(times);
  }
});

test('a parked job keeps its schedule and can be handed back', () => {
  const { row, meta } = claimDesktopCronJob({ id: 'j', cron_expr: '0 9 1 * *', targets: 'web' });
  expect(row.cron_expr).not.toBe('0 9 1 * *');
  expect(claimDesktopCronJob(row, meta).changed).toBe(false);
  expect(mapGatewayCronJob(row, meta).schedule).toMatchObject({ expr: '0 9 1 * *' });
  expect(desktopCronUnparkPatch(row, meta)).toEqual({ cron_expr: '0 9 1 * *', targets: 'web' });
  expect(desktopCronUnparkPatch(row)).toBeUndefined();
});
