/*
 * Runs downloadFile against a local HTTPS server whose paths each produce one outcome, such as a
 * redirect, an oversized body or a cut connection. The server and the temporary folder are created
 * once and shared, and every download writes to the same file name in that folder.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { Agent, type Server, createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { downloadFile } from './download.ts';

let server: Server;
let dir: string;

beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'download-'));
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }]);
  server = createServer({ key, cert }, ({ url }, response) => {
    // "/loop" points to itself and so uses up the permitted redirects. "/plain" leaves HTTPS and
    // is refused before anything connects to it.
    const location = { '/hop': '/file', '/loop': '/loop', '/plain': 'http://127.0.0.1:1/' }[url!];
    if (location) response.writeHead(302, { location }).end();
    else if (url === '/file') response.end('content');
    else if (url === '/large') response.end('x'.repeat(101));
    else if (url === '/silent') response.write('half');
    else if (url === '/cut') response.writeHead(200, { 'content-length': 99 }).write('half', () => response.destroy());
    else response.writeHead(304).end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
});

afterAll(async () => {
  // close() alone waits for open connections, so they are ended explicitly.
  server.close().closeAllConnections();
  await rm(dir, { recursive: true });
});

/**
 * The capital letters check that the scheme is recognized in either case. The agent accepts the
 * self-signed certificate, and the 101 bytes of "/large" exceed the limit by one.
 */
function download(path: string, idleMs?: number) {
  const agent = new Agent({ rejectUnauthorized: false });
  const url = `HTTPS://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  return downloadFile(url, join(dir, 'file'), {
    routes: { requestWithProxyFallback: (_url, run) => run(agent) },
    label: '包',
    maxBytes: 100,
    idleMs,
  });
}

test('follows a redirect', async () => {
  await download('/hop');
  expect(await readFile(join(dir, 'file'), 'utf8')).toBe('content');
});

test.each([
  ['/loop', '包下载失败：重定向次数过多'],
  ['/plain', '包下载失败：重定向地址非法（仅支持 https）'],
  ['/other', '包下载失败（HTTP 304）'],
  ['/large', '包下载失败：文件过大'],
  ['/cut', '包下载失败：网络连接中断'],
])('%s fails', (path, message) => expect(download(path)).rejects.toThrow(message));

// The server sends a first chunk and then neither continues nor ends, so the limit of 200 ms runs
// out while the body is being read.
test('a silent server times out', () => expect(download('/silent', 200)).rejects.toThrow('包下载超时'));
