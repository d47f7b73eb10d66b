import { stat } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { throwTimeout, withTimeout } from './async.ts';

test('a time limit that passed while the process was frozen leaves time to read the answer', async () => {
  const reply = withTimeout(stat('.'), 50, throwTimeout('too late'));
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200);
  expect((await reply).isDirectory()).toBe(true);
});

test('a time limit also passes where every timer is late', async () => {
  let now = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 60_000));
  onTestFinished(() => clock.mockRestore());
  await expect(withTimeout(new Promise(() => {}), 10, throwTimeout('too late'))).rejects.toThrow('too late');
});
