/*
 * Checks that a silent drive holds up neither other file access nor more than one call of a check
 * at a time. The first test mounts such a drive, so it runs only where `canMount` allows that. The
 * second needs no mount: its check hangs on a promise that the test resolves later.
 */
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { delay } from '#shared/lib/async';
import { canMount, mountSilentDrive } from '../testing/index.ts';
import { checkOnDrive, isDriveAnswering, isWaitingForDrive, requireDrive } from './drive-checks.ts';

let dir: string;
beforeEach(async () => (dir = await mkdtemp(join(tmpdir(), 'drive '))));
afterEach(() => rm(dir, { recursive: true }));

test.runIf(canMount())('a drive that does not answer holds up no other file access', async () => {
  const unmount = mountSilentDrive(dir);
  try {
    // Eight is more than Node's four file threads, so the read below would hang if each check made
    // its own call.
    const paths = Array.from({ length: 8 }, (_, index) => join(dir, `project-${index}`));
    const waiting = paths.map((path) => checkOnDrive(path, () => stat(path)));
    expect(await readFile('/proc/self/comm', 'utf8')).not.toBe('');
    expect(await checkOnDrive(tmpdir(), () => stat(tmpdir()))).toBeDefined();
    for (const check of await Promise.allSettled(waiting)) expect(check).toMatchObject({ status: 'rejected' });

    // The answer from the checks above still holds. Asking anew would take 2000 ms and lose to the
    // delay.
    expect(await Promise.race([isDriveAnswering(paths[0]!), delay(500)])).toBe(false);
    expect([isWaitingForDrive(dir), isWaitingForDrive(tmpdir())]).toEqual([true, false]);
    // The ten seconds count from the first question, so this waits only for what is left of them.
    await expect(requireDrive(paths[0]!)).rejects.toMatchObject({ code: 'TIMEOUT' });
  } finally {
    unmount();
  }
  await expect.poll(() => isDriveAnswering(dir)).toBe(true);
});

test('a linked folder that does not answer gets one call at a time, and later calls are dropped', async () => {
  const started: string[] = [];
  let answer = () => {};
  const hanging = new Promise<void>((resolve) => (answer = resolve));
  const check = (name: string) =>
    checkOnDrive(`/projects/${name}`, async () => void (started.push(name), await hanging), 200);
  const results = await Promise.allSettled(['a', 'b', 'c'].map(check));
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  expect(started).toEqual(['a']);
  answer();
  // "b" and "c" get their turn before "d", but their time was up, so they end without being
  // started.
  expect(await checkOnDrive('/projects/d', async () => 'there')).toBe('there');
  expect(started).toEqual(['a']);
});
