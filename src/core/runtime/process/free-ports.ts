import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';

/** Returns free loopback ports chosen by the operating system. */
export async function findFreePorts(count: number): Promise<number[]> {
  // Keep all ports open at once so that the same one isn't assigned twice.
  const servers = Array.from({ length: count }, () => createServer().listen(0, '127.0.0.1'));
  await Promise.all(servers.map((server) => once(server, 'listening')));
  const ports = servers.map((server) => (server.address() as AddressInfo).port);
  await Promise.all(servers.map((server) => once(server.close(), 'close')));
  return ports;
}
