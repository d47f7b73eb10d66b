/*
 * Tests the gateway service, the device queries and their cache, and the request readers. Most
 * network cases run against a local HTTP server whose reply the test chooses, so the real clients
 * are exercised as well. Servers and fake timers are undone when their test finishes.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { PassThrough, Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callWithMarketAuth } from '#core/account';
import { directRoutes, portOf } from '#core/base';
import { ThemeDeviceService } from './device-service.ts';
import { queryMobileDevices } from './device-status.ts';
import { postZeduvAvududJson, postZeduvAvududUpload } from './gateway-client.ts';
import { ZeduvAvududService, normalizeThemePrefix } from './gateway-service.ts';
import { readPrefix, sanitizeFileName } from './request-readers.ts';

const logger = { info: vi.fn(), warn: vi.fn() };

/** Without a body, the server never replies. */
async function serve(status: number, body?: string) {
  const requests: unknown[] = [];
  const server = createServer((request, response) => {
    requests.push(request.url);
    // Leaving the response open is what lets a test reach the client's own timeout.
    if (body !== undefined) response.writeHead(status).end(body);
  });
  // Port 0 lets the system pick a free port, so tests don't collide.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return { url: `http://127.0.0.1:${portOf(server)}`, requests };
}

test.each([
  [' https://themes.example/test// ', 'https://themes.example/test'],
  ['http://127.0.0.1:8080', 'http://127.0.0.1:8080'],
  ['http://127.0.0.1:8081', undefined],
  ['http://themes.example', undefined],
  ['ftp://themes.example', undefined],
  ['https://user@themes.example', undefined],
  ['https://themes.example.evil.example', undefined],
])('the prefix "%s" becomes %s', (prefix, base) => {
  expect(normalizeThemePrefix(prefix, ['themes.example', '127.0.0.1:8080'])).toBe(base);
});

// With "same", the gateway refuses the token once and the forced refresh returns it again, so one
// request is counted. The blank token is trimmed to nothing and fails before any request.
test.each([
  ['same', 'AT_INVALID', 1],
  [' ', 'LOGIN_REQUIRED', 0],
])('the access token "%s" is not sent again', async (token, code, sent) => {
  const { url, requests } = await serve(200, '{"returnCode":9010120001}');
  const service = new ZeduvAvududService({
    ...directRoutes,
    logger,
    loginAccessToken: async () => token,
    zeduvAvududBaseUrl: () => url,
    knownHosts: [],
  });
  await expect(service.request('/themes')).rejects.toMatchObject({ code });
  expect(requests).toHaveLength(sent);
});

// The prefix names a known host and the zone has no gateway, so the local server's host in the
// message shows that `baseUrl` was used.
test('a fixed gateway is used whatever the prefix, and a silent one ends in a timeout', async () => {
  const { url } = await serve(200);
  const service = new ZeduvAvududService({
    ...directRoutes,
    logger,
    loginAccessToken: async () => 'token',
    zeduvAvududBaseUrl: () => undefined,
    knownHosts: ['themes.example'],
    baseUrl: url,
    client: { postJson: (access, path) => postZeduvAvududJson(access, path, {}, 200), upload: postZeduvAvududUpload },
  });
  const failure = (text: string) => ({
    code: 'UPSTREAM_ERROR',
    message: `Zeduv Avudud 请求失败（${new URL(url).host}）：${text}`,
  });
  await expect(service.request('/themes', {}, 'https://themes.example')).rejects.toMatchObject(failure('请求超时'));
  const file = { fileName: 'a.zip', fileSize: 1, fileStream: () => Readable.from([Buffer.from('a')]) };
  const upload = service.upload({ path: '/upload', reqJson: '{}', ...file, timeoutMs: 200 });
  await expect(upload).rejects.toMatchObject(failure('上传超时'));
});

const query = async (reply: string) =>
  queryMobileDevices((await serve(200, reply)).url, { credential: 'c', uid: 'u', deviceId: 'd' });

// The first row with id `a` wins, so the device stays forbidden although its repeat doesn't say
// so. The number 7 becomes the string "7" and moves ahead of the forbidden device. A reply without
// a list means no devices.
test('drops device rows without an id or with a repeated one, and lists forbidden devices last', async () => {
  const rows = [null, {}, { mobileDeviceId: 'a', isForbidden: 'true' }, { mobileDeviceId: 'a' }, { mobileDeviceId: 7 }];
  expect(await query(JSON.stringify({ errorCode: 0, mobileDeviceList: rows }))).toMatchObject([
    { odid: '7', forbidden: false },
    { odid: 'a', forbidden: true },
  ]);
  expect(await query('{"errorCode":"0"}')).toEqual([]);
});

