import { getEventListeners } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SerialQueue, delay, throwTimeout, withTimeout } from './async.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const timeout = throwTimeout('too slow');
const failure = new Error('failed');
const never = () => new Promise<never>(() => {});

test.each([
  ['resolves', async () => 'done', timeout, { value: 'done' }],
  ['rejects', () => Promise.reject(failure), timeout, { reason: failure }],
  ['times out with a fallback', never, () => 'fallback', { value: 'fallback' }],
  ['times out with an error', never, timeout, { reason: { code: 'TIMEOUT', message: 'too slow' } }],
])('withTimeout %s and leaves no timer or abort listener', async (_case, work, onTimeout, outcome) => {
  const { signal } = new AbortController();
  const settled = Promise.allSettled([withTimeout(work, 100, onTimeout, signal)]);
  expect(getEventListeners(signal, 'abort')).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(work === never ? 100 : 0);
  expect(await settled).toMatchObject([outcome]);
  expect(getEventListeners(signal, 'abort')).toEqual([]);
  expect(vi.getTimerCount()).toBe(0);
});

test('a timeout aborts the work, whose abort error does not replace the fallback', async () => {
  const work = vi.fn((signal: AbortSignal) => delay(1000, signal));
  const result = withTimeout(work, 100, () => 'fallback');
  await vi.advanceTimersByTimeAsync(100);
  expect(await result).toBe('fallback');
  expect(work.mock.calls[0]![0].aborted).toBe(true);
});

test('cancellation aborts running work and prevents later work from starting', async () => {
  const controller = new AbortController();
  const work = vi.fn((_signal: AbortSignal) => never());
  const result = withTimeout(work, 100, timeout, controller.signal);
  controller.abort(failure);
  await expect(result).rejects.toBe(failure);
  expect(work.mock.calls[0]![0].reason).toBe(failure);

  await expect(withTimeout(work, 100, timeout, controller.signal)).rejects.toBe(failure);
  expect(work).toHaveBeenCalledOnce();
  expect(vi.getTimerCount()).toBe(0);
});

test('an operation that hangs holds up a queue only for the length of its turn', async () => {
  const queue = new SerialQueue();
  const [settle, next] = [vi.fn(), vi.fn(async () => undefined)];
  void queue.run(() => delay(500), 100).then(settle);
  void queue.run(next, 100);
  await vi.advanceTimersByTimeAsync(99);
  expect(next).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(next).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(400);
  expect(settle).toHaveBeenCalled();
});
