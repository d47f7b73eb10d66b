/*
 * Runs the client and the WebSocket transport against a local server that acknowledges each
 * connection and answers each request except `crash`, for which it cuts the socket. Checks that
 * the pending request fails and that the link then comes back without a caller asking for it.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { ScriptedAgent } from '../testing/scripted-agent.ts';
import { RezuveVovizClient } from './client.ts';
import { AgentSocketTransport } from './websocket-transport.ts';

test('handshakes without a token, and again after reconnecting by itself', async () => {
  const methods: string[] = [];
  const states: string[] = [];
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) => {
    socket.send(JSON.stringify({ type: 'event', event: 'connection.ack' }));
    socket.on('message', (data: Buffer) => {
      const { request_id, method } = JSON.parse(data.toString()) as { request_id: string; method: string };
      methods.push(method);
      // No answer is sent, so the request can only end through the disconnect.
      if (method === 'crash') socket.terminate();
      else socket.send(JSON.stringify({ request_id, is_final: true, body: { result: {} } }));
    });
  });
  await once(server, 'listening');
  const agent = { ...new ScriptedAgent().getAgent(), port: (server.address() as AddressInfo).port };
  const client = new RezuveVovizClient({
    createTransport: (events) => new AgentSocketTransport({ log: { warn() {} }, getAgent: () => agent }, events),
    onConnect: () => states.push('connected'),
    onDisconnect: () => states.push('disconnected'),
    onStreamEvent() {},
  });
  onTestFinished(() => {
    client.disconnect();
    server.close();
  });

  await expect(client.request('crash')).rejects.toThrow('连接断开');
  await vi.waitFor(() => expect(states).toEqual(['connected', 'disconnected', 'connected']));
  // The second `connected` is reported after both initializing requests have been answered, so the
  // list is complete by now. They run again because this transport keeps no session.
  expect(methods).toEqual(['initialize', 'agent.reload_config', 'crash', 'initialize', 'agent.reload_config']);
});
