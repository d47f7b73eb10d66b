import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix, win32 } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPlatform } from '#shell';
import { FolderRules } from '../paths.ts';
import { createOutputDecoder } from './output-decoder.ts';
import { PacedOutput } from './paced-output.ts';
import { buildTerminalEnv, mergePathEntries } from './terminal-env.ts';
import { WorkspaceTerminal } from './workspace-terminal.ts';

const platform = createPlatform();
let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'terminal-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.doUnmock('@lydell/node-pty');
  return rm(folder, { recursive: true, force: true });
});

/** Opens a terminal and collects its output and exit code. */
async function open(terminals: WorkspaceTerminal) {
  let text = '';
  let exitCode: number | undefined;
  const hooks = {
    onData: (_id: string, data: string) => void (text += data),
    onExit: (_id: string, code: number) => void (exitCode = code),
  };
  const terminal = await terminals.open(folder, hooks);
  return { ...terminal, text: () => text, exitCode: () => exitCode };
}

test('keeps only the first occurrence of each folder in PATH', () => {
  const merge = (path: typeof win32, ...sources: string[]) => mergePathEntries(new FolderRules(path), sources);
  const stored = 'C:\\Windows;"C:\\Program Files\\Git\\cmd"; ';
  expect(merge(win32, stored, 'c:\\windows\\;D:\\x', 'C:\\PROGRAM FILES\\GIT\\CMD', '', 'D:\\aliases')).toBe(
    'C:\\Windows;C:\\Program Files\\Git\\cmd;D:\\x;D:\\aliases',
  );
  expect(merge(posix, '/opt/a:/opt/A', '/opt/a/')).toBe('/opt/a:/opt/A');
});

test('adds the provided tools and aliases to a single PATH variable', async ({ skip }) => {
  skip(process.platform !== 'linux');
  vi.stubEnv('Path', '/elsewhere');
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, folder);
  await mkdir(join(folder, 'node'));
  const aliases = { 'ls.cmd': '@echo off\r\ndir %*\r\n' };
  const system = { path: posix, terminal: { ...platform.terminal, aliases, wellKnownToolDirs: ['/no/such/folder'] } };
  const build = () => buildTerminalEnv('/work', system, [join(folder, 'node'), join(folder, 'gone')]);
  const aliasDir = join(folder, 'zarn-desktop-term-aliases');

  const env = await build();
  expect(env.PATH!.endsWith(`:${join(folder, 'node')}:${aliasDir}`)).toBe(true);
  expect(env).toMatchObject({ TERM: 'dumb', GIT_PAGER: 'cat', ZARN_TERMINAL_CWD: '/work', HOME: process.env.HOME });
  expect(env).not.toHaveProperty('Path');

  await writeFile(join(aliasDir, 'ls.cmd'), 'format c:');
  await build();
  expect(await readFile(join(aliasDir, 'ls.cmd'), 'utf8')).toBe(aliases['ls.cmd']);
});

test('decodes characters split across chunks, and both encodings', () => {
  const read = (bytes: Buffer, size: number) => {
    const decode = createOutputDecoder();
    let text = '';
    for (let start = 0; start < bytes.length; start += size) text += decode(bytes.subarray(start, start + size));
    return text;
  };
  for (const size of [1, 2, 3, 5, 100]) expect(read(Buffer.from('目录 ok é 😀\n'), size)).toBe('目录 ok é 😀\n');
  expect(read(Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0d, 0x0a]), 100)).toBe('你好\r\n');
  expect(read(Buffer.from([0xbc, 0xcc, 0xd0, 0xf8]), 100)).toBe('继续');
});

