import { createServer as createHttpServer, type IncomingMessage } from 'node:http';
import { createServer, type Server, type Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Log, listen, portOf } from '#core/base';
import type { LocalAuth } from '#core/runtime';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { parseJson } from '#shared/lib/json';
import { isPluginSkillRequest } from '../frames/inbound.ts';
import { verifyLocalClient, verifyPipeAuthFrame } from './local-auth.ts';

const PIPE_AUTH_TIMEOUT_MS = 10_000;

/** `value` is undefined if the text isn't JSON. A frame from the pipe has only a value. */
export interface RelayFrame {
  text: string;
  value: unknown;
}

export interface LocalServersDeps {
  log: Log;
  localAuth: LocalAuth;
  pipePath: string;
  onChannelFrame(frame: RelayFrame): void;
  onPluginFrame(frame: RelayFrame): void;
  /** The channel's connection has ended, and no newer one has replaced it. */
  onChannelLost(): void;
}

type Channel = { kind: 'ws'; socket: WebSocket } | { kind: 'pipe'; socket: Socket };

/** Where the gateway's phone channel and local plug-ins connect: a loopback WebSocket server and a pipe. */
export class LocalServers {
  readonly #deps: LocalServersDeps;
  #servers: Server[] = [];
  #listening: Promise<unknown> | undefined;
  /** Chosen by the system, and then kept because it is in the gateway's configuration. */
  #port = 0;
  /** Only the newest connection stays, or the gateway would run every prompt twice. */
  #channel: Channel | undefined;
  readonly #plugins = new Set<WebSocket>();
  readonly #connections = new Set<Socket>();

  constructor(deps: LocalServersDeps) {
    this.#deps = deps;
  }

