/*
 * Signs users in one after another on a temporary data folder and checks who ends up with the
 * settings file and the secrets. The file is real, while the computer's and the users' secrets are
 * in maps that outlive each call of `open`. Opening the settings again therefore acts as a later
 * sign-in.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SecretStore } from '../contract.ts';
import { memoryStore } from '../testing/memory-store.ts';
import { openUserSettings } from './user-settings.ts';

const KIND = { name: 'service.json', service: 'model', accounts: ['key', 'headers'] };
const log = { info() {}, warn() {}, error() {}, writeAudit() {} };

const FORMER = '{"keepAwake":true}';

let dataDir: string;
let shared: Map<string, string>;
let own: Map<string, Map<string, string>>;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'user-settings-'));
  for (const user of ['a', 'b']) await mkdir(join(dataDir, user));
  await writeFile(join(dataDir, KIND.name), FORMER);
  // `other` is not among the accounts of `KIND`, so taking over the settings must leave it alone.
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

test('the first user who signs in gets what was kept for the whole computer, but no secret', async () => {
  // The order matters: `a` moves the file away, so nothing is left for `b`. The shared key is
  // deleted, not copied, hence null for both.
  expect(await settingsOf('a')).toEqual([FORMER, null]);
  expect(await settingsOf('b')).toEqual(['none', null]);
  expect([...shared]).toEqual([['model/other', 'stays']]);
});

test('nor a secret that is in the file itself', async () => {
  const settings = { apiBase: 'https://model.test', keepAwake: true };
  // These five names are removed from the file; the two settings stay.
  const secrets = { apiKey: 'sk-1', customHeaders: '{"X-Key":"1"}', uid: 'u1', localAuth: {}, proxyKey: 'p' };
  await writeFile(join(dataDir, KIND.name), JSON.stringify({ ...settings, ...secrets }));
  const [text] = await settingsOf('a');
  expect(JSON.parse(text!)).toEqual(settings);
});

test('if the application is killed before the file has moved, the next user gets it', async () => {
  await new Promise<void>((killed) => {
    // The removal reports that it was reached and then stays pending, which freezes the takeover
    // as a kill would. Secrets are removed before the file moves, so the file is still in its old
    // place.
    const remove = () => new Promise<never>(() => killed());
    void open('a', { ...memoryStore(shared), remove });
  });
  expect(await settingsOf('b')).toEqual([FORMER, null]);
  expect(await settingsOf('a')).toEqual(['none', null]);
});

test('a file that cannot be moved yet is used where it is, and moves when the user leaves', async () => {
  const obstacle = join(dataDir, 'a', KIND.name);
  // A folder with the file's name makes the move fail.
  await mkdir(obstacle);
  const { path, secrets, release } = await open('a');
  expect([await readFile(path, 'utf8'), await secrets.get('model', 'key')]).toEqual([FORMER, null]);
  // The new secret goes to the user's own store even while the file is still in the shared place.
  await secrets.set('model', 'key', 'sk-2');

  await rm(obstacle, { recursive: true });
  // This second attempt succeeds. Without it `b` would find the file in the shared place and take
  // it.
  await release();
  expect(await settingsOf('b')).toEqual(['none', null]);
  // `sk-2` survives because a takeover deletes only from the computer's store.
  expect(await settingsOf('a')).toEqual([FORMER, 'sk-2']);
});
