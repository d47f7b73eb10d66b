/*
 * Carries JSON frames over a WebSocket to the agent on 127.0.0.1. Opening polls the port until it
 * accepts TCP connections, then creates a socket and attaches its handlers, which parse incoming
 * messages and pass them to the events object. A socket that closes by itself starts a series of
 * reconnection attempts with growing delays. At most one socket is current and the acknowledgement
 * belongs to it, so dropping the socket clears both and reports the disconnect.
 */
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { errorMessage } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import { isConnectionAck } from './frames.ts';
import {
  type E2aTransport,
  type E2aTransportEvents,
  runningAgent,
  type TransportDeps,
  TransportError,
} from './transport.ts';
import { waitForTcp } from './wait-for-tcp.ts';

/** The agent's process exists long before it listens. */
const LISTEN_TIMEOUT_MS = 90_000;
const OPEN_TIMEOUT_MS = 8_000;
const HEARTBEAT_MS = 30_000;
const RECONNECT_BASE_MS = 1_000;
const RECONNECT_MAX_MS = 15_000;

/** Exchanges frames over the agent server's loopback port, one per message. Reconnects until it is disconnected. */
export class AgentSocketTransport implements E2aTransport {
  readonly keepsSession = false;
  readonly #deps: TransportDeps;
  readonly #events: E2aTransportEvents;
  #socket: WebSocket | undefined;
  #isAcknowledged = false;
  #opening: Promise<void> | undefined;
  /** Aborted by `disconnect`. */
  #wanted = new AbortController();
  #reconnectTimer: NodeJS.Timeout | undefined;

  constructor(deps: TransportDeps, events: E2aTransportEvents) {
    this.#deps = deps;
    this.#events = events;
  }

  get endpoint(): string {
    return `ws://127.0.0.1:${this.#deps.getAgent()?.port ?? '?'}`;
  }

  async connect(): Promise<void> {
    if (this.#socket) return;
    // Concurrent callers share one attempt. It is cleared once settled, so a failed attempt
    // doesn't block the next.
    this.#opening ??= this.#open(this.#wanted.signal).finally(() => (this.#opening = undefined));
    return this.#opening;
  }

  disconnect(): void {
    this.#wanted.abort();
    // An aborted signal stays aborted, so later connections need a new controller.
    this.#wanted = new AbortController();
    clearTimeout(this.#reconnectTimer);
    this.#drop();
  }

  isAcknowledged(): boolean {
    return this.#isAcknowledged;
  }

  send(frame: object): void {
    if (this.#socket?.readyState !== WebSocket.OPEN) {
      throw new TransportError('连接未建立，无法发送消息', 'NOT_CONNECTED');
    }
    this.#deps.onFrame?.('out', frame);
    this.#socket.send(JSON.stringify(frame));
  }

  async #open(signal: AbortSignal): Promise<void> {
    const port = runningAgent(this.#deps)?.port;
    const isExpected = () => !signal.aborted && runningAgent(this.#deps) !== undefined;
    if (port === undefined || !(await waitForTcp(port, LISTEN_TIMEOUT_MS, isExpected))) {
      throw new TransportError('子进程不可用（未运行或已退出）', 'CONNECT_FAILED');
    }
    const socket = new WebSocket(this.endpoint, { handshakeTimeout: OPEN_TIMEOUT_MS });
    // A "close" event follows every error.
    socket.on('error', () => undefined);
    // Attach synchronously: the acknowledgement may arrive together with the upgrade response.
    socket.once('open', () => signal.aborted || this.#attach(socket));
    try {
      // The handler registered above runs first, so the socket is already attached when this wait
      // ends. An error or `disconnect` makes it reject.
      await once(socket, 'open', { signal });
    } catch (cause) {
      socket.terminate();
      throw new TransportError(`连接失败: ${errorMessage(cause)}`, 'CONNECT_FAILED', { cause });
    }
  }

  #attach(socket: WebSocket): void {
    this.#socket = socket;
    let isAlive = true;
    const heartbeat = setInterval(() => {
      // Nothing has arrived since the last ping. A link that is silent from the start is pinged at
      // 30 s and terminated at 60 s.
      if (!isAlive) return socket.terminate();
      isAlive = false;
      socket.ping();
    }, HEARTBEAT_MS).unref();
    socket.on('pong', () => (isAlive = true));
    socket.on('message', (data: Buffer) => {
      isAlive = true;
      if (this.#socket === socket) this.#receive(parseJson(data.toString()));
    });
    socket.once('close', () => {
      clearInterval(heartbeat);
      if (this.#socket !== socket) return;
      // Scheduled before the drop, so that a disconnect handler calling `disconnect` still cancels
      // the timer.
      this.#reconnectAfter(RECONNECT_BASE_MS);
      this.#drop();
    });
  }

  #receive(message: unknown): void {
    if (message === undefined) return this.#deps.log.warn('[E2A][ws] 入站消息不是合法 JSON，已跳过');
    if (isConnectionAck(message)) this.#isAcknowledged = true;
    this.#deps.onFrame?.('in', message);
    this.#events.onMessage(message);
  }

  #reconnectAfter(delayMs: number): void {
    const { signal } = this.#wanted;
    // Failed attempts wait 1, 2, 4, 8 and then 15 seconds, as 16 exceeds the limit. The signal
    // captured here ends the series after `disconnect`.
    const retry = () => signal.aborted || this.#reconnectAfter(Math.min(2 * delayMs, RECONNECT_MAX_MS));
    clearTimeout(this.#reconnectTimer);
    this.#reconnectTimer = setTimeout(() => {
      this.connect().then(() => this.#events.onReconnect(), retry);
    }, delayMs).unref();
  }

  #drop(): void {
    const socket = this.#socket;
    if (!socket) return;
    // Cleared before terminating, so the close handler no longer sees its socket as current and
    // neither reconnects nor reports a second disconnect.
    this.#socket = undefined;
    this.#isAcknowledged = false;
    socket.terminate();
    this.#events.onDisconnect();
  }
}
