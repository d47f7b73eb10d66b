import { once } from 'node:events';
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { Agent, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { directRoutes } from '#core/base';
import { delay } from '#shared/lib/async';
import { hashFile, resolveQuarnUrlExpireOptions, uploadFileToQuarn } from './quarn-upload.ts';
import { jsonRequest, streamPut } from './upload-requests.ts';

vi.mock('#shared/lib/async', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  delay: vi.fn(async () => {}),
}));

let dir: string;
let file: string;
beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'upload-'));
  file = join(dir, 'a.txt');
  await writeFile(file, 'x'.repeat(1_048_576));
});
afterAll(() => rm(dir, { recursive: true, force: true }));

test('accepts a file of exactly the size limit and rejects one byte more', async () => {
  const { size, sha256Hex } = await hashFile(file, 1_048_576);
  expect([size, sha256Hex]).toEqual([1_048_576, expect.stringMatching(/^[\da-f]{64}$/)]);
  await expect(hashFile(file, 1_048_575)).rejects.toThrow('文件超过 0MB 上限');
});

test.each([
  [{}, { ZARN_QUARN_NEED_PREVIEW: ' OFF ', ZARN_QUARN_URL_EXPIRE_SECONDS: '3600.9' }, false, 3600],
  [{}, { ZARN_QUARN_NEED_PREVIEW: 'no', ZARN_QUARN_URL_EXPIRE_SECONDS: '-1' }, true, 7 * 24 * 3600],
  [{ needPreview: true, expireTimeSeconds: 120.5 }, { ZARN_QUARN_NEED_PREVIEW: '0' }, true, 120],
  [{ expireTimeSeconds: 0 }, { ZARN_QUARN_URL_EXPIRE_SECONDS: '60' }, true, 60],
])('resolves URL expiry options from %j and %j', (options, env, needPreview, expireTimeSeconds) => {
  expect(resolveQuarnUrlExpireOptions(options, env)).toEqual({ needPreview, expireTimeSeconds });
});

test('reads a compressed response, accepts one that is not JSON, but rejects a late or oversized one', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/page') response.end('<html>');
    if (request.url === '/zipped') response.setHeader('content-encoding', 'gzip').end(gzipSync('{"fileId":"1"}'));
    if (request.url === '/endless') response.end(Buffer.alloc(2 * 1024 * 1024));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const post = (path: string, ms: number) => jsonRequest(origin + path, 'POST', {}, {}, {}, Date.now() + ms);
  expect(await post('/page', 5000)).toMatchObject({ status: 200, bodyPreview: '<html>', data: undefined });
  expect(await post('/zipped', 5000)).toMatchObject({ data: { fileId: '1' } });
  await expect(post('/endless', 5000)).rejects.toThrow('响应体过大');
  await expect(post('/silent', 50)).rejects.toThrow('上传超时');
  await expect(post('/page', 0)).rejects.toThrow('上传超时');
  server.closeAllConnections();
  server.close();
});

const account = { getUid: () => 'uid', getDeviceId: async () => 'device', invalidate: async () => {} };

test('a rejected credential is replaced', async () => {
  const server = createServer((request, response) => {
    const { url, headers } = request.resume();
    const origin = `http://${headers.host}`;
    response.statusCode = url !== '/put' && headers.businesscredential !== 'new' ? 401 : 200;
    response.end(JSON.stringify({ uploadUrl: `${origin}/put`, fileId: '1', fileUrl: `${origin}/1` }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  let credential = 'old';
  const deps = {
    account: { ...account, ensure: async () => credential, invalidate: async () => void (credential = 'new') },
    routes: directRoutes,
    uploadBase: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    log: { info() {}, error() {}, writeAudit() {}, warn() {} },
  };
  expect(await uploadFileToQuarn(file, deps)).toMatchObject({ ok: true, fileId: '1' });
  server.closeAllConnections();
  server.close();
});

test('an upload goes on when its connection dies before the reply', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const seen = new Set<string>();
  const server = createServer(async (request, response) => {
    await buffer(request);
    const url = request.url!;
    const isLost = !seen.has(url);
    seen.add(url);
    if (isLost) void vi.advanceTimersByTimeAsync(url === '/put' ? 60_000 : 30_000);
    else response.end(JSON.stringify({ uploadUrl: `${origin}/put`, fileId: '1', fileUrl: `${origin}/1` }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const deps = {
    account: { ...account, ensure: async () => 'credential' },
    routes: directRoutes,
    uploadBase: () => origin,
    log: { info() {}, error() {}, writeAudit() {}, warn() {} },
  };
  const result = await uploadFileToQuarn(file, deps);
  vi.useRealTimers();
  expect(result).toMatchObject({ ok: true, fileId: '1' });
  expect([...seen]).toEqual(['/init', '/put', '/complete']);
  server.closeAllConnections();
  server.close();
});

test('a file arrives over a slow line, since each sent piece counts as progress', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const bytesPerMs = 10;
  class SlowLine extends Agent {
    override createConnection(...args: Parameters<Agent['createConnection']>) {
      const socket = super.createConnection(...args)!;
      const write = socket._write.bind(socket);
      socket._writev = undefined;
      socket._write = (chunk: Buffer, encoding, done) =>
        write(chunk, encoding, (error) => {
          vi.advanceTimersByTime(chunk.length / bytesPerMs);
          done(error);
        });
      return socket;
    }
  }
  const received: number[] = [];
  const server = createServer(async (request, response) => {
    received.push((await buffer(request)).length);
    response.end('{}');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const headers = { 'content-length': '1048576' };
  const sent = streamPut(url, file, 'PUT', headers, { agent: new SlowLine() }, Date.now() + 600_000);
  expect(await sent.finally(() => vi.useRealTimers())).toMatchObject({ status: 200 });
  expect(received).toEqual([1_048_576]);
  server.closeAllConnections();
  server.close();
});

test('an upload outlasts the return of the network, and otherwise returns a readable error', async () => {
  const said: string[] = [];
  const log = { info() {}, error() {}, writeAudit() {}, warn: (text: string) => void said.push(text) };
  const deps = {
    account: { ...account, ensure: async () => 'credential' },
    routes: {
      ...directRoutes,
      requestWithProxyFallback: <T>(_: string, run: () => Promise<T>) => run().catch(() => run()),
    },
    uploadBase: () => 'http://127.0.0.1:1/quarn',
    log,
  };
  expect(await uploadFileToQuarn(file, deps)).toEqual({ ok: false, error: '网络连接失败，请检查网络后重试' });
  const pausesMs = vi.mocked(delay).mock.calls.map(([ms]) => ms);
  expect(pausesMs.reduce((sum, ms) => sum + ms, 0)).toBeGreaterThan(12_000);
  expect(said[0]).toMatch(/^\[quarn-upload\] 直连失败（.*），改经系统代理重试$/);
  expect(await uploadFileToQuarn(dir, deps)).toEqual({ ok: false, error: '文件不存在或无法读取' });
  // Without reading the file, which could take minutes.
  const huge = join(dir, 'huge.bin');
  await writeFile(huge, '');
  await truncate(huge, 2 ** 40);
  expect(await uploadFileToQuarn(huge, deps)).toEqual({ ok: false, error: '文件超过 500MB 上限', isFinal: true });
});
