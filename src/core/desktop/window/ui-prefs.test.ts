import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import { UiPrefs, isWindowState } from './ui-prefs.ts';

let dataDir: string;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'prefs-'));
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

const bounds = { x: 10, y: 20, width: 900, height: 700 };
const open = () => new UiPrefs(dataDir, { warn: () => {} });
const userOf = (key: string) => ({ uid: key, key, root: join(dataDir, key), signal: new AbortController().signal });
const openFor = async (key: string) => {
  const prefs = open();
  await prefs.enter(userOf(key));
  return prefs;
};
const readFileOf = async (...path: string[]) =>
  JSON.parse(await readFile(join(dataDir, ...path, 'ui-prefs.json'), 'utf8')) as object;

test('concurrent writes keep all values, and another user has their own', async () => {
  const prefs = await openFor('a');
  expect(await prefs.getTelemetryEnabled()).toBe(true);
  prefs.setLastDirectory('  /home/me/工作 ');
  prefs.setLastDirectory('   ');
  prefs.setWindowState({ bounds, isMaximized: true });
  await prefs.setTelemetryEnabled(false);
  await prefs.leave();
  expect([await prefs.getTelemetryEnabled(), await prefs.getLastDirectory()]).toEqual([false, undefined]);
  await prefs.enter(userOf('b'));
  expect([await prefs.getTelemetryEnabled(), await prefs.getLastDirectory()]).toEqual([true, undefined]);
  await prefs.close();

  const next = await openFor('a');
  expect(await next.getTelemetryEnabled()).toBe(false);
  expect(await next.getLastDirectory()).toBe('/home/me/工作');
  expect(await next.getWindowState()).toEqual({ bounds, isMaximized: true });
});

test("the preferences that the computer's file still holds go to the first user who signs in", async () => {
  const windowState = { bounds, isMaximized: false };
  const former = { lastDirectory: '/tmp', telemetryEnabled: false };
  await writeFile(join(dataDir, 'ui-prefs.json'), JSON.stringify({ ...former, windowState }));
  const prefs = open();
  prefs.setWindowState(windowState);
  await prefs.close();

  // While their folder can't be written, nothing is lost.
  await writeFile(join(dataDir, 'a'), 'in the way');
  expect(await (await openFor('a')).getTelemetryEnabled()).toBe(false);
  await rm(join(dataDir, 'a'));

  expect(await (await openFor('a')).getTelemetryEnabled()).toBe(false);
  expect(await (await openFor('b')).getTelemetryEnabled()).toBe(true);
  expect([await readFileOf(), await readFileOf('a')]).toEqual([{ windowState }, former]);
});

test('ignores values of the wrong type and drops them on the next write', async () => {
  await mkdir(join(dataDir, 'a'));
  const file = join(dataDir, 'a', 'ui-prefs.json');
  await writeFile(file, JSON.stringify({ lastDirectory: 5, telemetryEnabled: false, other: 1 }));
  const prefs = await openFor('a');
  expect(await prefs.getLastDirectory()).toBeUndefined();
  prefs.setLastAttachmentDirectory('/tmp');
  await prefs.close();
  expect(await readFileOf('a')).toEqual({ lastAttachmentDirectory: '/tmp', telemetryEnabled: false });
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

test('a damaged file is no consent', async () => {
  await mkdir(join(dataDir, 'a'), { recursive: true });
  await writeFile(join(dataDir, 'a', 'ui-prefs.json'), '{"telemetryEnabled": false,}');
  expect(await (await openFor('a')).getTelemetryEnabled()).toBe(false);
});

test.each(['', 'a'])('an unreadable file in "%s" reads as no preferences, but not as consent', async (folder) => {
  const first = await openFor('a');
  await first.setTelemetryEnabled(false);
  first.setWindowState({ bounds, isMaximized: true });
  await first.close();
  const release = holdFile(join(dataDir, folder, 'ui-prefs.json'));
  const prefs = await openFor('a');
  expect(await prefs.getTelemetryEnabled()).toBe(false);
  prefs.setLastDirectory('/tmp');
  release();
  await prefs.close();
  const next = await openFor('a');
  expect([await next.getTelemetryEnabled(), await next.getLastDirectory()]).toEqual([false, '/tmp']);
});
