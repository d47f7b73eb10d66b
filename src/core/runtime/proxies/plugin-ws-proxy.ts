import { randomUUID } from 'node:crypto';
import { type Agent, type IncomingMessage, STATUS_CODES, type Server, createServer } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer } from 'ws';
import { type MarketAuth, buildMarketHeaders, resolveMarketAuth } from '#core/account';
import {
  type Log,
  formatError,
  maskIdentifier,
  maskSecret,
  tlsOptions,
  isBearer,
  listen,
  portOf,
  sendJson,
} from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { ToolAccess } from './cloud-call.ts';

const PATH = '/mcp/run';
const TAG = '[plugin-ws-proxy]';
const HANDSHAKE_TIMEOUT_MS = 30_000;

export interface PluginWsProxyDeps extends ToolAccess {
  token(): string;
  /** URL of the cloud's plug-in channel. */
  pluginChannel(): string;
  log: Log;
}

/** The service responded to the WebSocket handshake with an HTTP status instead of upgrading. */
class HandshakeError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`Unexpected server response: ${status}`);
    this.status = status;
  }
}

/** Relays WebSocket traffic between the agent's plug-ins and the cloud's plug-in channel. */
export class PluginWsProxy {
  readonly #deps: PluginWsProxyDeps;
  #server: Server | undefined;
  #sockets: WebSocketServer | undefined;

  constructor(deps: PluginWsProxyDeps) {
    this.#deps = deps;
  }

  async start(): Promise<void> {
    const server = createServer((_request, response) =>
      sendJson(response, 404, { error: { message: 'plugin ws proxy only serves /mcp/run upgrade' } }),
    );
    server.on('upgrade', (request, socket, head) => void this.#handleUpgrade(request, socket, head));
    await listen(server);
    this.#server = server;
    this.#sockets = new WebSocketServer({ noServer: true, autoPong: false });
  }

  dispose(): void {
    for (const client of this.#sockets?.clients ?? []) client.terminate();
    this.#sockets = undefined;
    this.#server?.close();
    this.#server?.closeAllConnections();
    this.#server = undefined;
  }

  /** The URL given to the agent. */
  get url(): string {
    if (!this.#server) throw new Error('plugin-ws-proxy 未 start');
    return `ws://127.0.0.1:${portOf(this.#server)}${PATH}`;
  }

  async #handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { log } = this.#deps;
    // The agent may disconnect before the handshake completes.
    socket.on('error', () => undefined);
    try {
      if (!this.#checkUpgrade(request, socket)) return;
      const upstream = await this.#connect(request, socket);
      if (!upstream) return;
      if (!this.#sockets || socket.destroyed) {
        upstream.terminate();
        return rejectUpgrade(socket, 500, 'plugin ws proxy not ready');
      }
      this.#sockets.handleUpgrade(request, socket, head, (client) => {
        pipeSockets(client, upstream);
        upstream.resume();
      });
    } catch (error) {
      log.error(`${TAG} upgrade 处理异常: ${formatError(error)}`);
      rejectUpgrade(socket, 500, 'plugin ws proxy internal error');
    }
  }

  #checkUpgrade({ headers, url = '' }: IncomingMessage, socket: Duplex): boolean {
    const { token, log } = this.#deps;
    const path = url.split('?')[0]!;
    if (!isBearer(headers.authorization, token())) {
      log.warn(`${TAG} 拒绝请求：pluginWsToken 不匹配（${url}）`);
      rejectUpgrade(socket, 401, 'plugin ws proxy auth failed (invalid plugin token)');
    } else if (!path.includes(PATH)) {
      log.warn(`${TAG} 拒绝请求：路径不含 /mcp/run（${path}）`);
      rejectUpgrade(socket, 404, 'plugin ws proxy only serves /mcp/run');
    } else {
      return true;
    }
    return false;
  }

