/*
 * Runs ProxyLogins and AppProxy against real local servers: a proxy that demands a login, and
 * behind it a service that echoes the request body. The proxy answers 407 until challengeFor is
 * satisfied, while startLogin plays the system's side of the exchange. The arrays record what each
 * side saw, and beforeEach renews them along with the servers. It doesn't set offers, so a test
 * that needs an answer from the proxy must do that before it asks for a route.
 */
import { once } from 'node:events';
import { type IncomingMessage, type Server, createServer } from 'node:http';
import { type Socket, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { HttpProxyAgent } from 'http-proxy-agent';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { httpRequest, isConnectError, listen, portOf } from '#core/base';
import type { ProxyAccount, StartProxyLogin } from '#shell/platform/proxy-login';
import { memoryStore } from '../testing/memory-store.ts';
import { AppProxy } from './app-proxy.ts';
import { askForTunnel } from './login-proxy.ts';
import { ProxyLogins } from './proxy-logins.ts';

let service: Server;
let proxy: Server;
/** The logins that the proxy offers. */
let offers: string[];
/** The logins that it got, in order. */
let seen: string[];
/**
 * One entry for each login started; undefined stands for a login without a typed account.
 */
let accounts: (ProxyAccount | undefined)[];
let warnings: string[];
let logins: ProxyLogins;

/** Stands in for Windows. */
const startLogin: StartProxyLogin = (method, _host, account) => {
  accounts.push(account);
  return {
    // The first call has no challenge and gives 'hello'; the challenge 50123 then gives 'answer to
    // 50123', which challengeFor expects.
    next: async (challenge) => Buffer.from(challenge ? `answer to ${challenge}` : 'hello'),
    end: () => undefined,
  };
};

/** Returns the challenge that a request gets, or undefined if it may pass. A login belongs to its connection. */
function challengeFor({ headers, socket }: IncomingMessage): string | undefined {
  const [method = '', token = ''] = (headers['proxy-authorization'] ?? '').split(' ');
  const plain = Buffer.from(token, 'base64').toString();
  if (method) seen.push(`${method} ${plain}`);
  const isKnown = offers.includes(method);
  // The client's port stands for the connection. From port 50123, 'hello' gets the challenge
  // 50123, and only 'answer to 50123' over that same connection passes; an answer sent over a new
  // connection has another port and is refused.
  if (isKnown && (method === 'Basic' || plain === `answer to ${socket.remotePort}`)) return undefined;
  if (!isKnown || plain !== 'hello') return offers.join(', ');
  return `${method} ${btoa(String(socket.remotePort))}`;
}

beforeEach(async () => {
  [seen, accounts, warnings] = [[], [], []];
  service = createServer(async (request, response) => response.end(`got ${await text(request)}`));
  proxy = createServer(async (request, response) => {
    const challenge = challengeFor(request);
    const body = await text(request);
    if (challenge) return void response.writeHead(407, { 'proxy-authenticate': challenge }).end('Log in, please');
    // Forwards to the service whatever host was asked for, so service.test needn't exist. The
    // tunnel below does the same.
    const { text: reply } = await httpRequest(`http://127.0.0.1:${portOf(service)}`, { method: 'POST', body });
    response.end(reply);
  });
  proxy.on('connect', (request, socket: Socket) => {
    const challenge = challengeFor(request);
    // After a CONNECT, Node no longer parses HTTP on the socket. Emitting 'connection' hands it
    // back to the server, so that the next login step can arrive over the same connection.
    if (challenge) {
      // In two pieces, of which the second comes late.
      socket.write(
        `HTTP/1.1 407 Login\r\nproxy-authenticate: ${challenge}\r\ntransfer-encoding: chunked\r\n\r\n6\r\nLog in`,
      );
      setTimeout(() => socket.write('\r\n0\r\n\r\n'), 10);
      // The connection's next request.
      return void proxy.emit('connection', socket);
    }
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    const upstream = connect(portOf(service), '127.0.0.1');
    socket.on('error', () => upstream.destroy());
    socket.pipe(upstream).pipe(socket);
  });
  await Promise.all([listen(service), once(proxy.listen(0), 'listening')]);
  // A new instance per test, because routes are remembered by proxy address.
  logins = new ProxyLogins(startLogin, { warn: (line) => void warnings.push(line) });
});

afterEach(() => {
  for (const server of [service, proxy]) {
    server.close();
    server.closeAllConnections();
  }
});

/** A host that isn't taken for this computer's own. */
const address = (account = '', host = '0.0.0.0') => `http://${account}${host}:${portOf(proxy)}`;

async function ask(route: string): Promise<string[]> {
  // The first agent opens a tunnel with CONNECT, the second sends a plain request to the proxy.
  // Both run at once, and the replies keep this order.
  const agents = [new HttpsProxyAgent(route), new HttpProxyAgent(route)];
  const asked = agents.map((agent) =>
    httpRequest('http://service.test', { method: 'POST', body: 'a question', agent }),
  );
  return (await Promise.all(asked)).map(({ status, text: reply }) => `${status} ${reply}`);
}

test.runIf(process.platform === 'linux').each([
  { name: 'Negotiate', offered: ['Negotiate', 'NTLM'], method: 'Negotiate' },
  { name: 'NTLM', offered: ['NTLM'], method: 'NTLM' },
])('logs in with $name over one connection, for tunnels and for plain requests', async ({ offered, method }) => {
  offers = offered;
  const route = await logins.route(address());
  expect(await ask(route)).toEqual(['200 got a question', '200 got a question']);
  // One 'hello' for the tunnel and one for the plain request: finding the route starts no login by
  // itself, and neither request had to begin again.
  expect(seen.filter((login) => login === `${method} hello`)).toHaveLength(2);
  expect(accounts).toEqual([undefined, undefined]);
  expect(await logins.route(address())).toBe(route);
  // Others who use this computer can't borrow the login.
  const { response } = await askForTunnel(new URL(route), 'service.test:80', `Basic ${btoa('pelvodevu:x')}`);
  expect([response.statusCode, response.headers['proxy-authenticate']]).toEqual([407, 'Basic realm="PelvoDevu"']);
  // The same check for a plain request: the route's password is replaced by 'x', and the local
  // proxy must refuse it.
  const refused = await httpRequest('http://service.test', {
    agent: new HttpProxyAgent(route.replace(/:\w+@/, ':x@')),
  });
  expect(refused.status).toBe(407);
});

test.runIf(process.platform === 'linux')(
  'a typed password is never sent as it is unless the proxy asks for that',
  async () => {
    const typed = address('CORP%5Clin:p%40ss@');
    offers = ['NTLM'];
    expect(await ask(await logins.route(typed))).toEqual(['200 got a question', '200 got a question']);
    // The account arrives decoded: `%5C` is the backslash and `%40` the at sign.
    expect(accounts[0]).toEqual({ username: 'CORP\\lin', password: 'p@ss' });
    expect(seen.join()).not.toMatch(/Basic|p@ss/);

    offers = ['Negotiate', 'Basic'];
    // The first instance would return the route it remembers for this address, so another one has
    // to look at the new offers.
    const other = new ProxyLogins(startLogin, { warn: () => undefined });
    expect(await other.route(typed)).toBe(typed);
  },
);

test('a proxy that asks for no login, or only for a typed one, is used directly', async () => {
  offers = ['Basic'];
  expect(await logins.route(address())).toBe(address());
});

test('so is a proxy that first waits for the target', async () => {
  // Only these timers are faked; the sockets go on working in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  // With its listeners removed, the proxy accepts the CONNECT and leaves it unanswered. Waiting
  // for the event ensures that the request is under way before the clock moves.
  const asked = once(proxy.removeAllListeners('connect'), 'connect');
  const route = logins.route(address());
  await asked;
  vi.advanceTimersByTime(2000);
  expect(await route).toBe(address());
});

test.runIf(process.platform === 'linux')('a proxy at an IPv6 address can be reached', async () => {
  offers = ['NTLM'];
  expect(await ask(await logins.route(address('', '[::]')))).toEqual(['200 got a question', '200 got a question']);
});

test('a proxy that is gone fails requests as it does without a login', async () => {
  const gone = address();
  await new Promise((resolve) => proxy.close(resolve));
  const route = await logins.route(gone);
  // An unreachable proxy gets a local route as well, and both kinds of request through it must
  // still fail with an error that isConnectError accepts.
  expect(route).not.toBe(gone);
  for (const agent of [new HttpsProxyAgent(route), new HttpProxyAgent(route)]) {
    const error: unknown = await httpRequest('http://service.test', { agent }).catch((reason: unknown) => reason);
    expect(isConnectError(error)).toBe(true);
  }
});

test.runIf(process.platform === 'linux')("the login serves the core's requests and the agent's processes", async () => {
  offers = ['Negotiate'];
  const network = new AppProxy({
    dataDir: join(tmpdir(), 'login-proxy-without-settings'),
    platform: { systemProxy: async () => address(), systemNoProxy: () => '', startProxyLogin: startLogin },
    secrets: memoryStore(new Map()),
    log: { info() {}, warn() {}, error() {}, writeAudit() {} },
  });
  // The directory has no settings, so auto mode applies, and service.test, being a name and not an
  // IP address, takes the system proxy.
  await network.load();
  const { HTTPS_PROXY } = await network.childEnvironment();
  expect(HTTPS_PROXY).toMatch(/^http:\/\/pelvodevu:\w+@127\.0\.0\.1:\d+$/);
  expect(network.collectSecretValuesForLogGuard()).toEqual([new URL(HTTPS_PROXY!).password]);
  expect(await network.testAppProxy('http://service.test')).toMatchObject({ ok: true, via: '经系统代理' });

  // The proxy changes its methods behind a route that AppProxy has cached. Its refusal must come
  // through as a failed test with status 407.
  [offers, seen] = [['Kerberos'], []];
  expect(await network.testAppProxy('http://service.test')).toMatchObject({ ok: false, status: 407 });
});
