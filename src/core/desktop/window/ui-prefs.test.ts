import { mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { UiPrefs, isWindowState } from './ui-prefs.ts';

let dataDir: string;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'prefs-'));
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

const bounds = { x: 10, y: 20, width: 900, height: 700 };

test('concurrent writes keep all values', async () => {
  const prefs = new UiPrefs(dataDir);
  expect(await prefs.getTelemetryEnabled()).toBe(true);
  await Promise.all([
    prefs.setTelemetryEnabled(false),
    prefs.setLastDirectory('  /home/me/工作 '),
    prefs.setLastDirectory('   '),
    prefs.setWindowState({ bounds, isMaximized: true }),
  ]);

  const next = new UiPrefs(dataDir);
  expect(await next.getTelemetryEnabled()).toBe(false);
  expect(await next.getLastDirectory()).toBe('/home/me/工作');
  expect(await next.getWindowState()).toEqual({ bounds, isMaximized: true });
});

test('ignores values of the wrong type and drops them on the next write', async () => {
  const file = join(dataDir, 'ui-prefs.json');
  await writeFile(file, JSON.stringify({ lastDirectory: 5, telemetryEnabled: false, other: 1 }));
  const prefs = new UiPrefs(dataDir);
  expect(await prefs.getLastDirectory()).toBeUndefined();
  await prefs.setLastAttachmentDirectory('/tmp');
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({
    lastAttachmentDirectory: '/tmp',
    telemetryEnabled: false,
  });
});

test.each([
  [{ bounds, isMaximized: false }, true],
  [{ bounds: { ...bounds, width: 0 }, isMaximized: false }, false],
  [{ bounds: { ...bounds, x: '10' }, isMaximized: false }, false],
  [{ bounds, isMaximized: 'yes' }, false],
  [{ isMaximized: false }, false],
  [null, false],
])('window state %j: %s', (value, expected) => {
  expect(isWindowState(value)).toBe(expected);
});

test('an unreadable file reads as no preferences, but not as consent, and is not replaced', async () => {
  const [file, held] = ['ui-prefs.json', 'held.json'].map((name) => join(dataDir, name)) as [string, string];
  const prefs = new UiPrefs(dataDir);
  await prefs.setTelemetryEnabled(false);
  await rename(file, held);
  // A link to itself can be replaced, but not read.
  await symlink(file, file);
  expect(await prefs.getWindowState()).toBeUndefined();
  expect(await prefs.getTelemetryEnabled()).toBe(false);
  await expect(prefs.setLastDirectory('/tmp')).rejects.toThrow('ELOOP');
  await rename(held, file);
  expect(await prefs.getTelemetryEnabled()).toBe(false);
});
