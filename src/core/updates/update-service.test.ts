/*
 * Runs the update service against a real HTTP server on the loopback interface and a fresh
 * temporary folder, so that redirects, hashing and file removal are exercised for real. Only the
 * platform, account and log are stubbed. Before each test the server offers release 1.1.0 to an
 * app at 1.0.0, and a test changes the outcome by replacing handlers or dependencies. Results are
 * read from returned states, from the recorded `changes` and `launches`, and from the folder's
 * contents.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readFile, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type ZoneAddresses, directRoutes } from '#core/base';
import type { Broadcast } from '#shared/bridge/contract';
import type { UpdateState } from '#shared/desktop/updates';
import { createUpdates } from './create-updates.ts';
import { downloadInstallerFile } from './installer-download.ts';
import { type AppUpdateDeps, AppUpdateService } from './update-service.ts';

const INSTALLER = 'the installer';
/**
 * Matches the bytes that the default handler serves. A test that serves other content therefore
 * makes verification fail.
 */
const sha256 = createHash('sha256').update(INSTALLER).digest('hex');

let dir: string;
let base: string;
/** Handlers by path. Other paths return 404. */
let handlers: Record<string, RequestListener>;
/**
 * Holds launch arguments, or `{ shown: path }` when a folder was opened instead.
 */
let launches: object[];
let changes: UpdateState[];
const server = createServer((request, response) => {
  // Looked up on each request, so a test can swap one handler or the whole record while the server
  // runs.
  const handler = handlers[request.url ?? ''];
  if (handler) handler(request, response);
  else response.writeHead(404).end();
});

const json =
  (value: unknown): RequestListener =>
  (_, response) =>
    response.end(JSON.stringify(value));
const redirect =
  (location: string): RequestListener =>
  (_, response) =>
    response.writeHead(302, { location }).end();

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'updates-'));
  // Port 0 lets the system pick a free port. The handlers below embed `base`, so they can be built
  // only once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  handlers = {
    '/feed': json({ version: '1.1.0', win: { url: `${base}/installer`, sha256, size: INSTALLER.length } }),
    '/installer': redirect('/files/setup.exe'),
    '/files/setup.exe': (_, response) => response.end(INSTALLER),
  };
  launches = [];
  changes = [];
});
afterEach(async () => {
  // Restored here as well, so that a failing test can't leave fake timers to the next one.
  vi.useRealTimers();
  // `close` alone would leave an unfinished response open, such as the one of the stalled
  // download.
  server.closeAllConnections();
  server.close();
  await rm(dir, { recursive: true });
});

function createService(deps: Partial<AppUpdateDeps> = {}) {
  // The spread lets an explicit `undefined` remove a default, as with `installDir: undefined` or
  // `feedUrl: undefined`.
  return new AppUpdateService({ ...depsOfService(), ...deps });
}

/**
 * A function rather than a constant, because `dir` and `base` change before each test. The
 * `feedUrl` given here skips the market query and also permits plain HTTP, which this server
 * needs.
 */
function depsOfService() {
  return {
    appVersion: '1.0.0',
    dataDir: dir,
    installDir: '/installed',
    feedUrl: `${base}/feed`,
    platform: {
      // Resolves with undefined instead of a process id, so the service starts no polling and
      // stays in `installing`.
      launchInstaller: async (launch) => void launches.push(launch),
      isAlive: () => true,
      openPath: async (path) => void launches.push({ shown: path }),
    },
    log: { info() {}, warn() {}, error() {}, writeAudit() {} },
    routes: directRoutes,
    account: {
      ensure: async () => 'credential',
      invalidate: async () => undefined,
      getUid: () => '1',
      getDeviceId: async () => 'device',
    },
    accessZone: () => 'green',
    updatePages: () => `${base}/pages`,
    onChanged: (state) => void changes.push(state),
  } satisfies AppUpdateDeps;
}

test('shows the update notice once, and again on a manual check or sign-in', async () => {
  const updates = createService();
  // The manual call joins the check already in flight and turns it into a manual one, so both
  // callers get the same state with the notice.
  const [background, manual] = await Promise.all([updates.check(false), updates.check(true)]);
  expect(background).toEqual(manual);
  expect(manual).toMatchObject({ status: 'available', notice: 'available', badge: true, availableVersion: '1.1.0' });

  expect(updates.dismiss()).toMatchObject({ notice: 'none', badge: true });
  expect(await updates.check(false)).toMatchObject({ notice: 'none', badge: true });
  // `start` was not called, so no startup check is pending and the sign-in begins one at once. The
  // background call below joins it without clearing its `isFirst` mark, which brings the dismissed
  // notice back.
  updates.checkOnLogin();
  expect(await updates.check(false)).toMatchObject({ notice: 'available' });
});

