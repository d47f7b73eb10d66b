import { beforeEach, expect, test } from 'vitest';
import type { OperationReport } from '#shared/files/office-messages';
import { createOfficeTools } from '#shell/platform/create-office';
import type { Command } from '#shell/platform/office';
import { ProcessRunner } from './process-runner.ts';
import { Reporter } from './reporter.ts';

const node = (script: string): Command => [process.execPath, ['-e', script]];
const HANG = node('setInterval(() => {}, 1000)');
const tools = createOfficeTools();
let reports: OperationReport[];
const reporter = new Reporter((reply) => reply.type === 'operation' && reports.push(reply));
const states = () => reports.map(({ state }) => state).join(' ');

beforeEach(() => void (reports = []));

test('runs children one after another, whatever happens to each', async () => {
  const runner = new ProcessRunner(tools, reporter);
  const runs = await Promise.allSettled([
    runner.runOfficeProcess(['no-such-converter', []]),
    runner.runOfficeProcess(HANG, { signal: AbortSignal.abort() }),
    runner.runOfficeProcess(node('console.log("好"); process.exitCode = 3')),
  ]);
  expect(runs).toMatchObject([
    { reason: { code: 'ENOENT' } },
    { status: 'rejected' },
    { value: { code: 3, stdout: '好\n' } },
  ]);
  expect(states()).toBe('start end start pid end');
});

test('a child that exceeds its time limit is gone when the run rejects', async () => {
  const run = new ProcessRunner(tools, reporter).runOfficeProcess(HANG, { timeoutMs: 1 });
  await expect(run).rejects.toThrow(' 执行超时，进程已退出');
  expect(tools.isAlive(reports[1]!.pid!)).toBe(false);
});

test('reports a child as unconfirmed when the kill command fails, and its later exit too', async () => {
  const failing = { childrenLeadGroups: false, treeKiller: { command: () => node('process.exit(5)') } };
  const run = new ProcessRunner(failing, reporter).runOfficeProcess(HANG, { timeoutMs: 1 });
  await expect.poll(states, { timeout: 30_000 }).toContain('unconfirmed');
  process.kill(reports[1]!.pid!);
  await expect(run).rejects.toThrow('Command failed');
  expect(reports.findLast(({ id }) => id === reports[0]!.id)?.state).toBe('end');
});
