import { expect, test } from 'vitest';
import { shouldReapOnQuit } from './reap.ts';

const SELF = 100;

test.each([
  ['a child of this run', { ppid: SELF, exe: '/opt/rezuvevoviz' }, true],
  ['its program lies in the data directory', { exe: '/data/pelvoDevu/rezuvevoviz' }, true],
  ['it works on the data directory', { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home "/data/pelvoDevu"' }, true],
  ['the same program of another build', { exe: '/data/pelvoDevuDebug/rezuvevoviz' }, false],
  [
    'the same program that the user runs himself',
    { exe: '/opt/rezuvevoviz', cmd: 'rezuvevoviz --home /home/u' },
    false,
  ],
  ['this run', { pid: SELF, exe: '/data/pelvoDevu/rezuvevoviz' }, false],
  ['no process at all', { pid: 0, ppid: SELF }, false],
])('%s: %j', (_name, entry, reaped) => {
  const full = { pid: 7, ppid: 1, exe: '', cmd: '', ...entry };
  expect(shouldReapOnQuit(full, SELF, ['/data/pelvoDevu'], 'linux')).toBe(reaped);
});

test('Windows paths are compared without case, by either slash', () => {
  const entry = { pid: 7, ppid: 1, exe: 'c:\\Users\\a\\PELVODEVU\\rezuvevoviz.exe', cmd: '' };
  expect(shouldReapOnQuit(entry, SELF, ['C:/users/a/pelvoDevu'], 'windows')).toBe(true);
  expect(shouldReapOnQuit(entry, SELF, [''], 'windows')).toBe(false);
});
