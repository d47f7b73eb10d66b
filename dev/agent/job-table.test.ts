/*
 * Uses a fake clock and a temporary folder to check that switching a job on again plans its next
 * run from the present.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { JobTable } from './job-table.ts';

test('a daily job that is switched on again waits for its next time', () => {
  const folder = mkdtempSync(join(tmpdir(), 'jobs-'));
  vi.useFakeTimers({ now: Date.parse('2026-03-02T08:00:00Z') });
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const table = new JobTable(folder);
  const job = table.create({ cron_expr: '0 9 * * *', timezone: 'UTC' });
  table.update(job, { enabled: false });
  // By now the planned run on 2 March at 09:00 is past, and `next_run_at` would still hold it
  // without rescheduling.
  vi.setSystemTime(Date.parse('2026-03-04T15:00:00Z'));
  table.update(job, { enabled: true });
  expect(job.next_run_at).toBe(Date.parse('2026-03-05T09:00:00Z') / 1000);
});
