import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { Agent, type IncomingMessage, type Server, type ServerResponse, createServer, request } from 'node:http';
import { type Socket, connect } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Log, formatError, listen, portOf } from '#core/base';
import type { ProxyLoginMethod, StartProxyLogin } from '#shell/platform/proxy-login';
import { endToEndHeaders } from '../proxies/upstream.ts';

export interface LoginProxyDeps {
  startLogin: StartProxyLogin;
  log: Pick<Log, 'warn'>;
}

/** Some clients, such as git, send the password only when they are asked for it. */
const PASSWORD_NEEDED = { 'proxy-authenticate': 'Basic realm="PelvoDevu"', connection: 'close' };

type Send = (authorization?: string) => Promise<IncomingMessage>;

/** Which login of Windows the proxy asks for. A typed name and password can also be sent as they are, if it allows that. */
export function loginMethodOf({ statusCode, headers }: IncomingMessage, proxy: URL): ProxyLoginMethod | undefined {
  const offered = statusCode === 407 ? (headers['proxy-authenticate'] ?? '') : '';
  const offers = (method: string) => new RegExp(`(^|,)\\s*${method}\\b`, 'i').test(String(offered));
  if (proxy.username && offers('Basic')) return undefined;
  return (['Negotiate', 'NTLM'] as const).find(offers);
}

/** An IPv6 address has brackets only in a URL. */
export const addressOf = ({ hostname, port }: URL) => ({
  host: hostname.replaceAll(/^\[|\]$/g, ''),
  port: Number(port) || 80,
});

/** Asks the proxy for a tunnel to "host:port". The socket is what follows its response. */
export async function askForTunnel(proxy: URL, target: string, authorization?: string, socket?: Socket) {
  const headers = { host: target, ...(authorization && { 'proxy-authorization': authorization }) };
  const createConnection = () => socket ?? connect(addressOf(proxy));
  const asked = request({ method: 'CONNECT', path: target, headers, createConnection }).end();
  const [response, tunnel, head] = (await once(asked, 'connect')) as [IncomingMessage, Socket, Buffer];
  return { response, tunnel, head };
}

/** Returns the connection for the next step of a login, or undefined if that needs a new one. */
async function skipBody({ response, tunnel, head }: Awaited<ReturnType<typeof askForTunnel>>) {
  const { headers, httpVersion } = response;
  const length = Number(headers['content-length']);
  const isChunked = headers['transfer-encoding'] !== undefined;
  const isClosing = /close/i.test(`${headers.connection} ${headers['proxy-connection']}`) || httpVersion === '1.0';
  let body = head;
  while (!isClosing && (isChunked || length >= 0)) {
    if (isChunked ? body.toString('latin1').endsWith('0\r\n\r\n') : body.length >= length) return tunnel;
    await Promise.race([once(tunnel, 'readable'), once(tunnel, 'close')]);
    const chunk = tunnel.read() as Buffer | null;
    if (!chunk) break;
    body = Buffer.concat([body, chunk]);
  }
  tunnel.destroy();
  return undefined;
}

/**
 * A proxy on loopback in front of one that asks for a login of Windows. Other programs don't know these logins, and they
 * take several steps over the same connection.
 */
export class LoginProxy {
  readonly #proxy: URL;
  readonly #deps: LoginProxyDeps;
  readonly password = randomBytes(16).toString('hex');
  readonly #server: Server;

  constructor(proxy: URL, deps: LoginProxyDeps) {
    this.#proxy = proxy;
    this.#deps = deps;
    this.#server = createServer((incoming, response) => void this.#forward(incoming, response));
    this.#server.on('connect', (incoming, socket: Socket, head) => void this.#tunnel(incoming, socket, head));
  }

  /** Returns its address, with the password that keeps other users of the computer out. */
  async start(): Promise<string> {
    await listen(this.#server);
    this.#server.unref();
    return `http://pelvodevu:${this.password}@127.0.0.1:${portOf(this.#server)}`;
  }

  #isAllowed({ headers }: IncomingMessage): boolean {
    return headers['proxy-authorization'] === `Basic ${btoa(`pelvodevu:${this.password}`)}`;
  }