test.each([
  ['late', 30_000, 2],
  ['while the check after startup is still to come', 1000, 0],
])('a first sign-in %s', (_, at, expected) => {
  vi.useFakeTimers();
  const checks: unknown[] = [];
  // Counts entries into `checking`, not requests. At 30,000 ms the startup timer has fired and the
  // sign-in enters `checking` again while that check is still running, which gives 2. At 1000 ms
  // the timer is still pending, so the sign-in leaves the work to it and the count is 0.
  const broadcast = (_channel: string, { status }: UpdateState) => void (status === 'checking' && checks.push(status));
  const addresses = () => ({ updatePages: `${base}/pages` }) as ZoneAddresses;
  const updates = createUpdates({ ...depsOfService(), addresses, broadcast: broadcast as Broadcast });
  onTestFinished(updates.dispose);
  vi.advanceTimersByTime(at);
  updates.onSignIn();
  expect(checks).toHaveLength(expected);
});

test('launches only a verified installer, and only once for concurrent calls', async () => {
  const updates = createService();
  expect(await updates.apply()).toEqual({ ok: false, error: '尚未完成更新检查' });
  await updates.check(false);
  // `install` enters `downloading` before its first await, so `apply` is already turned away when
  // it is called right after.
  const [first, second] = await Promise.all([updates.install(), updates.apply()]);
  expect([first, second]).toEqual([{ ok: true }, { ok: false, error: '正在下载更新' }]);
  expect(changes.at(-1)).toMatchObject({ status: 'available', installReady: true, downloadBytes: INSTALLER.length });

  const path = join(dir, 'updates/setup.exe');
  // Both the file and the download must be wrong. With only the file changed, `apply` would delete
  // it, fetch a good copy and succeed.
  await writeFile(path, 'something else');
  handlers['/files/setup.exe'] = (_, response) => response.end('something else');
  expect(await updates.apply()).toEqual({ ok: false, error: '安装包校验失败，请重试或改用完整安装包' });
  expect(await readdir(join(dir, 'updates'))).toEqual([]);
  expect(launches).toEqual([]);

  // The failed attempt left the state at `available`, so this call downloads anew and stops there.
  // The next `apply` finds the file verified and launches it.
  handlers['/files/setup.exe'] = (_, response) => response.end(INSTALLER);
  expect(await updates.apply()).toEqual({ ok: true });
  expect(await readFile(path, 'utf8')).toBe(INSTALLER);
  // The user has gone on working during the download.
  expect(launches).toEqual([]);
  expect(await updates.apply()).toEqual({ ok: true });
  expect(launches).toEqual([{ path, installDir: '/installed', kind: 'full' }]);
  expect(await updates.check(false)).toMatchObject({ status: 'installing' });
  expect(await updates.apply()).toEqual({ ok: false, error: '正在安装更新' });
});

test('the installer of an earlier release is no longer offered', async () => {
  const updates = createService();
  await updates.check(false);
  await updates.install();
  expect(await updates.check(false)).toMatchObject({ availableVersion: '1.1.0', installReady: true });
  // The new digest differs from that of the downloaded installer, so the check falls back to
  // `available`. With an unchanged digest, as in the check before, the installer is kept.
  const win = { url: `${base}/installer`, sha256: 'f'.repeat(64), size: 1 };
  handlers['/feed'] = json({ version: '1.2.0', win });
  expect(await updates.check(false)).toMatchObject({ availableVersion: '1.2.0', installReady: false });
});

test('a check during a download leaves the download on display', async () => {
  const updates = createService();
  await updates.check(false);
  // Replaced once the request arrives. Waiting for 5 received bytes below ensures that this has
  // happened before `finish` is called.
  let finish = () => {};
  handlers['/files/setup.exe'] = (_, response) => {
    response.write(INSTALLER.slice(0, 5));
    finish = () => response.end(INSTALLER.slice(5));
  };
  const installed = updates.install();
  await vi.waitFor(() => expect(updates.getState()).toMatchObject({ status: 'downloading', downloadBytes: 5 }));
  // Resolves at once without fetching the feed. The notice is the one that the download itself
  // set.
  expect(await updates.check(true)).toMatchObject({ status: 'downloading', notice: 'available', downloadBytes: 5 });
  finish();
  expect(await installed).toEqual({ ok: true });
});

test('an installer that exits without ending the application can be launched again', async () => {
  const isAlive = vi.fn(() => true);
  // A process id makes the service poll `isAlive` once a second.
  const launchInstaller = vi.fn(async () => 42);
  const updates = createService({ platform: { launchInstaller, isAlive, openPath: async () => {} } });
  await updates.check(false);
  await updates.install();
  // Only the intervals are faked, as the service's file and network work still has to run in real
  // time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  await updates.apply();
  vi.advanceTimersByTime(60_000);
  expect(isAlive).toHaveBeenCalledWith(42);
  expect(updates.getState()).toMatchObject({ status: 'installing' });

  isAlive.mockReturnValue(false);
  vi.advanceTimersByTime(1000);
  expect(updates.getState()).toMatchObject({ status: 'available', notice: 'available', installReady: true });
  expect(await updates.apply()).toEqual({ ok: true });
  expect(launchInstaller).toHaveBeenCalledTimes(2);
  // The second launch started another poll, which would otherwise remain active.
  updates.dispose();
});

