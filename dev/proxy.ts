import { once } from 'node:events';
import { createServer, request as requestHttp } from 'node:http';
import { type AddressInfo, type Socket, connect } from 'node:net';
import { type NetworkFaults, relay } from './network-faults.ts';

export interface DevelopmentProxy {
  address: string;
  /** When set, clients must authenticate with these credentials. */
  access?: { username: string; password: string };
  /** "host:port" of every forwarded connection. */
  reached: string[];
  /** When set, tunnelled connections are reset, stalled and cut at random. */
  faults?: NetworkFaults;
  close(): Promise<void>;
}

/** A small HTTP proxy that maps every host to loopback, so tests can use names that only resolve through it. */
export async function startProxy(): Promise<DevelopmentProxy> {
  const sockets = new Set<Socket>();
  const authChallenge = { 'Proxy-Authenticate': 'Basic realm="proxy"', 'Content-Length': '0' };

  const isAuthorized = (authorization: string | undefined) => {
    if (!proxy.access) return true;
    const { username, password } = proxy.access;
    return authorization === `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
  };

  const server = createServer((request, response) => {
    const { host, port, pathname, search } = new URL(request.url!);
    if (!isAuthorized(request.headers['proxy-authorization'])) return void response.writeHead(407, authChallenge).end();
    proxy.reached.push(host);
    const { method, headers } = request;
    const upstream = requestHttp(
      { host: '127.0.0.1', port, path: pathname + search, method, headers },
      (upstreamResponse) => {
        upstreamResponse.pipe(response.writeHead(upstreamResponse.statusCode!, upstreamResponse.headers));
      },
    );
    upstream.on('error', () => response.destroy());
    request.pipe(upstream);
  });
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  server.on('connect', (request, socket: Socket, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    if (!isAuthorized(request.headers['proxy-authorization'])) {
      const lines = Object.entries(authChallenge).map(([name, value]) => `${name}: ${value}\r\n`);
      return void socket.end(`HTTP/1.1 407 Proxy Authentication Required\r\n${lines.join('')}\r\n`);
    }
    const upstream = connect(Number(request.url!.split(':').at(-1)), '127.0.0.1', () => {
      proxy.reached.push(request.url!);
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      upstream.write(head);
      relay(socket, upstream, () => proxy.faults);
    });
    upstream.on('error', () => socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n'));
    socket.on('close', () => upstream.destroy());
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const proxy: DevelopmentProxy = {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    reached: [],
    async close() {
      for (const socket of sockets) socket.destroy();
      server.close();
      await once(server, 'close');
    },
  };
  return proxy;
}
