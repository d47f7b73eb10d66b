import { expect, test } from 'vitest';
import { cronMatchesMinute, nextCronFireAt } from '#shared/cron/cron-expression';
import { itemsOf } from '#shared/lib/fields';
import { fuzz } from '#shared/testing/fuzz';
import { mutatedJson, mutatedText } from '#shared/testing/mutate';
import { flattenQueryTimeListAns, mapCloudCronJob, mapCloudCronRun } from './protocol/cloud-records.ts';
import { cronExprToSchedule, toGatewayFiveFieldCron } from './schedules.ts';

const NOW = Date.UTC(2026, 0, 1);

fuzz(
  'cron expressions',
  mutatedText('*/15 9-18 * * MON-FRI', '0 30 8 1,15 * ?', '0 0 9 24 12 ? 2027', '0 */2 * * 1,3', '30 8 29 2 *'),
  (expression) => {
    nextCronFireAt(expression, 'Europe/Berlin', NOW, 40);
    cronMatchesMinute(expression, NOW, 'Europe/Berlin');
    toGatewayFiveFieldCron(expression);
    cronExprToSchedule({ expression });
  },
);

const run = { jobId: 'j', ts: NOW, runAtMs: NOW, durationMs: 5, status: 'ok', summary: '好' };
const schedules = [
  { kind: 'every', everyMs: 60_000 },
  { kind: 'at', at: '2026-02-01T09:00:00' },
  { kind: 'cron', expr: '0 9 24 12 *', tz: 'Asia/Shanghai' },
];
const jobs = schedules.map((schedule) => ({
  id: 'j',
  name: '报',
  schedule,
  createdAtMs: NOW,
  state: { nextRunAtMs: NOW },
}));

fuzz('cloud jobs and runs', mutatedJson({ jobs, runs: [{ day: [run, run] }] }), (reply) =>
  JSON.stringify([itemsOf(reply.jobs).map(mapCloudCronJob), flattenQueryTimeListAns(reply.runs).map(mapCloudCronRun)]),
);

test.each([
  ['a creation time beyond the calendar', { createdAtMs: 1e308 }],
  ['an object as its interval', { schedule: { kind: 'every', everyMs: { toString: 0 } } }],
])('a cloud job with %s is still listed', (_, members) => {
  expect(mapCloudCronJob({ ...jobs[2], ...members })?.id).toBe('j');
});

test('a run whose time is no number is sorted last', () => {
  expect(flattenQueryTimeListAns([{ day: [{ ts: { toString: 0 } }, run] }])[0]).toBe(run);
});