test('a failed installer launch can be retried', async () => {
  // Rejects the first call only. The second returns undefined, so no polling starts.
  const launchInstaller = vi.fn().mockRejectedValueOnce(new Error('INSTALL_LAUNCH_ERROR:1223'));
  const updates = createService({ platform: { launchInstaller, isAlive: () => true, openPath: async () => {} } });
  await updates.check(false);
  await updates.install();
  expect(await updates.apply()).toEqual({ ok: false, error: '已取消系统授权，安装未开始' });
  expect(updates.getState()).toMatchObject({ status: 'available', installReady: true });
  // Every download would now return 404, so success shows that the installer already on disk was
  // used again.
  handlers = {};
  expect(await updates.apply()).toEqual({ ok: true });
});

test('the next start removes an installer that has been used', async () => {
  const updates = createService();
  await updates.check(false);
  await updates.install();
  const hoursAgo = new Date(Date.now() - 2 * 3600_000);
  // Backdated by two hours so that the cleanup regards the file as old.
  await utimes(join(dir, 'updates/setup.exe'), hoursAgo, hoursAgo);
  const next = createService();
  onTestFinished(() => next.dispose());
  next.start();
  // `start` doesn't wait for the cleanup, so the folder is polled until it is empty.
  await vi.waitFor(async () => expect(await readdir(join(dir, 'updates'))).toEqual([]));
});

test('a development run reveals the installer instead of launching it', async () => {
  const updates = createService({ installDir: undefined });
  await updates.check(false);
  // Without `installDir`, `apply` acts as `install`: it downloads the file, then opens the folder
  // that contains it.
  expect(await updates.apply()).toEqual({ ok: true });
  expect(launches).toEqual([{ shown: join(dir, 'updates') }]);
});

// The last row builds its reply inside the handler because `base` is not yet set when this table
// is evaluated. Its `http:` address is refused since the zone is `prod` and no `feedUrl` is given.
test.each([
  ['returns no feed', json({ code: '0', pages: [] }), { status: 'up-to-date', notice: 'upToDate', changelog: [] }],
  ['fails', undefined, { status: 'error', notice: 'none', error: '检查更新失败，请稍后重试' }],
  [
    'returns an insecure feed URL',
    (request, response) =>
      json({ code: 0, pages: [{ columns: [{ contents: [{ itemValue: `${base}/feed` }] }] }] })(request, response),
    { status: 'error', error: '检查更新失败，请稍后重试' },
  ],
] as [string, RequestListener | undefined, object][])(
  'a manual check when the market %s',
  async (_, handler, expected) => {
    // Without a handler the market answers 404, which a manual check reports as an error.
    if (handler) handlers['/pages'] = handler;
    const updates = createService({ feedUrl: undefined, accessZone: () => 'prod' });
    expect(await updates.check(true)).toMatchObject(expected);
    // A background check shows no notice in any of these cases, and it also clears `upToDate` from
    // the manual one.
    expect(await updates.check(false)).toMatchObject({ notice: 'none' });
  },
);

test('retries a malformed market response, but not an HTTP error', async () => {
  const pages = vi.fn<RequestListener>((_, response) => void response.end('<html>'));
  handlers['/pages'] = pages;
  const updates = createService({ feedUrl: undefined });
  await updates.check(false);
  // The malformed answer came with status 200 and was requested twice. The 503 below adds a single
  // request, so the total becomes 3.
  expect(pages).toHaveBeenCalledTimes(2);
  pages.mockImplementation((_, response) => void response.writeHead(503).end());
  await updates.check(false);
  expect(pages).toHaveBeenCalledTimes(3);
});

// The optional last value shortens the idle limit, so that the stalled download fails after one
// second.
test.each([
  ['stalls', (_, response) => void response.write('half'), '更新下载已中断，请重新下载', 1000],
  ['redirects in a loop', redirect('/installer'), '安装包请求重定向过多'],
  ['is gone', (_, response) => void response.writeHead(410).end(), '安装包下载失败（HTTP 410）'],
] as [string, RequestListener, string, number?][])(
  'a download that %s leaves no file behind',
  async (_, handler, message, idleMs) => {
    handlers['/installer'] = handler;
    const download = { folder: dir, expectedSha256: sha256, onProgress() {}, idleMs };
    const route = { allowsHttp: true };
    await expect(downloadInstallerFile({ ...download, url: `${base}/installer`, route })).rejects.toThrow(message);
    // Downloads go straight into `dir`, so an empty listing shows that no partial file remains
    // either.
    expect(await readdir(dir)).toEqual([]);
  },
);
