import { expect, test } from 'vitest';
import { shouldReapOnQuit } from './reap.ts';

const SELF = 100;

test.each([
  ['a child of this run', { ppid: SELF, exe: '/opt/rezuvevoviz' }, true],
  ['an executable in the data directory', { exe: '/data/pelvoDevu/rezuvevoviz' }, true],
  [
    'a command line that refers to the data directory',
    { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home "/data/pelvoDevu"' },
    true,
  ],
  ['the same program from another build', { exe: '/data/pelvoDevuDebug/rezuvevoviz' }, false],
  ['the same program started by the user', { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home /home/u' }, false],
  ['this process', { pid: SELF, exe: '/data/pelvoDevu/rezuvevoviz' }, false],
  ['an invalid pid', { pid: 0, ppid: SELF }, false],
])('%s: %j', (_name, entry, reaped) => {
  const full = { pid: 7, ppid: 1, exe: '', cmd: '', ...entry };
  expect(shouldReapOnQuit(full, SELF, ['/data/pelvoDevu'], 'linux')).toBe(reaped);
});

test('compares Windows paths ignoring case and slash direction', () => {
  const entry = { pid: 7, ppid: 1, exe: 'c:\\Users\\a\\PELVODEVU\\rezuvevoviz.exe', cmd: '' };
  expect(shouldReapOnQuit(entry, SELF, ['C:/users/a/pelvoDevu'], 'windows')).toBe(true);
  expect(shouldReapOnQuit(entry, SELF, [''], 'windows')).toBe(false);
});
