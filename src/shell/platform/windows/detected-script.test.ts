import { type ChildProcess, spawn } from 'node:child_process';
import { afterEach, expect, test, vi } from 'vitest';
import { detectedProxyScript } from './detected-script.ts';

const helpers: ChildProcess[] = [];

vi.mock('./start-helper.ts', () => ({
  startHelper() {
    // Goes on looking until it is ended.
    const helper = spawn(process.execPath, ['-e', 'process.stdin.resume()']);
    helpers.push(helper);
    return helper;
  },
}));

afterEach(() => {
  vi.useRealTimers();
  for (const helper of helpers) helper.kill();
});

test('a search that finds no proxy script delays the requests only once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const first = detectedProxyScript();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toBeUndefined();
  expect(await detectedProxyScript()).toBeUndefined();
  expect(helpers).toHaveLength(1);
});
