/*
 * Runs the renewal service on fake timers from 22:00, with a stub locker that records the time of
 * each check.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CredentialRenewalService } from './credential-renewal.ts';

const HOUR_MS = 3600_000;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2025, 0, 10, 22, 0, 0) });
});
afterEach(() => void vi.useRealTimers());

test('checks shortly after startup, at midnight and on resume, one check at a time', async () => {
  const checks: string[] = [];
  let finish = () => {};
  let isSlow = false;
  const locker = {
    getRemainingMs: () => 48 * HOUR_MS,
    async renewIfNeeded() {
      checks.push(new Date().toTimeString().slice(0, 5));
      if (isSlow) await new Promise<void>((resolve) => (finish = resolve));
      return 'credential';
    },
  };
  const lines: string[] = [];
  const write = (line: string) => void lines.push(line);
  const log = { info: write, warn: write, error: write, writeAudit: () => {} };
  const renewal = new CredentialRenewalService({ locker, log });
  renewal.start();
  // A second start must not add another timer, or the checks below would come in pairs.
  renewal.start();

  await vi.advanceTimersByTimeAsync(30_000);
  expect(checks).toEqual(['22:00']);
  await vi.advanceTimersByTimeAsync(3 * HOUR_MS);
  expect(checks).toEqual(['22:00', '00:00']);
  expect(lines.at(-1)).toBe('[credential-renewal] (midnight) 检查完成：剩余 48.0 小时，无需续期');

  isSlow = true;
  // Moving the clock ahead looks like waking from sleep. The 9:30 check hangs, so the one at 10:30
  // is skipped and the total is three, not four.
  for (const hour of [9, 10]) {
    vi.setSystemTime(new Date(2025, 0, 11, hour, 30, 0));
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(checks).toHaveLength(3);
  finish();
  // The hanging check only continues after this call, and must not schedule another one.
  renewal.stop();
  await vi.advanceTimersByTimeAsync(48 * HOUR_MS);
  expect(checks).toHaveLength(3);
  expect(vi.getTimerCount()).toBe(0);
});