  async #tunnel(incoming: IncomingMessage, client: Socket, head: Buffer): Promise<void> {
    const refuse = (status: number, headers = {}) => {
      const lines = Object.entries({ ...headers, 'content-length': 0 }).map(([name, value]) => `${name}: ${value}\r\n`);
      client.end(`HTTP/1.1 ${status} Refused\r\n${lines.join('')}\r\n`);
    };
    client.on('error', () => client.destroy());
    if (!this.#isAllowed(incoming)) return refuse(407, PASSWORD_NEEDED);
    let socket: Socket | undefined;
    let rest: Buffer = Buffer.alloc(0);
    client.on('close', () => socket?.destroy());
    try {
      const { statusCode = 502 } = await this.#logIn(async (authorization) => {
        const reply = await askForTunnel(this.#proxy, incoming.url!, authorization, socket);
        [socket, rest] = [reply.tunnel, reply.head];
        socket.on('error', () => client.destroy());
        if (reply.response.statusCode === 407) socket = await skipBody(reply);
        return reply.response;
      });
      if (statusCode !== 200 || !socket || client.destroyed) {
        refuse(statusCode);
        return void socket?.destroy();
      }
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      client.write(rest);
      socket.write(head);
      client.pipe(socket).pipe(client);
    } catch (error) {
      this.#fail(error);
      // To the client, the proxy itself can't be reached.
      client.resetAndDestroy();
    }
  }

  async #forward(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isAllowed(incoming)) return void response.writeHead(407, PASSWORD_NEEDED).end();
    // With one connection, each step of the login takes the same.
    const agent = new Agent({ keepAlive: true, maxSockets: 1 });
    try {
      // Each step of the login repeats the request.
      const body = await buffer(incoming);
      const { method, url: path } = incoming;
      const headers = endToEndHeaders(incoming.headers);
      const reply = await this.#logIn(async (authorization) => {
        const login = authorization && { 'proxy-authorization': authorization };
        const asked = request({
          ...addressOf(this.#proxy),
          method,
          path,
          headers: { ...headers, ...login },
          agent,
        }).end(body);
        const [received] = (await once(asked, 'response')) as [IncomingMessage];
        if (received.statusCode === 407) await buffer(received);
        return received;
      });
      response.writeHead(reply.statusCode!, reply.rawHeaders);
      await pipeline(reply, response);
    } catch (error) {
      this.#fail(error);
      incoming.socket.resetAndDestroy();
    } finally {
      agent.destroy();
    }
  }

  /** Returns the response to the last step. */
  async #logIn(send: Send): Promise<IncomingMessage> {
    const { hostname } = this.#proxy;
    const [username, password] = [decodeURIComponent(this.#proxy.username), decodeURIComponent(this.#proxy.password)];
    const account = username ? { username, password } : undefined;
    let response = await send();
    const method = loginMethodOf(response, this.#proxy);
    if (!method) {
      if (response.statusCode !== 407 || !account) return response;
      return send(`Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`);
    }
    const login = this.#deps.startLogin(method, hostname, account);
    try {
      let challenge: string | undefined;
      do {
        const received = challenge === undefined ? undefined : Buffer.from(challenge, 'base64');
        const token = await login.next(received).catch((error: unknown) => this.#fail(error));
        // The user then reads that the proxy wants a login.
        if (!token) return response;
        response = await send(`${method} ${token.toString('base64')}`);
        const offered = String(response.headers['proxy-authenticate']);
        challenge = new RegExp(`(?:^|,)\\s*${method} +([\\w+/=]+)`, 'i').exec(offered)?.[1];
      } while (response.statusCode === 407 && challenge);
      return response;
    } finally {
      login.end();
    }
  }

  #fail(error: unknown): undefined {
    this.#deps.log.warn(`[proxy] 经代理登录失败: ${formatError(error)}`);
  }
}