  /** Returns the upstream socket, or undefined after rejecting the agent's upgrade request. */
  async #connect(request: IncomingMessage, socket: Duplex): Promise<WebSocket | undefined> {
    const { account, pluginChannel, log } = this.#deps;
    const url = pluginChannel();
    if (!/^wss?:\/\//i.test(url) || !URL.canParse(url)) {
      rejectUpgrade(socket, 503, 'plugin ws proxy upstream url invalid');
      return undefined;
    }
    const refusal = await this.#deps.requireHost(url).then(() => undefined, errorMessage);
    if (refusal) {
      rejectUpgrade(socket, 403, refusal);
      return undefined;
    }
    const auth = await this.#authorize(url);
    if (!auth) {
      log.warn(`${TAG} 拒绝请求：businessCredential 未就绪`);
      rejectUpgrade(socket, 401, 'business credential not ready, please login first');
      return undefined;
    }
    const traceId = headerOf(request, 'x-quov-trace-id') || randomUUID().replaceAll('-', '');
    const pluginSession = headerOf(request, 'x-plugin-session-id');
    const open = (access: MarketAuth, note = '') => {
      log.info(describeHandshake('upstream_connect', access, traceId, url) + note);
      return this.#openUpstream(url, {
        ...buildMarketHeaders(access),
        'x-request-from': 'pelvoDevu',
        'x-quov-trace-id': traceId,
        ...(pluginSession && { 'x-plugin-session-id': pluginSession }),
      });
    };
    try {
      const upstream = await open(auth).catch(async (error: unknown) => {
        if (!(error instanceof HandshakeError) || error.status !== 401) throw error;
        log.warn(`${TAG} 上游 401：作废 businessCredential 并重建后重试一次`);
        await account.invalidate();
        const renewed = await this.#authorize(url);
        if (!renewed || renewed.credential === auth.credential) throw error;
        return open(renewed, ' retry=1');
      });
      log.info(describeHandshake('handshake_ok', auth, traceId, url));
      return upstream;
    } catch (error) {
      const status = error instanceof HandshakeError && error.status >= 400 ? error.status : 502;
      log.warn(`${describeHandshake('handshake_reject', auth, traceId, url)} status=${status}`);
      rejectUpgrade(socket, status, errorMessage(error));
      return undefined;
    }
  }

  async #authorize(url: string): Promise<MarketAuth | undefined> {
    return resolveMarketAuth(this.#deps.account, url).catch(() => undefined);
  }

  /**
   * Unencrypted URLs bypass the network proxy. Unlike `requestWithProxyFallback`, this also retries after a timeout,
   * because a firewall may drop direct connections silently.
   */
  async #openUpstream(url: string, headers: Record<string, string>): Promise<WebSocket> {
    const { routes, log } = this.#deps;
    if (!/^wss:/i.test(url)) return connectWs(url, headers);
    const agent = await routes.resolveAppProxyAgent(url).catch(() => undefined);
    try {
      return await connectWs(url, headers, agent);
    } catch (error) {
      if (agent || error instanceof HandshakeError) throw error;
      const fallback = await routes.resolveFallbackAgent(url).catch(() => undefined);
      if (!fallback) throw error;
      log.warn(`${TAG} 直连失败，改经系统代理重试: ${url}`);
      return connectWs(url, headers, fallback);
    }
  }
}

function headerOf({ headers }: IncomingMessage, name: string): string | undefined {
  return [headers[name]].flat()[0];
}

function connectWs(url: string, headers: Record<string, string>, agent?: Agent): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    const limits = { handshakeTimeout: HANDSHAKE_TIMEOUT_MS, autoPong: false };
    const socket = new WebSocket(url, { headers, agent, ...limits, ...tlsOptions() });
    socket.once('open', () => {
      // Hold incoming messages until the agent's socket is connected.
      socket.pause();
      resolve(socket);
    });
    // Also prevents later errors from crashing the process. The relay adds its own listener.
    socket.on('error', reject);
    socket.once('unexpected-response', (request, response) => {
      reject(new HandshakeError(response.statusCode ?? 502));
      request.destroy();
    });
  });
}

function describeHandshake(phase: string, auth: MarketAuth, trace: string, url: string): string {
  const access = `cred=${maskSecret(auth.credential)} credSrc=locker x-uid=${maskIdentifier(auth.uid)}`;
  const device = `x-device-id=${maskIdentifier(auth.deviceId)}`;
  return `${TAG} mcp/run handshake phase=${phase} ${access} ${device} x-quov-trace-id=${trace} url=${url}`;
}

function rejectUpgrade(socket: Duplex, status: number, message: string): void {
  if (socket.destroyed || socket.writableEnded) return;
  const head = [
    `HTTP/1.1 ${status} ${STATUS_CODES[status] ?? 'Error'}`,
    'Connection: close',
    'Content-Type: text/plain; charset=utf-8',
    `Content-Length: ${Buffer.byteLength(message)}`,
  ];
  socket.end(`${head.join('\r\n')}\r\n\r\n${message}`, () => socket.destroy());
}

function pipeSockets(one: WebSocket, other: WebSocket): void {
  relay(one, other);
  relay(other, one);
}

function relay(from: WebSocket, to: WebSocket): void {
  const isOpen = () => to.readyState === WebSocket.OPEN;
  from.on('message', (data, isBinary) => isOpen() && to.send(data, { binary: isBinary }));
  from.on('ping', (data) => isOpen() && to.ping(data));
  from.on('pong', (data) => isOpen() && to.pong(data));
  from.on('close', (code, reason) => {
    if (to.readyState > WebSocket.OPEN) return;
    try {
      to.close(code, reason);
    } catch {
      // Reserved close codes, such as 1006, can't be sent.
      to.terminate();
    }
  });
  from.on('error', () => to.terminate());
}
