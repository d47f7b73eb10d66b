import { expect, test } from 'vitest';
import { spawnRunner } from './runner.ts';
import { createTestService } from './testing/service.ts';

const START_CHILD = `console.error(require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit' }).pid + '');`;

function runScript(script: string, timeoutMs: number, env?: NodeJS.ProcessEnv) {
  const { platform } = createTestService();
  return { platform, result: spawnRunner(platform)(process.execPath, ['-e', script], { timeoutMs, env }) };
}

test.each([
  ['hangs', '', 5000],
  ['floods its output', `(function flood() { process.stdout.write('x'.repeat(65536), flood); })()`, 600_000],
])('a tool that %s is ended with its children', async (_what, script, timeoutMs) => {
  const { platform, result } = runScript(START_CHILD + script, timeoutMs);
  const { code, stderr } = await result;
  expect(code).toBeNull();
  expect(Number(stderr)).toBeGreaterThan(0);
  await expect.poll(() => platform.isAlive(Number(stderr))).toBe(false);
});

test('a browser that holds the output open does not keep the run from ending', async () => {
  const { platform, result } = runScript(`${START_CHILD} process.exit(0)`, 600_000);
  const { code, stderr } = await result;
  await platform.killTree(Number(stderr));
  expect(code).toBe(0);
});

test("a tool gets the environment without the drive's secret", async () => {
  const env = { ...process.env, CLOUD_DRIVE_CLIENT_SECRET: 'secret', KEPT: 'kept' };
  const { result } = runScript('console.log(process.env.CLOUD_DRIVE_CLIENT_SECRET, process.env.KEPT)', 50_000, env);
  expect((await result).stdout).toMatch(/undefined.* kept/);
});