  /** Returns the WebSocket server's URL, or undefined if it has never been able to listen. Never rejects. */
  async start(): Promise<string | undefined> {
    await (this.#listening ??= Promise.all([this.#startLocalServer(), this.#startLocalPipeServer()]));
    return this.#port ? `ws://127.0.0.1:${this.#port}` : undefined;
  }

  stop(): void {
    const servers = this.#servers.splice(0);
    for (const server of servers) server.close();
    // A server that is still binding ignores the first close.
    void this.#listening?.then(() => servers.forEach((server) => server.close()));
    this.#listening = undefined;
    this.#channel = undefined;
    for (const connection of this.#connections) connection.destroy();
  }

  describeChannels(): string {
    const kind = this.#channel?.kind;
    return `ws=${Number(kind === 'ws')} pipe=${Number(kind === 'pipe')}`;
  }

  /** Returns false if no channel is connected. */
  sendToChannel({ text, value }: RelayFrame): boolean {
    const { log } = this.#deps;
    const channel = this.#channel;
    if (!channel) return false;
    const fields = value === undefined ? [] : ['msgType', 'method', 'sessionId', 'taskId'];
    const summary = fields.map((name) => `${name}=${[fieldsOf(value)[name]].join()} `).join('');
    log.info(`[cloud-relay][云→渠道] ${summary}len=${text.length} ${this.describeChannels()}`);
    try {
      if (channel.kind === 'ws') channel.socket.send(text);
      else if (value !== undefined) channel.socket.write(encodeFrame(value));
    } catch (error) {
      log.warn(`[cloud-relay][云→渠道] ${channel.kind === 'ws' ? 'WS ' : '管道'}转发失败: ${errorMessage(error)}`);
    }
    return true;
  }

  forwardToPlugin(text: string): void {
    if (this.#plugins.size === 0) this.#deps.log.warn('[cloud-relay] 无已连接的 invoke plugin 客户端，插件下行未送达');
    for (const plugin of this.#plugins) plugin.send(text);
  }

  #own(server: Server): void {
    this.#servers.push(server);
    server.on('connection', (connection) => {
      this.#connections.add(connection);
      connection.on('error', () => undefined).on('close', () => this.#connections.delete(connection));
    });
  }

  async #startLocalServer(): Promise<void> {
    const sockets = new WebSocketServer({ noServer: true });
    const server = createHttpServer((_request, response) => response.writeHead(426).end());
    server.on('upgrade', (request, connection, head) =>
      sockets.handleUpgrade(request, connection, head, (socket) => this.#acceptSocket(socket, request)),
    );
    this.#own(server);
    await new Promise<void>((resolve) => {
      server.on('error', (error) => resolve(this.#deps.log.warn(`[cloud-relay] 本地中转启动失败: ${error.message}`)));
      server.on('close', resolve);
      server.listen(this.#port, '127.0.0.1', () => {
        this.#port = portOf(server);
        resolve();
      });
    });
  }

  async #startLocalPipeServer(): Promise<void> {
    const { log, pipePath } = this.#deps;
    const server = createServer((socket) => this.#acceptPipe(socket));
    this.#own(server);
    try {
      await listen(server, pipePath);
      log.info(`[cloud-relay] 本地中转已监听命名管道 ${pipePath}`);
    } catch (error) {
      log.warn(`[cloud-relay] 管道中转启动失败: ${errorMessage(error)}`);
    }
  }

  #acceptSocket(socket: WebSocket, { headers }: IncomingMessage): void {
    const { log, localAuth, onChannelFrame, onPluginFrame } = this.#deps;
    socket.on('error', () => undefined);
    if (!verifyLocalClient(localAuth, headers)) {
      log.warn('[cloud-relay] 本地中转连接鉴权失败，拒绝');
      return socket.close(4001, 'unauthorized');
    }
    const isPlugin = String(headers['x-relay-role']).toLowerCase() === 'plugin';
    log.info(`[cloud-relay] 本机 ${isPlugin ? 'invoke plugin ' : 'pelvo 渠道'}已连入本地中转`);
    if (isPlugin) this.#plugins.add(socket.on('close', () => this.#plugins.delete(socket)));
    else this.#replaceChannel({ kind: 'ws', socket });

    socket.on('message', (data: Buffer) => {
      const text = data.toString();
      const frame = { text, value: parseJson(text) };
      if (isPlugin || isPluginSkillRequest(fieldsOf(frame.value))) onPluginFrame(frame);
      else onChannelFrame(frame);
    });
  }

  #acceptPipe(socket: Socket): void {
    const { log, localAuth, onChannelFrame } = this.#deps;
    const decoder = new FrameDecoder();
    let isAuthenticated = false;
    const receive = (value: unknown) => {
      if (socket.destroyed) return;
      if (isAuthenticated) return onChannelFrame({ text: '', value });
      isAuthenticated = verifyPipeAuthFrame(localAuth, value);
      if (!isAuthenticated) {
        log.warn('[cloud-relay] 管道中转连接鉴权失败，断开');
        return void socket.destroy();
      }
      socket.setTimeout(0);
      log.info('[cloud-relay] 本机 pelvo 渠道已连入本地中转（管道）');
      this.#replaceChannel({ kind: 'pipe', socket });
    };
    socket.setTimeout(PIPE_AUTH_TIMEOUT_MS, () => socket.destroy());
    socket.on('data', (chunk: Buffer) => decoder.read(chunk, receive, () => socket.destroy()));
  }

  #replaceChannel(channel: Channel): void {
    const { log, onChannelLost } = this.#deps;
    const stale = this.#channel;
    this.#channel = channel;
    channel.socket.on('close', () => {
      if (this.#channel !== channel) return;
      this.#channel = undefined;
      onChannelLost();
    });
    if (!stale) return;
    log.warn(
      `[cloud-relay] 新渠道连接接入，断开既有${stale.kind === 'ws' ? ' WS ' : '管道'}渠道连接（防下行广播放大）`,
    );
    if (stale.kind === 'ws') stale.socket.close(4000, 'replaced by newer channel connection');
    else stale.socket.destroy();
  }
}
