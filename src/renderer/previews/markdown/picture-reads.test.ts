import { expect, onTestFinished, test, vi } from 'vitest';
import { delay } from '#shared/lib/async';
import { PictureReads } from './picture-reads.ts';

test('pictures are read one by one, but do not wait for a drive that does not answer', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const reads = new PictureReads();
  const begun: string[] = [];
  const read = (name: string, reading: () => Promise<unknown>) =>
    reads.run(() => {
      begun.push(name);
      return reading();
    });
  const results = Promise.allSettled([
    read('slow', () => delay(600)),
    read('failed', () => Promise.reject(new Error('gone'))),
    read('silent', () => delay(10_000)),
    read('last', () => Promise.resolve()),
  ]);
  await vi.advanceTimersByTimeAsync(500);
  expect(begun).toEqual(['slow']);
  await vi.advanceTimersByTimeAsync(500);
  expect(begun).toEqual(['slow', 'failed', 'silent']);
  await vi.advanceTimersByTimeAsync(1000);
  expect(begun).toContain('last');
  await vi.advanceTimersByTimeAsync(10_000);
  expect((await results).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
});