test('batches output and pauses a program that prints too fast', () => {
  vi.useFakeTimers();
  const source = { pause: vi.fn(), resume: vi.fn() };
  const seen: string[] = [];
  const output = new PacedOutput(source, (text) => seen.push(text));
  output.push('a');
  output.push('b');
  output.push('c');
  expect(seen).toEqual(['a']);
  output.push('d'.repeat(100_000));
  expect(source.pause).toHaveBeenCalledOnce();
  source.resume.mockClear();
  vi.advanceTimersByTime(20);
  expect(seen.map((text) => text.length)).toEqual([1, 100_002]);
  expect(source.resume).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('opens only in existing folders and rejects writes after closing', async () => {
  const terminals = new WorkspaceTerminal({ platform, getProvidedDirs: () => [] });
  const hooks = { onData: () => {}, onExit: () => {} };
  await writeFile(join(folder, 'file'), '');
  await expect(terminals.open('  ', hooks)).rejects.toThrow('工作空间路径无效');
  await expect(terminals.open(join(folder, 'file'), hooks)).rejects.toThrow('工作空间目录不存在');

  const terminal = await open(terminals);
  await vi.waitFor(() => expect(terminals.isBusy(terminal.id)).toBe(false));
  terminals.write(terminal.id, 'exit 7\r\n');
  await vi.waitFor(() => expect(terminal.exitCode()).toBe(7));
  expect(() => terminals.write(terminal.id, 'x')).toThrow('终端已关闭');
  await terminals.close(terminal.id);

  const late = open(terminals);
  await terminals.closeAll();
  await expect(late).rejects.toThrow('终端已关闭');
});

test('works in the path that the platform gives to the folder, and gives it back at the end', async () => {
  const release = vi.fn();
  const path = join(folder, 'mounted');
  await mkdir(path);
  const terminal = { ...platform.terminal, mountFolder: async () => ({ path, release }) };
  const terminals = new WorkspaceTerminal({ platform: { ...platform, terminal }, getProvidedDirs: () => [] });
  const shell = await open(terminals);
  expect(shell.cwd).toBe(folder);
  terminals.write(shell.id, process.platform === 'win32' ? 'cd\r\n' : 'pwd\n');
  await vi.waitFor(() => expect(shell.text()).toContain(path));
  expect(release).not.toHaveBeenCalled();
  await terminals.close(shell.id);
  await vi.waitFor(() => expect(release).toHaveBeenCalledOnce());
});

test('falls back to pipes when pseudo-terminals are unavailable', async ({ skip }) => {
  skip(process.platform !== 'linux');
  vi.doMock('@lydell/node-pty', () => {
    throw new Error('native module missing');
  });
  const interrupted: number[] = [];
  const terminal = { ...platform.terminal, interruptProcessChildren: (pid: number) => void interrupted.push(pid) };
  const terminals = new WorkspaceTerminal({ platform: { ...platform, terminal }, getProvidedDirs: () => [] });
  const shell = await open(terminals);
  expect(shell.pty).toBe(false);
  // A lone Ctrl-C interrupts the running command and must not reach the shell's stdin.
  terminals.write(shell.id, '\x03');
  terminals.write(shell.id, 'echo 在 $((1+1)); echo bad >&2; exit 3\n');
  await vi.waitFor(() => expect(shell.exitCode()).toBe(3));
  expect(shell.text().split('\n').sort()).toEqual(['', 'bad', '在 2']);
  expect(interrupted).toHaveLength(1);
});

test('a pseudo-terminal passes Ctrl-C on to the running command', async ({ skip }) => {
  skip(process.platform !== 'linux');
  const interruptProcessChildren = vi.fn();
  const terminal = { ...platform.terminal, interruptProcessChildren };
  const terminals = new WorkspaceTerminal({ platform: { ...platform, terminal }, getProvidedDirs: () => [] });
  const shell = await open(terminals);
  expect(shell.pty).toBe(true);
  terminals.write(shell.id, 'echo "<$TERM>"\n');
  await vi.waitFor(() => expect(shell.text()).toContain('<xterm-256color>'));
  // One process group: the shell itself could miss the key between two commands.
  const script = 'trap "exit 5" INT; echo rea""dy; while :; do sleep 0.1; done';
  terminals.write(shell.id, `sh -c '${script}'; exit $?\n`);
  await vi.waitFor(() => expect(shell.text()).toContain('ready'));
  expect(terminals.isBusy(shell.id)).toBe(true);
  terminals.write(shell.id, '\x03');
  await vi.waitFor(() => expect(shell.exitCode()).toBe(5));
  expect(interruptProcessChildren).not.toHaveBeenCalled();
});
