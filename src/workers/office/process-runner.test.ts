import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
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

test('reports a child as unconfirmed when it survives the kill, and its later exit too', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const failing = { childrenLeadGroups: false, killTree: async () => {} };
  const run = new ProcessRunner(failing, reporter).runOfficeProcess(HANG, { timeoutMs: 1 });
  await vi.advanceTimersByTimeAsync(5001);
  expect(states()).toContain('unconfirmed');
  process.kill(reports[1]!.pid!);
  await expect(run).rejects.toThrow('执行超时');
  expect(reports.findLast(({ id }) => id === reports[0]!.id)?.state).toBe('end');
});
