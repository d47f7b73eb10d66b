/*
 * Exercises httpRequest and openRequest against real local servers, one plain and one secure,
 * which share a handler that picks its behaviour by path. Paths without a special meaning echo the
 * request body with status 418, which shows that a request got through. The reset paths log each
 * request they receive, so that repeats can be counted, and the tests that count empty this log
 * first. The certificate test changes the environment and the trust of the whole process, so its
 * steps depend on their order.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { Agent, createServer, type RequestListener } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { AddressInfo, Server } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { rootCertificates } from 'node:tls';
import { promisify } from 'node:util';
import { deflateSync, gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Authority, openAuthority } from '../../../../dev/cloud/authority.ts';
import { buildRuntimeEnv, withoutCoreSecrets } from '../process/runtime-env.ts';
import { httpRequest, openRequest } from './http.ts';
import { mergeSystemCAIntoDefaultTrust } from './trust.ts';

let dir: string;
let authority: Authority;
let plain: string;
let secure: string;
const servers: Server[] = [];

const resets: string[] = [];
/**
 * Assigned when "/reset-later" is requested, so a test can cut that connection at the moment it
 * chooses.
 */
let resetStream: () => void;

/**
 * Maps a content encoding to its compressor. The one that returns undefined produces an empty body
 * under a header that announces compression.
 */
const COMPRESSORS = new Map<string, (text: string) => Buffer | undefined>([
  ['gzip', gzipSync],
  ['deflate', deflateSync],
  ['x-gzip', () => undefined],
]);

const handler: RequestListener = (request, response) => {
  // Neither answers nor closes, so the request lasts until the client gives up.
  if (request.url === '/never') return;
  if (request.url?.startsWith('/reset')) {
    resets.push(request.method!);
    // This reset comes before any answer. The other path first sends its headers and some text,
    // after which a repeat is ruled out.
    if (request.url === '/reset') return void request.socket.resetAndDestroy();
    resetStream = () => request.socket.resetAndDestroy();
    return void response.write('begun');
  }
  if (request.url === '/half') {
    response.writeHead(200, { 'content-length': 100 });
    // The connection is destroyed once the text is written, so the client gets 4 of the 100
    // announced bytes.
    response.write('half', () => response.destroy());
    return;
  }
  if (request.url === '/slow') {
    // The answer takes 1200 ms in all, longer than the idle limit of 1000 ms in its test, but each
    // pause is only 200 ms.
    for (const ms of [200, 400, 600, 800, 1000]) setTimeout(() => response.write('.'), ms);
    return void setTimeout(() => response.end(), 1200);
  }
  if (request.url === '/moved') {
    // Node refuses header characters above 255. Reading the UTF-8 bytes as Latin-1 puts each byte
    // into one character, which sends the letters unencoded.
    response.writeHead(302, { location: Buffer.from('/技能%20包.zip?a=1').toString('latin1') });
    return void response.end();
  }
  const compress = COMPRESSORS.get(request.url!.slice(1));
  if (compress) {
    response.writeHead(200, { 'content-encoding': request.url!.slice(1) });
    return void response.end(compress('你好'));
  }
  response.writeHead(418, { 'x-method': request.method });
  request.pipe(response);
};

async function listen(server: Server): Promise<number> {
  // Registered here so that afterAll closes it.
  servers.push(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return (server.address() as AddressInfo).port;
}

beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), 'http-'));
  authority = await openAuthority(dir);
  plain = `http://127.0.0.1:${await listen(createServer(handler))}`;
  secure = `https://127.0.0.1:${await listen(createHttpsServer({ key: authority.key, cert: authority.cert }, handler))}`;
});

afterAll(() => {
  for (const server of servers) server.close();
  rmSync(dir, { recursive: true });
});

test('returns a complete response whatever its status', async () => {
  const response = await httpRequest(plain, { method: 'POST', body: '你好' });
  expect(response).toMatchObject({ status: 418, text: '你好', headers: { 'x-method': 'POST' } });
});

test('reads a response that is compressed without having been asked for', async () => {
  const texts = [...COMPRESSORS.keys()].map(async (encoding) => (await httpRequest(`${plain}/${encoding}`)).text);
  expect(await Promise.all(texts)).toEqual(['你好', '你好', '']);
});

test('a redirect to an address with Chinese letters can be followed', async () => {
  const { headers } = await httpRequest(`${plain}/moved`);
  // The expected address has a single %20, which shows that the part already encoded isn't encoded
  // again.
  expect(new URL(headers.location!, plain).href).toBe(`${plain}/${encodeURIComponent('技能 包')}.zip?a=1`);
});

