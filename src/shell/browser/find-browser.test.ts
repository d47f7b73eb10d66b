import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { browserCandidates, findBrowsers } from './find-browser.ts';

test('prefers the preinstalled browser on Windows', () => {
  const env = { 'ProgramFiles(x86)': 'C:\\Program Files (x86)', ProgramFiles: 'C:\\Program Files' };
  expect(browserCandidates({ kind: 'windows', path: win32 }, env)).toEqual([
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
    'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe',
    'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  ]);
});

test('ZARN_BROWSER takes precedence over the search path', () => {
  const candidates = browserCandidates(
    { kind: 'linux', path: posix },
    { ZARN_BROWSER: '/opt/browser/run', PATH: '/usr/local/bin:/usr/bin' },
  );
  expect(candidates.slice(0, 3)).toEqual(['/opt/browser/run', '/usr/local/bin/chromium', '/usr/bin/chromium']);
});

test.runIf(process.platform === 'linux')('only the chosen browser is tried', () => {
  const env = { ZARN_BROWSER: process.execPath, PATH: process.env.PATH };
  expect(findBrowsers({ kind: 'linux', path: posix }, env)).toEqual([process.execPath]);
});
