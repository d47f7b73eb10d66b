/*
 * Creates day folders in a temporary directory, prunes them as of a fixed date and checks what is
 * left. The first tests call the age rule and a single pass directly. The last one drives the
 * scheduler with real timers and polls for the triggers it reports.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { delay } from '#shared/lib/async';
import { createLogRetentionScheduler, logDayAction, pruneExpiredLogDays } from './retention.ts';

const NOW = new Date('2024-03-10T04:00:00Z');

let logDir: string;
beforeEach(() => {
  logDir = mkdtempSync(join(tmpdir(), 'retention-'));
});
afterEach(() => rmSync(logDir, { recursive: true }));

function write(...files: string[]): void {
  for (const file of files) {
    mkdirSync(join(logDir, file, '..'), { recursive: true });
    writeFileSync(join(logDir, file), 'x');
  }
}
const left = (folder = '') => readdirSync(join(logDir, folder)).toSorted();
const options = () => ({ logDir, now: () => NOW });

// The limits are exclusive: 2024-03-04 is 6 days old and kept, 2024-03-03 is 7 and loses all but
// its audit files. 2023-12-12 is 89 days old, and at 90 the audit goes too. Names that aren't
// valid dates are left alone.
test.each([
  ['2024-03-11', 'keep'],
  ['2024-03-10', 'keep'],
  ['2024-03-04', 'keep'],
  ['2024-03-03', 'drop-non-audit'],
  ['2023-12-12', 'drop-non-audit'],
  ['2023-12-11', 'drop-all'],
  ['2024-3-1', 'keep'],
  ['2023-02-31', 'keep'],
  ['logs-old', 'keep'],
])('%s: %s', (day, action) => {
  expect(logDayAction(day, NOW)).toBe(action);
});

test('never removes audit files earlier than other logs', () => {
  // Retention is raised to at least one day, and audit retention to at least that. Both become 1
  // here, so yesterday is dropped completely.
  const days = { retentionDays: 0, auditRetentionDays: -3 };
  expect(['2024-03-10', '2024-03-09'].map((day) => logDayAction(day, NOW, days))).toEqual(['keep', 'drop-all']);
});

test('keeps only the audit files of an old day and removes a very old day completely', async () => {
  write('2024-03-10/main.log', 'readme.txt', 'logs-old/main.log');
  write('2024-03-02/main.log', '2024-03-02/audit.log', '2024-03-02/conversations/a.log');
  // Audit names are case-sensitive, so "Audit.log" is removed and its empty folder follows.
  write('2024-03-01/main.log', '2024-03-01/Audit.log', '2024-02-29/audit.old.log');
  write('2023-01-01/audit.log', '2023-01-01/conversations/a.log');
  // The target of a symlink must not be removed.
  symlinkSync(join(logDir, 'logs-old'), join(logDir, '2023-01-01/link'));

  const result = await pruneExpiredLogDays(options());
  expect(left()).toEqual(['2024-02-29', '2024-03-02', '2024-03-10', 'logs-old', 'readme.txt']);
  expect(left('2024-03-02')).toEqual(['audit.log']);
  expect(left('logs-old')).toEqual(['main.log']);
  // The entries are 3 from 2024-03-02, 2 from 2024-03-01 and 5 from 2023-01-01, counting
  // subfolders, the link and the last day's own folder. `removedDays` counts only days past the
  // audit limit, so 2024-03-01 isn't in it.
  expect(result).toMatchObject({ scannedDays: 4, removedDays: 1, removedEntries: 10, failedEntries: 0 });
  expect(result.purgedDayKeys.toSorted()).toEqual(['2023-01-01', '2024-03-01', '2024-03-02']);
});

test('counts a file that cannot be removed, removes the rest, and runs at most three removals at once', async () => {
  const files = Array.from({ length: 20 }, (_, i) => `2023-01-01/${i % 4}/${i}.log`);
  write(...files);
  let running = 0;
  let most = 0;
  const remove = async (path: string) => {
    running += 1;
    most = Math.max(most, running);
    await delay(1);
    running -= 1;
    if (/[\\/]7\.log$/.test(path)) throw new Error('in use');
    rmSync(path);
  };
  const result = await pruneExpiredLogDays({ ...options(), remove });
  // File 7 stays, so its folder "3" and the day folder aren't attempted. The other three folders
  // are removed.
  expect(result).toMatchObject({ removedDays: 0, removedEntries: 19 + 3, purgedDayKeys: ['2023-01-01'] });
  expect(left('2023-01-01/3')).toEqual(['7.log']);
  expect(most).toBe(3);
});

test('runs passes one at a time and none after dispose', async () => {
  const triggers: string[] = [];
  const scheduler = createLogRetentionScheduler({
    ...options(),
    startupDelayMs: 0,
    onResult(_result, trigger) {
      triggers.push(trigger);
      // The scheduler must swallow this, or the later passes wouldn't run.
      throw new Error('listener failed');
    },
  });
  scheduler.scheduleStartup();
  // The startup timer is still pending, so this only remembers the day and adds no pass.
  scheduler.notifyDayRollover(NOW);
  await expect.poll(() => triggers).toEqual(['startup']);

  write('2023-01-01/main.log');
  const tomorrow = new Date('2024-03-11T04:00:00Z');
  scheduler.notifyDayRollover(tomorrow);
  scheduler.notifyDayRollover(tomorrow);
  await expect.poll(() => triggers).toEqual(['startup', 'day-rollover']);
  expect(existsSync(join(logDir, '2023-01-01'))).toBe(false);

  write('2023-01-01/main.log');
  // The second call finds a pass running, queues another and resolves with an empty result, hence
  // the 0. The queued pass reports the second "manual".
  const [first, second] = await Promise.all([scheduler.runNow(), scheduler.runNow()]);
  expect([first.removedDays, second.removedDays]).toEqual([1, 0]);
  await expect.poll(() => triggers.slice(2)).toEqual(['manual', 'manual']);

  const last = scheduler.runNow();
  void scheduler.runNow();
  // The running pass still finishes and reports as the fifth trigger, but the queued one is
  // discarded.
  scheduler.dispose();
  await last;
  await delay(20);
  expect(triggers).toHaveLength(5);
});
