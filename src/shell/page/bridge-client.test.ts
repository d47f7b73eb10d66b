import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import type { Frame } from '#shared/bridge/contract';
import { BridgeClient } from './bridge-client.ts';

let server: WebSocketServer;

beforeEach(async () => {
  vi.stubGlobal('WebSocket', WebSocket);
  server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(server, 'listening');
});

afterEach(() => {
  vi.unstubAllGlobals();
  server.close();
});

/** Drops the connection on "cut" and responds to any other call with its name. */
function respondToCalls(socket: WebSocket): void {
  socket.on('message', (data) => {
    const { id, op } = JSON.parse(String(data)) as { id: number; op: string };
    if (op === 'cut') socket.terminate();
    else socket.send(JSON.stringify({ id, value: op } satisfies Frame));
  });
}

test('a lost connection rejects pending calls, and later calls wait for the reconnect', async () => {
  server.on('connection', respondToCalls);
  const client = new BridgeClient(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`, 'key');
  expect(await client.call('early', [])).toBe('early');

  await expect(client.call('cut', [])).rejects.toThrow(
    'ZARN_ERR::{"message":"与后台服务的连接已中断，请重试","code":"BRIDGE_DISCONNECTED"}',
  );
  expect(await client.call('late', [])).toBe('late');
});
