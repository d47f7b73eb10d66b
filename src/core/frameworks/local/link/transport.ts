import type { Readable, Writable } from 'node:stream';
import type { Log } from '#core/base';
import { errorMessage, ZarnError } from '#shared/lib/errors';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { FrameAligner } from './frame-aligner.ts';
import { isConnectionAck } from './frames.ts';

/** The current agent server process and the token it expects. */
export interface AgentAttachment {
  child: AgentChild;
  token: string;
  /** The port that it listens on in WebSocket mode. */
  port?: number;
}

/** The subset of `ChildProcess` that the transport uses. */
interface AgentChild {
  pid?: number;
  exitCode: number | null;
  signalCode: NodeJS.Signals | null;
  killed?: boolean;
  stdin: Writable | null;
  stdout: Readable | null;
  once(event: 'exit', listener: () => void): unknown;
}

export interface E2aTransport {
  readonly endpoint: string;
  /** Whether an acknowledged link outlives `disconnect`, so that reconnecting needs no handshake. */
  readonly keepsSession: boolean;
  connect(): Promise<void>;
  disconnect(): void;
  send(frame: object): void;
  /** Whether the current agent process has acknowledged this link. It only does so once. */
  isAcknowledged(): boolean;
}

export interface E2aTransportEvents {
  onMessage(message: unknown): void;
  /** Called at most once per connection, when it breaks or is closed. */
  onDisconnect(): void;
  /** Called when the transport has reconnected by itself. */
  onReconnect(): void;
}

export class TransportError extends ZarnError {}

export type FrameObserver = (direction: 'in' | 'out', frame: unknown) => void;

export interface TransportDeps {
  log: Pick<Log, 'warn'>;
  /** Called on each connect, so an agent restart is picked up automatically. */
  getAgent(): AgentAttachment | undefined;
  onFrame?: FrameObserver;
}

export function runningAgent({ getAgent }: TransportDeps): AgentAttachment | undefined {
  const agent = getAgent();
  return agent?.child.exitCode === null && agent.child.signalCode === null && !agent.child.killed ? agent : undefined;
}

/** One child's streams. They are read for the child's whole lifetime to keep the frame boundaries. */
interface Link {
  child: AgentChild;
  acknowledged: boolean;
}

/** Time to read remaining output after the agent exits. A tool it started may keep the pipe from closing. */
const EXIT_DRAIN_MS = 500;

/** Exchanges frames over the agent server's stdin and stdout. */
export class StdioTransport implements E2aTransport {
  readonly keepsSession = true;
  readonly #deps: TransportDeps;
  readonly #events: E2aTransportEvents;
  #link: Link | undefined;
  #connected = false;

  constructor(deps: TransportDeps, events: E2aTransportEvents) {
    this.#deps = deps;
    this.#events = events;
  }

  get endpoint(): string {
    return `stdio:pid=${this.#deps.getAgent()?.child.pid ?? '?'}`;
  }

  async connect(): Promise<void> {
    const agent = runningAgent(this.#deps);
    if (!agent) throw new TransportError('子进程不可用（未运行或已退出）', 'CONNECT_FAILED');
    if (!agent.child.stdin?.writable || !agent.child.stdout?.readable) {
      throw new TransportError('子进程 stdio 未以 pipe 模式打开', 'CONNECT_FAILED');
    }
    if (this.#link?.child !== agent.child) {
      this.disconnect();
      this.#open(agent);
    }
    if (!this.#connected && !this.isAcknowledged()) authenticate(agent);
    this.#connected = true;
  }

  disconnect(): void {
    if (!this.#connected) return;
    this.#connected = false;
    this.#events.onDisconnect();
  }

  isAcknowledged(): boolean {
    return this.#link?.acknowledged === true && this.#link.child === runningAgent(this.#deps)?.child;
  }

  send(frame: object): void {
    const stdin = this.#link?.child.stdin;
    if (!this.#connected || !stdin?.writable) {
      throw new TransportError('连接未建立，无法发送消息', 'NOT_CONNECTED');
    }
    const bytes = encodeFrame(frame);
    this.#deps.onFrame?.('out', frame);
    stdin.write(bytes);
  }

  #open({ child }: AgentAttachment): void {
    const link: Link = { child, acknowledged: false };
    this.#link = link;
    const aligner = new FrameAligner();
    const decoder = new FrameDecoder();
    const drop = () => this.#dropConnection(link);
    const dropAfterDrain = () => void setTimeout(drop, EXIT_DRAIN_MS).unref();
    child.stdout!.on('data', (chunk: Buffer) => this.#read(link, aligner, decoder, chunk));
    child.stdout!.once('close', drop);
    child.once('exit', dropAfterDrain);
    child.stdin!.once('error', dropAfterDrain);
  }

  #dropConnection(link: Link): void {
    if (this.#link !== link) return;
    this.#link = undefined;
    this.disconnect();
  }

  #read(link: Link, aligner: FrameAligner, decoder: FrameDecoder, chunk: Buffer): void {
    const receive = (message: unknown) => this.#receive(link, message);
    const warn = ({ message }: { message: string }) =>
      this.#deps.log.warn(
        `[E2A][stdio] 入站帧解码失败，已跳过：${message}（chunk=${chunk.length}B，未成帧残留=${decoder.pendingBytes()}B）`,
      );
    const { pieces, skippedBytes } = aligner.align(chunk);
    if (skippedBytes > 0) warn({ message: `${skippedBytes}B 不属于任何帧` });
    for (const piece of pieces) decoder.read(piece, receive, warn);
  }

  #receive(link: Link, message: unknown): void {
    if (this.#link !== link) return;
    if (isConnectionAck(message)) link.acknowledged = true;
    if (!this.#connected) return;
    this.#deps.onFrame?.('in', message);
    this.#events.onMessage(message);
  }
}

function authenticate({ child, token }: AgentAttachment): void {
  try {
    child.stdin!.write(encodeFrame({ type: 'auth', token }));
  } catch (cause) {
    throw new TransportError(`鉴权帧写入失败: ${errorMessage(cause)}`, 'CONNECT_FAILED', { cause });
  }
}
