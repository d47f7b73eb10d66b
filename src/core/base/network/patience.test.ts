/*
 * Sends five calls through one `Patience` under fake timers and records how long the caller waited
 * for each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { Patience } from './patience.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('only the first call waits for a service that hangs, until it has replied again', async () => {
  const patience = new Patience();
  const waits: number[] = [];
  for (const replyMs of [20, Infinity, Infinity, 900, 900]) {
    const start = Date.now();
    const reply = new Promise<void>((resolve) => void (replyMs < Infinity && setTimeout(resolve, replyMs)));
    const call = patience.wait(withTimeout(reply, 5000, throwTimeout('late'))).catch(() => undefined);
    // Going past the 5000 ms timeout settles the call itself, so its outcome counts before the
    // next one starts.
    await Promise.all([call.then(() => waits.push(Date.now() - start)), vi.advanceTimersByTimeAsync(6000)]);
  }
  // The fourth reply comes at 900 ms, after its wait was cut at 500, and restores the full wait
  // for the fifth.
  expect(waits).toEqual([20, 5000, 500, 500, 900]);
});