test('rejects on a truncated response, a timeout and cancellation', async () => {
  await expect(httpRequest(`${plain}/half`)).rejects.toThrow('aborted');
  await expect(httpRequest(`${plain}/never`, { timeoutMs: 50 })).rejects.toMatchObject({ name: 'TimeoutError' });
  // The caller must get back this very object, not a general abort error around it.
  const reason = new Error('cancelled by the user');
  await expect(httpRequest(`${plain}/never`, { signal: AbortSignal.abort(reason) })).rejects.toBe(reason);
});

test('an idle timeout ends a silent request, but not a slow one', async () => {
  // With timeoutText the error carries that message in place of the signal's TimeoutError.
  await expect(httpRequest(`${plain}/never`, { idleMs: 50, timeoutText: '超时' })).rejects.toThrow('超时');
  expect((await httpRequest(`${plain}/slow`, { idleMs: 1000 })).text).toBe('.....');
});

test.runIf(process.platform === 'linux')('the system checks whether a silent connection still works', async () => {
  const stop = new AbortController();
  const asked = openRequest(new URL(`${plain}/never`), { signal: stop.signal, agent: new Agent() });
  // The system's table lists ports as four upper-case hexadecimal digits, so 8080 would appear as
  // 1F90.
  const port = Number(new URL(plain).port).toString(16).toUpperCase().padStart(4, '0');
  const KEEP_ALIVE_TIMER = '02';
  // The columns are: number, local address, remote address, state, queues, timer.
  const timers = async () => {
    const rows = (await readFile('/proc/net/tcp', 'utf8')).split('\n').map((row) => row.trim().split(/\s+/));
    // Matching the remote port selects the client's end of the connection. The server's end has
    // the same port in the local column.
    return rows.filter(([, , remote]) => remote?.endsWith(`:${port}`)).map((row) => row[5]!.slice(0, 2));
  };
  // Polls because the connection may not be open yet when the table is first read.
  await expect.poll(timers).toContain(KEEP_ALIVE_TIMER);
  stop.abort();
  await expect(asked).rejects.toThrow('aborted');
});

test('connects only to servers with a trusted certificate', async () => {
  // Must come before the merge, which changes the trust of this process. The failure here shows
  // that the later success is due to the merge.
  await expect(httpRequest(secure)).rejects.toThrow('unable to verify the first certificate');
  process.env.NODE_EXTRA_CA_CERTS = authority.caFile;
  // Only one root certificate is supplied as the system's, which is why the merge counts 1.
  const platform = { systemCertificates: async () => rootCertificates.slice(0, 1) };
  const shared = join(mkdtempSync(join(tmpdir(), 'trust-')), 'certificates.pem');
  onTestFinished(() => rmSync(dirname(shared), { recursive: true }));
  expect(await mergeSystemCAIntoDefaultTrust(platform, shared)).toMatchObject({ merged: true, systemCount: 1 });
  expect((await httpRequest(secure)).status).toBe(418);
  // A stream is sent only after the TLS handshake. The echo shows that both chunks arrived in
  // order.
  const response = await openRequest(new URL(secure), { method: 'POST', body: Readable.from(['first, ', 'second']) });
  expect(await text(response)).toBe('first, second');
  // A second merge in the same process does nothing and reports zero counts.
  expect(await mergeSystemCAIntoDefaultTrust(platform)).toEqual({ merged: false, systemCount: 0, total: 0 });

  // So do the Node programs that the core starts.
  delete process.env.NODE_EXTRA_CA_CERTS;
  // With the variable deleted above, the child can reach the server only if the environment built
  // for it carries the certificate.
  const script = `require('https').get('${secure}', ({ statusCode }) => console.log(statusCode))`;
  for (const env of [withoutCoreSecrets(), buildRuntimeEnv({})]) {
    const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], { env });
    expect(stdout).toBe('418\n');
  }
});

test.each([
  ['GET', 2],
  ['POST', 1],
])('a %s on a reused connection that is reset is sent %i time(s)', async (method, attempts) => {
  const agent = new Agent({ keepAlive: true });
  resets.length = 0;
  // Leaves an open connection in the agent for the next request to reuse. The GET is repeated
  // after the reset, but on a new connection, so the second reset is final. The POST may have had
  // an effect and is not repeated.
  await httpRequest(plain, { agent });
  await expect(httpRequest(`${plain}/reset`, { method, agent })).rejects.toMatchObject({ code: 'ECONNRESET' });
  expect(resets).toHaveLength(attempts);
});

test('does not repeat a request whose response has begun', async () => {
  const agent = new Agent({ keepAlive: true });
  resets.length = 0;
  await httpRequest(plain, { agent });
  // Resolves as soon as the headers arrive, by which time the handler has assigned resetStream.
  const response = await openRequest(new URL(`${plain}/reset-later`), { agent });
  resetStream();
  await expect(text(response)).rejects.toMatchObject({ code: 'ECONNRESET' });
  // A repeat would have reached the server before this request does.
  await httpRequest(plain, { agent });
  expect(resets).toHaveLength(1);
  // Closes the connection that the last request left in the pool.
  agent.destroy();
});
