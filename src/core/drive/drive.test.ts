import { randomBytes } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ACCOUNTS } from '../../../dev/cloud/accounts.ts';
import { sharedCloud } from '../../../dev/cloud/testing/shared-cloud.ts';
import { openTicketIssuer } from '../../../dev/cloud/tickets.ts';
import { createCloudDriveAuthService } from './auth/auth-service.ts';
import { createDriveFormPoster } from './auth/poster.ts';
import { createCloudFilesService } from './service/cloud-files.ts';
import { LocalCopies } from './service/local-copies.ts';
import { createDriveApiProxy } from './tool/drive-api-proxy.ts';
import { createDriveSkillBridge } from './tool/skill-bridge.ts';

const cloud = sharedCloud();

/** Authorizes the drive with a secure store whose removal fails. */
async function setUp() {
  const dir = await mkdtemp(join(tmpdir(), 'drive-'));
  onTestFinished(() => rm(dir, { recursive: true, force: true }));
  let secret: string | null = null;
  const store = {
    get: async () => secret,
    set: async (_service: string, _account: string, value: string) => void (secret = value),
    remove: () => Promise.reject(new Error('locked')),
  };
  const start = () =>
    createCloudDriveAuthService({ userId: 'u', store, env: cloud().driveEnv, poster: createDriveFormPoster({}) });
  const auth = start();
  await auth.authorize();
  for (const choice of ['scan', 'confirm'])
    await fetch(cloud().drivePage, { method: 'POST', body: new URLSearchParams({ choice }) });
  expect(await auth.waitForAuthorized(10_000)).toBe(true);
  const service = createCloudFilesService({
    deviceAuth: auth,
    downloadDir: dir,
    copies: new LocalCopies(join(dir, 'copies.json')),
    baseUrlProvider: async () => new URL(cloud().drivePage).origin,
  });
  return { dir, auth, start, service, stored: cloud().drives.of(ACCOUNTS[0].uid) };
}

test('a file of several ranges arrives whole after a 401 and a cut, beside a file named like the upload folder', async () => {
  const { dir, service, stored } = await setUp();
  const content = randomBytes(33 * 1024 * 1024);
  const path = join(dir, 'big.bin');
  await writeFile(path, content);
  stored.addFile('PelvoDevu', 'not a folder');
  cloud().control.drive.nextRangeFaults = [401, undefined, 'cut'];
  expect(await service.upload({ path })).toMatchObject({ ok: true, name: 'big.bin' });
  const { id } = stored.find('PelvoDevu (1)/big.bin')!;

  // The local file of the same name and size was not downloaded, so it isn't taken for the copy.
  const copy = { ok: true, path: join(dir, 'big (1).bin') };
  const download = () => service.download({ id, name: 'big.bin', size: content.length });
  expect([await download(), await download()]).toEqual([copy, copy]);
  expect((await readFile(copy.path)).equals(content)).toBe(true);
  // Somebody has changed the file in the drive without changing its size.
  const changed = await service.download({ id, name: 'big.bin', size: content.length, modifiedAt: '2026-01-02' });
  expect(changed).toEqual({ ok: true, path: join(dir, 'big (2).bin') });
});

test('an upload may take longer than an access token is valid', async () => {
  const { dir, stored } = await setUp();
  const tickets = await openTicketIssuer(cloud().dir);
  const service = createCloudFilesService({
    copies: new LocalCopies(join(dir, 'copies.json')),
    getAccessToken: async () => tickets.issue({ kind: 'access', sub: ACCOUNTS[0].sub, scope: '' }, 3),
    baseUrlProvider: async () => new URL(cloud().drivePage).origin,
  });
  const path = join(dir, 'slow.bin');
  await writeFile(path, Buffer.alloc(33 * 1024 * 1024));
  cloud().control.drive.bytesPerSecond = 9 * 1024 * 1024;
  onTestFinished(() => void (cloud().control.drive.bytesPerSecond = undefined));
  expect(await service.upload({ path, parentId: 'root' })).toMatchObject({ ok: true });
  expect(stored.find('slow.bin')).toMatchObject({ size: 33 * 1024 * 1024 });
});

test('a file is saved back under a name that is unsafe on disk, and leaves its namesake alone', async () => {
  const { dir, service, stored } = await setUp();
  const files = ['终稿:二.txt', '终稿_二.txt'].map((name) => stored.addFile(name, '旧'));
  const path = join(dir, '终稿_二.txt');
  await writeFile(path, '新');
  await service.upload({ path, name: '终稿:二.txt', parentId: 'root', overwrite: true });
  expect(await Promise.all(files.map(({ id }) => readFile(stored.contentFile(id), 'utf8')))).toEqual(['新', '旧']);
});

test('uploads that create the upload folder at the same time all arrive in it', async () => {
  const { dir, service, stored } = await setUp();
  // Other tests may have left it.
  for (const name of ['PelvoDevu', 'PelvoDevu (1)']) {
    const entry = stored.find(name);
    if (entry) stored.remove(entry);
  }
  const names = ['a.txt', 'b.txt', 'c.txt'];
  await Promise.all(names.map((name) => writeFile(join(dir, name), name)));
  const results = await Promise.all(names.map((name) => service.upload({ path: join(dir, name) })));
  expect(results).toMatchObject(names.map((name) => ({ ok: true, name })));
  expect(names.every((name) => stored.find(`PelvoDevu/${name}`))).toBe(true);
});

test('a sign-out holds even if the grant cannot be removed', async () => {
  const { auth, start } = await setUp();
  expect(await start().getState()).toMatchObject({ phase: 'authorized' });
  await auth.signOut();
  expect(await start().getState()).toMatchObject({ phase: 'idle' });
});

test('the drive server checks its requests, and repeats one after ensuring the authorization', async () => {
  const { service } = await setUp();
  const executor = createDriveSkillBridge({ service, hasToken: async () => true });
  const server = createDriveApiProxy({
    tcp: true,
    skillToken: () => 'skt',
    connect: async () => ({ executor, ensureAuthorization: async () => true }),
  });
  await server.start();
  onTestFinished(() => server.stop());
  async function post(path: string, body: string, authorization = 'Bearer skt') {
    const response = await fetch(`${server.origin}/drive/${path}`, {
      method: 'POST',
      body,
      headers: { authorization },
    });
    return `${response.status} ${await response.text()}`;
  }
  expect(await post('list', '', 'bearer skt')).toMatch(/^401 .*SKILL_TOKEN_INVALID/);
  expect(await post('list/', '')).toMatch(/^404 /);
  expect(await post('space', '')).toMatch(/^405 .*只接受 GET/);
  expect(await post('find?name=a', '')).toMatch(/^400 .*缺少 name/);
  expect(await post('list', '[]')).toMatch(/^400 .*不是合法 JSON/);
  expect(await post('list', ' '.repeat(1024 * 1024 + 1))).toMatch(/^413 /);
  cloud().control.drive.nextStatuses = [401, 401];
  expect(await post('mkdir', '{"name":"新"}')).toMatch(/^200 .*"id"/);
  expect(await post('mkdir', '{"name":"新"}')).toMatch(/^502 .*已存在同名文件夹/);
  cloud().control.drive.nextStatuses = [401, 401, 401, 401];
  expect(await post('list', '')).toMatch(/^401 .*DRIVE_NOT_READY/);
});