test.each([
  ['<html>', '不是合法 JSON'],
  ['', '不是 JSON 对象'],
  ['{}', '缺少 errorCode'],
  ['{"errorCode":"5"}', '（errorCode=5）: unknown'],
  ['{"errorCode":"0","mobileDeviceList":{}}', 'mobileDeviceList 不是数组'],
])('rejects the device reply %j', (reply, message) => expect(query(reply)).rejects.toThrow(message));

// The server answers 401 to the first credential. `invalidate` then swaps it, so the next `ensure`
// supplies one that is accepted.
test('the devices are queried again if the cloud has withdrawn the credential', async () => {
  const server = createServer(({ headers }, response) => {
    const isRefused = headers.businesscredential === 'withdrawn';
    response.writeHead(isRefused ? 401 : 200).end('{"errorCode":"0","mobileDeviceList":[{"mobileDeviceId":"a"}]}');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  let credential = 'withdrawn';
  const account = {
    ensure: async () => credential,
    invalidate: async () => void (credential = 'new'),
    getUid: () => 'u',
    getDeviceId: async () => 'd',
  };
  const url = `http://127.0.0.1:${portOf(server)}`;
  const devices = callWithMarketAuth(account, url, (auth) => queryMobileDevices(url, auth));
  expect(await devices).toMatchObject([{ odid: 'a' }]);
});

test('caches the devices for each zone and account', async () => {
  const state = { now: 1, zone: 'prod', uid: 'u' };
  const fetchBoundDevices = vi.fn(async () => []);
  const service = new ThemeDeviceService({
    logger,
    locker: { getUid: () => state.uid },
    zoneProvider: () => state.zone,
    fetchBoundDevices,
    now: () => state.now,
  });
  // Two simultaneous calls share one fetch. The forced refresh at the same clock time and the
  // plain call 10 seconds later are both served from the cache, hence a single fetch in all.
  await Promise.all([service.listBoundDevices(), service.listBoundDevices()]);
  await service.listBoundDevices(true);
  state.now += 10_000;
  await service.listBoundDevices();
  expect(fetchBoundDevices).toHaveBeenCalledOnce();

  const listing = service.listBoundDevices(true);
  // The zone changes while the forced refresh is still pending, so its result belongs to the old
  // zone and must not be returned or cached for the new one.
  state.zone = 'green';
  expect(await listing).toMatchObject({ code: 'CLOUD_UNAVAILABLE', message: '登录状态或接入区域已变化，请重试' });
  expect(service.health()).toEqual({ loggedIn: true, deviceCount: null, fetchedAt: 0 });
  state.uid = '';
  expect(await service.listBoundDevices()).toMatchObject({ code: 'NOT_LOGGED_IN' });
});

// Only 2 of the 4 bytes are there at first. Of the later `cdef`, the prefix takes `cd`, and `text`
// can read `ef` only because the listeners have been removed.
test('reads a prefix that arrives in pieces, and leaves the rest', async () => {
  const stream = new PassThrough();
  stream.write('ab');
  const prefix = readPrefix(stream, 4);
  setImmediate(() => stream.end('cdef'));
  expect([String(await prefix), await text(stream)]).toEqual(['abcd', 'ef']);
});

test('gives up on a prefix that is cut short', async () => {
  // Only the timeout functions are faked; the stream still needs the real `nextTick` and
  // `setImmediate` to make progress.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // `catch` is attached before the timers run, so the rejection is handled as soon as it occurs.
  const prefix = readPrefix(new PassThrough().end('ab'), 4).catch(String);
  await vi.runAllTimersAsync();
  expect(await prefix).toContain('读取 req 前缀超时');
});

// The third name isn't valid percent encoding, so it stays undecoded and merely loses its percent
// signs. The last has nothing after its final slash and gets the fallback.
test('sanitizes file names', () => {
  const names = ['..%2Fa%20b.png', '报告(1).pdf', '%E0%A4%A', '///'];
  expect(names.map((name) => sanitizeFileName(name, 'x'))).toEqual(['ab.png', '报告(1).pdf', 'E0A4A', 'x']);
});
