import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPlatform } from '#shell';
import { installTestAgent } from '../testing/agent.ts';
import { verifyExeIntegrity } from './integrity.ts';
import { sweepLeftovers } from './leftovers.ts';
import { SupervisedChild } from './supervised-child.ts';

let root: string;
let lines: string[];
const logLine = (line: string) => void lines.push(line);
const log = { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} };

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'child-'));
  lines = [];
});

afterEach(async () => {
  vi.useRealTimers();
  await rm(root, { recursive: true, force: true });
});

function superviseScript(code: string, onExit = () => {}): SupervisedChild {
  const env = { PATH: process.env.PATH! };
  const launch = async () => ({ command: process.execPath, args: ['-e', code], env, cwd: root, secrets: {} });
  return new SupervisedChild({ role: 'gateway', log, platform: createPlatform({ dataDir: root }), launch, onExit });
}

test('backs off longer after each quick exit, and resets once a child has run for a minute', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  let exited = () => {};
  const child = superviseScript('process.stdin.resume()', () => exited());
  const waits: number[] = [];
  const crashLooping: boolean[] = [];
  for (const seconds of [2, 2, 2, 2, 2, 2, 2, 60]) {
    await child.start(new AbortController().signal);
    vi.advanceTimersByTime(seconds * 1000);
    const exit = new Promise<void>((resolve) => (exited = resolve));
    child.child!.kill();
    await exit;
    waits.push(child.msUntilStartable() / 1000);
    crashLooping.push(child.isCrashLooping);
  }
  expect(waits).toEqual([0, 5, 10, 20, 40, 60, 60, 0]);
  expect(crashLooping).toEqual([false, false, true, true, true, true, true, false]);
  expect(lines.filter((line) => line.includes('rezuvevoviz_exe_error.log'))).toHaveLength(1);
});

test('kills the descendants of a child that exited', async () => {
  const child = superviseScript(`
    const tool = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
    require('fs').writeFileSync('tool', String(tool.pid));
  `);
  await child.start(new AbortController().signal);
  const pid = await vi.waitFor(async () => {
    const written = Number(await readFile(join(root, 'tool'), 'utf8'));
    expect(written).toBeGreaterThan(0);
    return written;
  });
  child.child!.kill('SIGKILL');
  await vi.waitFor(() => expect(createPlatform().isAlive(pid)).toBe(false));
});

test('rejects when the program cannot be started', async () => {
  const launch = async () => ({ command: join(root, 'missing'), args: [], env: {}, secrets: {} });
  const child = new SupervisedChild({ role: 'agent', log, platform: createPlatform(), launch, onExit: () => {} });
  await expect(child.start(new AbortController().signal)).rejects.toThrow('ENOENT');
  expect(child.child).toBeUndefined();
});

test.runIf(process.platform === 'linux')('the sweep kills only processes orphaned by an earlier core', async () => {
  const platform = createPlatform({ dataDir: root });
  const program = await installTestAgent(join(root, 'resources'), platform);
  const own = spawn(program, ['--desktop-run-agent'], { cwd: root });
  const shell = spawn('sh', ['-c', '"$0" --stay </dev/null >/dev/null 2>&1 & echo $!', program], { cwd: root });
  const [output] = (await once(shell.stdout, 'data')) as [Buffer];
  const orphan = Number(output.toString());
  if (shell.exitCode === null) await once(shell, 'exit');
  await vi.waitFor(async () => {
    const pids = (await platform.listProcesses(basename(program))).map(({ pid }) => pid);
    expect(pids).toEqual(expect.arrayContaining([own.pid, orphan]));
  });

  await sweepLeftovers({ resourcesDir: join(root, 'resources'), platform }, platform, log);
  expect([platform.isAlive(orphan), platform.isAlive(own.pid!)]).toEqual([false, true]);
  own.kill();
});

test.each([
  ['an uppercase digest', (digest: string) => ` ${digest.toUpperCase()}\n`, undefined],
  ['another digest', () => '0'.repeat(64), 'SHA-256 不匹配'],
  ['the sha256sum output format', (digest: string) => `${digest}  program`, '格式非法'],
  ['no checksum', () => undefined, undefined],
] as const)('integrity check with %s', async (_name, checksum, failure) => {
  const program = join(root, 'program');
  await writeFile(program, 'abc');
  const text = checksum('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  if (text) await writeFile(`${program}.sha256`, text);
  const verified = verifyExeIntegrity(program, log);
  await (failure ? expect(verified).rejects.toThrow(failure) : verified);
});
