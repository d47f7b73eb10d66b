/*
 * Makes one request through a keep-alive agent and checks that the server's end of the connection
 * is left without an idle timeout.
 */
import { once } from 'node:events';
import { Agent, type IncomingMessage, createServer, get } from 'node:http';
import type { Socket } from 'node:net';
import { expect, test } from 'vitest';
import { listen, portOf } from './serving.ts';

test('an idle connection of the agent stays open, however long the computer sleeps', async () => {
  const server = createServer((_, response) => response.end('x'));
  const connected = once(server, 'connection') as Promise<[Socket]>;
  await listen(server);
  const agent = new Agent({ keepAlive: true });
  const request = get({ port: portOf(server), agent });
  const [response] = (await once(request, 'response')) as [IncomingMessage];
  // The body must be consumed before the connection becomes idle, which is the state under test.
  await once(response.resume(), 'close');
  const [socket] = await connected;
  expect([socket.destroyed, socket.timeout ?? 0]).toEqual([false, 0]);
  agent.destroy();
  server.close();
});
