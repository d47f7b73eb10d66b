import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SecretStore } from '../contract.ts';
import { memoryStore } from '../testing/memory-store.ts';
import { openUserSettings } from './user-settings.ts';

const KIND = { name: 'service.json', service: 'model', accounts: ['key', 'headers'] };
const log = { info() {}, warn() {}, error() {}, writeAudit() {} };

let dataDir: string;
let shared: Map<string, string>;
let own: Map<string, Map<string, string>>;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'user-settings-'));
  for (const user of ['a', 'b']) await mkdir(join(dataDir, user));
  await writeFile(join(dataDir, KIND.name), 'former');
  shared = new Map([
    ['model/key', 'sk-1'],
    ['model/other', 'stays'],
  ]);
  own = new Map([
    ['a', new Map()],
    ['b', new Map()],
  ]);
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

const open = (user: string, secrets: SecretStore = memoryStore(shared)) => {
  const userSecrets = () => memoryStore(own.get(user)!);
  return openUserSettings({ dataDir, secrets, userSecrets, log }, join(dataDir, user), KIND);
};
/** What the user has after signing in. */
const settingsOf = async (user: string) => {
  const { path, secrets } = await open(user);
  return [await readFile(path, 'utf8').catch(() => 'none'), await secrets.get('model', 'key')];
};

test('what was kept for the whole computer goes to the first user who signs in', async () => {
  expect(await settingsOf('a')).toEqual(['former', 'sk-1']);
  expect(await settingsOf('b')).toEqual(['none', null]);
  expect(await settingsOf('a')).toEqual(['former', 'sk-1']);
  expect([...shared]).toEqual([['model/other', 'stays']]);
});

test.each<[string, keyof SecretStore, string]>([
  ['before the file has moved', 'get', 'b'],
  ['after the file has moved', 'remove', 'a'],
])('if the application is killed %s, only one user gets the settings', async (_when, step, heir) => {
  await new Promise<void>((killed) => {
    const hang = () => new Promise<never>(() => killed());
    void open('a', { ...memoryStore(shared), [step]: hang });
  });
  for (const user of ['b', 'a']) {
    expect(await settingsOf(user)).toEqual(user === heir ? ['former', 'sk-1'] : ['none', null]);
  }
});

test('a file that cannot be moved yet is used where it is, and moves when the user leaves', async () => {
  const obstacle = join(dataDir, 'a', KIND.name);
  await mkdir(obstacle);
  const { path, secrets, release } = await open('a');
  expect([await readFile(path, 'utf8'), await secrets.get('model', 'key')]).toEqual(['former', 'sk-1']);
  await secrets.set('model', 'key', 'sk-2');

  await rm(obstacle, { recursive: true });
  await release();
  expect(await settingsOf('b')).toEqual(['none', null]);
  expect(await settingsOf('a')).toEqual(['former', 'sk-2']);
});
