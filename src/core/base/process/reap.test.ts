/*
 * Checks which processes are ended at quit. The first two tests pass a made-up process list to
 * `quitReapVictimPids`, whose result depends just on that list and the scope. The other two call
 * `reapOwnedChildren` with a fake platform, to cover the names it searches for and the cleanup
 * that follows.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ReapScope, quitReapVictimPids, reapOwnedChildren } from './reap.ts';

const SELF = 100;
const scope: ReapScope = {
  kind: 'linux',
  selfPid: SELF,
  selfExe: '/app/node',
  dataDir: '/data/pelvoDevu',
  resourcesDir: '/app/resources',
};
/**
 * Joins the list in every table row and must be spared there. Process 200 counts as another core
 * because its path equals `selfExe`, and 201 is spared as its child although it runs from
 * `resourcesDir`.
 */
const otherInstance = [
  { pid: 200, ppid: 1, exe: '/app/node', cmd: 'node main.js' },
  { pid: 201, ppid: 200, exe: '/app/resources/rezuvevoviz', cmd: '' },
];

// A child of this run is taken whatever its name. Other entries must be agent work and also refer
// to one of the two folders. The server with `ppid` 201 is spared because its parents lead through
// 201 to 200, another core.
test.each([
  ['a child of this run', { ppid: SELF, exe: '/opt/rezuvevoviz' }, true],
  ['an executable in the data directory', { exe: '/data/pelvoDevu/rezuvevoviz' }, true],
  [
    'a command line that refers to the data directory',
    { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home "/data/pelvoDevu"' },
    true,
  ],
  ['the memory server of this installation', { exe: '/app/resources/ostrum_mcp_server' }, true],
  ['the memory server of another instance', { exe: '/app/resources/ostrum_mcp_server', ppid: 201 }, false],
  ['the agent in its Python form', { exe: '/app/resources/python', cmd: 'python a.py --desktop-run-agent' }, true],
  ['our pip install', { exe: '/data/pelvoDevu/python', cmd: 'python -m pip -q install x' }, true],
  ["the user's pip install", { exe: '/usr/bin/python', cmd: 'python -m pip install x' }, false],
  ['another Python program', { exe: '/data/pelvoDevu/python', cmd: 'python serve.py' }, false],
  ['our npm install', { exe: '/data/pelvoDevu/node', cmd: 'node npm-cli.js install' }, true],
  ["the user's npm install", { exe: '/usr/bin/node', cmd: 'node npm-cli.js install --cache npm-cache' }, false],
  ['another Node program', { exe: '/usr/bin/node', cmd: 'node editor.js /data/pelvoDevu' }, false],
  ['the same program from another build', { exe: '/data/pelvoDevuDebug/rezuvevoviz' }, false],
  ['the same program started by the user', { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home /home/u' }, false],
  ['this process', { pid: SELF, exe: '/data/pelvoDevu/rezuvevoviz' }, false],
  ['an invalid pid', { pid: 0, ppid: SELF }, false],
])('%s: %j', (_name, entry, reaped) => {
  // Parent 1 isn't in the list, so by default an entry is neither a child of this run nor below
  // another core.
  const full = { pid: 7, ppid: 1, exe: '', cmd: '', ...entry };
  expect(quitReapVictimPids([full, ...otherInstance], scope)).toEqual(reaped ? [full.pid] : []);
});

test('compares Windows paths ignoring case and slash direction', () => {
  const entry = { pid: 7, ppid: 1, exe: 'c:\\Users\\a\\PELVODEVU\\rezuvevoviz.exe', cmd: '' };
  expect(quitReapVictimPids([entry], { ...scope, kind: 'windows', dataDir: 'C:/users/a/pelvoDevu' })).toEqual([7]);
  // An empty folder must match nothing. Splitting by an empty string would give single characters,
  // and a slash in the path would then count as a reference.
  expect(quitReapVictimPids([entry], { ...scope, kind: 'windows', dataDir: '' })).toEqual([]);
});

test("ends the helpers that run in a release's own program", async () => {
  const program = '/app/PelvoDevu.exe';
  const { execPath } = process;
  // `reapOwnedChildren` adds the base name of `execPath` to its search, and the fake lists process
  // 7 only when asked for that name.
  process.execPath = program;
  onTestFinished(() => void (process.execPath = execPath));
  const killTree = vi.fn(async () => {});
  const platform = {
    kind: 'windows' as const,
    executable: (name: string) => `${name}.exe`,
    listProcesses: async (...names: string[]) =>
      names.includes('PelvoDevu.exe') ? [{ pid: 7, ppid: process.pid, exe: program, cmd: '' }] : [],
    killTree,
  };
  await reapOwnedChildren({
    platform,
    log: { info() {}, warn() {} },
    dataDir: '/data',
    resourcesDir: '/app/resources',
  });
  expect(killTree.mock.calls).toEqual([[7]]);
});

test('frees deleted files only in an installation', async () => {
  const log = { info: vi.fn(), warn: vi.fn() };
  const platform = {
    kind: 'windows' as const,
    executable: (name: string) => name,
    listProcesses: async () => [],
    killTree: async () => {},
    reapSoftdeleteHolders: async (root: string) => `ended in ${root}`,
  };
  await reapOwnedChildren({ platform, log, dataDir: '/data', resourcesDir: '/app/resources' });
  // The call above has no `installDir` and skips this cleanup, so the single logged line comes
  // from here.
  await reapOwnedChildren({ platform, log, dataDir: '/data', resourcesDir: '/app/resources', installDir: '/app' });
  expect(log.info.mock.calls).toEqual([['软删除占用清理: ended in /app']]);
});
