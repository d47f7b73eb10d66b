import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPlatform } from './create.ts';
import { ignoringRepeats } from './repeats.ts';

test('a double-click opens a target once, and a later click opens it again', async () => {
  vi.useFakeTimers();
  const opened: string[] = [];
  const open = ignoringRepeats(async (target) => void opened.push(target));
  for (const [target, pause] of [
    ['a', 200],
    ['a', 900],
    ['a', 100],
    ['b', 100],
    ['b', 1100],
    ['b', 0],
  ] as const) {
    await open(target);
    vi.advanceTimersByTime(pause);
  }
  vi.useRealTimers();
  expect(opened).toEqual(['a', 'b', 'b']);
});

test.runIf(process.platform === 'linux')('a double-click opens one file, one folder and one page', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'repeats-'));
  vi.stubEnv('PATH', `${dir}${delimiter}${process.env.PATH}`);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(dir, { recursive: true });
  });
  await writeFile(join(dir, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${dir}/opened\n`);
  await chmod(join(dir, 'xdg-open'), 0o755);

  const platform = createPlatform({ dataDir: dir });
  const file = join(dir, '报告', 'a.pdf');
  for (const open of [platform.openPath, platform.showInFolder]) await Promise.all([open(file), open(file)]);
  await Promise.all([1, 2].map(() => platform.openExternal('https://example.com/pay')));
  const opened = (await readFile(join(dir, 'opened'), 'utf8')).trim().split('\n');
  expect(opened).toEqual([file, join(dir, '报告'), 'https://example.com/pay']);
});
