/*
 * Tests the wait for a proxy script with fake timers. The mocked helper echoes its input, so
 * ending that input with a text makes the text the found address. The module keeps its state
 * between the tests, so their order matters.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { detectedProxyScript } from './detected-script.ts';

const helpers: ChildProcessWithoutNullStreams[] = [];
let network = 'home';

vi.mock('./start-helper.ts', () => ({
  startHelper() {
    // Goes on looking until the test tells it what to find.
    const helper = spawn(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)']);
    helpers.push(helper);
    return helper;
  },
}));
vi.mock('node:os', async (original) => ({ ...(await original<object>()), networkInterfaces: () => network }));

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => {
  vi.useRealTimers();
  for (const helper of helpers.splice(0)) helper.kill();
});

test('a search that finds no proxy script delays the requests only once', async () => {
  const first = detectedProxyScript();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toBeUndefined();
  expect(await detectedProxyScript()).toBeUndefined();
  // The second call met the same network and started no search.
  expect(helpers).toHaveLength(1);
});

test('after a change of the network, requests wait longer if the former one had a script', async () => {
  const script = 'http://wpad.corp.test/wpad.dat';
  // The first network follows one without a script, so the wait is 1000 ms. The second follows one
  // with a script and gets 5000 ms, so an answer after 4000 ms still counts.
  for (const [name, searchMs] of [
    ['office', 0],
    ['office, by cable', 4000],
  ] as const) {
    network = name;
    const found = detectedProxyScript();
    await vi.advanceTimersByTimeAsync(searchMs);
    helpers.at(-1)!.stdin.end(script);
    expect(await found).toBe(script);
  }
});
