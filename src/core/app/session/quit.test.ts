import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { runQuitSteps } from './quit.ts';
import { watchUncaughtErrors } from './uncaught.ts';

test('quitting continues after a step that hangs or fails', async () => {
  const last = vi.fn(async () => {});
  const hanging = { run: () => new Promise<void>(() => {}), timeoutMs: 10 };
  await runQuitSteps([hanging, { run: () => Promise.reject(new Error('failed')) }, { run: last }], { warn() {} });
  expect(last).toHaveBeenCalled();
});

test('an unhandled rejection is only logged, and an uncaught exception ends the run', async () => {
  const log = { error: vi.fn() };
  const source = new EventEmitter();
  const crashed = watchUncaughtErrors(log, source);
  source.emit('unhandledRejection', new Error('rejected'));
  source.emit('uncaughtException', new Error('thrown'));
  await expect(crashed).rejects.toThrow('thrown');
  expect(log.error.mock.calls).toEqual([[expect.stringContaining('rejected')], [expect.stringContaining('thrown')]]);
});
