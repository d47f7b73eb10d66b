/*
 * Checks how long `WriteSession` keeps retrying, against a local server that cuts connections
 * while a shared request counter says the drive is offline. The first session gets one reply and
 * must then outlast twelve refusals. The second never gets a reply and must give up sooner.
 */
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WriteSession } from './session.ts';

vi.mock('#shared/lib/async', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Makes the pauses between attempts end at once; the number of attempts stays the same.
  delay: async () => {},
}));

test('an upload that has begun lasts through a longer outage than one that never reached the drive', async () => {
  let [requests, outageEnd] = [0, 13];
  // Each attempt may ask once or twice: when its request arrives, and when the last bytes are checked.
  const isOnline = () => {
    const index = requests++;
    // Index 0 is the opening request. Indexes 1 to 12 fail, and 13 is the first to succeed again.
    return index === 0 || index >= outageEnd;
  };
  const server = createServer((request, response) =>
    isOnline() ? response.end('{}') : request.socket.destroy(),
  ).listen(0, '127.0.0.1');
  // Kept-alive connections would hold the server open after `close`, so they are cut too.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const access = { token: 'token', baseUrl, renewToken: async () => null };
  // The signal is what turns retries on, although it is never aborted here.
  const open = () => new WriteSession({}, access, new AbortController().signal);
  const begun = open();
  expect(await begun.send('新建上传会话', { url: baseUrl })).toMatchObject({ status: 200 });
  // The failure has no `changedInDrive`, so the session treats it as part of the outage and tries
  // again.
  const checkBeforeEnd = async () => (isOnline() ? undefined : { ok: false as const, error: '无法连接' });
  const { filename: path } = import.meta;
  const fileRange = { path, start: 0, end: 9, mtimeMs: statSync(path).mtimeMs };
  const range = { method: 'PUT', url: baseUrl, fileRange, checkBeforeEnd };
  expect(await begun.send('上传文件内容', range)).toMatchObject({ status: 200 });
  // Starting at 1 skips the online index 0, so this session never gets a reply.
  [requests, outageEnd] = [1, Infinity];
  await expect(open().send('新建上传会话', { url: baseUrl })).rejects.toThrow();
  // The counter started at 1, so at most nine requests may have arrived.
  expect(requests).toBeLessThan(11);
});
