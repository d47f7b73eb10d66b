import { randomUUID } from 'node:crypto';
import { AGENT_START_LIMIT_MS } from '#shared/agent/runtime';
import { BoundedMap } from '#shared/lib/bounded-map';
import type { Fields } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';
import { unlessCancelled } from './cancellation.ts';
import { diskFullText } from './disk-full.ts';
import {
  buildEnvelope,
  isConnectionAck,
  isLast,
  readResponseFrame,
  unwrapResult,
  type E2aResponseFrame,
} from './frames.ts';
import { Replies } from './replies.ts';
import type { E2aTransport, E2aTransportEvents } from './transport.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const ADMISSION_TIMEOUT_MS = 15_000;
const INITIALIZE_TIMEOUT_MS = 10_000;
const RELOAD_CONFIG_TIMEOUT_MS = 15_000;
const ACKNOWLEDGEMENT = 'connection.ack';

export interface ClientDeps {
  createTransport(events: E2aTransportEvents): E2aTransport;
  /** Called when the transport is open and the handshake begins. */
  onHandshakeStart?(): void;
  onConnect(): void;
  onDisconnect(): void;
  /** Called when the agent has left a request unanswered. */
  onTimeout?(): void;
  /** Receives every frame but the responses to plain requests, including frames that the agent sends on its own. */
  onStreamEvent(frame: E2aResponseFrame): void;
}

export interface StreamOptions {
  requestId: string;
  metadata?: object;
}

export interface AcceptedStreamOptions extends StreamOptions {
  signal: AbortSignal;
  /** Called just before the request is sent. The agent may start working from this point. */
  onSubmitted(): void;
}

/** Sends a request to the agent and resolves with its result. */
export type AgentRequest = (method: string, params?: Fields, timeoutMs?: number) => Promise<Fields>;

/** Sends requests to the agent server. Connects on demand. */
export class RezuveVovizClient {
  readonly #deps: ClientDeps;
  readonly #transport: E2aTransport;
  readonly #acknowledgement = new Replies<void>();
  readonly #replies = new Replies<E2aResponseFrame>();
  readonly #admissions = new Replies<E2aResponseFrame>();
  /** Plain requests that timed out. A late failure of one must not fail its conversation's turn. */
  readonly #timedOut = new BoundedMap<true>();
  /** Stream frames buffered while `holdStreams` is in effect. */
  readonly #held: E2aResponseFrame[] = [];
  #holds = 0;
  #isOpen = false;
  #connected = false;
  #connecting: Promise<void> | undefined;

  constructor(deps: ClientDeps) {
    this.#deps = deps;
    this.#transport = deps.createTransport({
      onMessage: (message) => this.#receive(message),
      onDisconnect: () => this.#drop('连接断开', '连接断开（未收到 connection.ack）'),
      onReconnect: () => void this.connect().catch(() => undefined),
    });
  }

  get endpoint(): string {
    return this.#transport.endpoint;
  }

  isConnected(): boolean {
    return this.#connected && this.#transport.isAcknowledged();
  }

  async connect(): Promise<void> {
    if (this.isConnected()) return;
    this.#connecting ??= this.#handshake().finally(() => {
      this.#connecting = undefined;
    });
    return this.#connecting;
  }

  disconnect(): void {
    this.#drop('连接已关闭');
    this.#transport.disconnect();
  }

  /** Resolves with the response's result, or rejects on an error response. */
  async request(method: string, params: Fields = {}, timeoutMs = REQUEST_TIMEOUT_MS): Promise<Fields> {
    await this.connect();
    return this.#exchange(method, params, timeoutMs);
  }

  /** Resolves once the request is sent. */
  async requestStream(method: string, params: Fields, options: StreamOptions): Promise<void> {
    await this.connect();
    this.#transport.send(buildEnvelope(options.requestId, method, params, true, options.metadata));
  }

  /** Resolves once the agent confirms the request with a "chat.accepted" frame. */
  async requestAcceptedStream(method: string, params: Fields, options: AcceptedStreamOptions): Promise<void> {
    const { requestId, signal } = options;
    await unlessCancelled(this.connect(), signal);
    const admission = this.#admissions.wait(requestId, ADMISSION_TIMEOUT_MS, () =>
      this.#timeout('等待后端接收确认超时，请检查任务状态后重试', 'ADMISSION_TIMEOUT'),
    );
    try {
      const metadata = { ...options.metadata, require_admission_ack: true };
      options.onSubmitted();
      this.#transport.send(buildEnvelope(requestId, method, params, true, metadata));
    } catch (error) {
      this.#admissions.reject(requestId, error);
    }
    const frame = await unlessCancelled(admission, signal);
    if (frame.failure || frame.isFinal) throw refusal(frame);
  }

  /** Buffers stream frames until the returned function is called. */
  holdStreams(): () => void {
    this.#holds += 1;
    return () => {
      this.#holds -= 1;
      if (this.#holds === 0) this.#release();
    };
  }

  async #handshake(): Promise<void> {
    const resumed = this.#transport.keepsSession && this.#transport.isAcknowledged();
    await this.#transport.connect();
    this.#isOpen = true;
    this.#deps.onHandshakeStart?.();
    if (!this.#transport.isAcknowledged()) await this.#awaitAcknowledgement();
    this.#connected = true;
    if (!resumed) await this.#initialize();
    if (!this.#connected) throw new FrameworkError('连接断开', 'DISCONNECTED');
    this.#deps.onConnect();
  }

  async #awaitAcknowledgement(): Promise<void> {
    try {
      await this.#acknowledgement.wait(
        ACKNOWLEDGEMENT,
        AGENT_START_LIMIT_MS,
        () => new FrameworkError('连接超时（未收到 connection.ack）', 'CONNECT_TIMEOUT'),
      );
    } catch (error) {
      this.#transport.disconnect();
      throw error;
    }
  }

  /** Both requests are optional: an agent that doesn't support them still works. */
  async #initialize(): Promise<void> {
    try {
      await this.#exchange('initialize', { clientCapabilities: {}, protocolVersion: '1.0' }, INITIALIZE_TIMEOUT_MS);
      await this.#exchange('agent.reload_config', { reload_scopes: [] }, RELOAD_CONFIG_TIMEOUT_MS);
    } catch {
      // Ignored: the caller detects a lost connection separately.
    }
  }

  async #exchange(method: string, params: Fields, timeoutMs: number): Promise<Fields> {
    const requestId = randomUUID();
    const timeoutError = () => {
      this.#timedOut.set(requestId, true);
      return this.#timeout(`RPC 超时: ${method}`, 'RPC_TIMEOUT');
    };
    const reply = this.#replies.wait(requestId, timeoutMs, timeoutError);
    try {
      this.#transport.send(buildEnvelope(requestId, method, params, false));
    } catch (error) {
      this.#replies.reject(requestId, error);
    }
    return unwrapResult(await reply);
  }

  #timeout(message: string, code: string): FrameworkError {
    this.#deps.onTimeout?.();
    return new FrameworkError(message, code);
  }

  #receive(message: unknown): void {
    if (isConnectionAck(message)) return this.#acknowledgement.resolve(ACKNOWLEDGEMENT, undefined);
    const frame = readResponseFrame(message);
    if (!frame || this.#timedOut.has(frame.requestId)) return;
    if (!isLast(frame) || !this.#replies.has(frame.requestId)) {
      if (this.#holds > 0) this.#held.push(frame);
      else this.#dispatchStreamFrame(frame);
      return;
    }
    this.#replies.resolve(frame.requestId, frame);
    // Let the caller handle this response before later stream frames, which a history page, for example, won't contain.
    setImmediate(this.holdStreams());
  }

  #dispatchStreamFrame(frame: E2aResponseFrame): void {
    if (isLast(frame) || frame.eventType === 'chat.accepted') this.#admissions.resolve(frame.requestId, frame);
    this.#deps.onStreamEvent(frame);
  }

  #release(): void {
    for (const frame of this.#held.splice(0)) this.#dispatchStreamFrame(frame);
  }

  #drop(message: string, handshakeMessage = message): void {
    this.#release();
    this.#acknowledgement.rejectAll(() => new FrameworkError(handshakeMessage, 'DISCONNECTED'));
    this.#replies.rejectAll(() => new FrameworkError(message, 'DISCONNECTED'));
    this.#admissions.rejectAll(() => new FrameworkError('连接断开', 'DISCONNECTED'));
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#connected = false;
    this.#deps.onDisconnect();
  }
}

/** The agent has refused to begin a turn. */
export class AdmissionRefusal extends FrameworkError {}

function refusal({ reason }: E2aResponseFrame): AdmissionRefusal {
  const code = reason?.code ?? reason?.numericCode ?? reason?.frameCode ?? 'ADMISSION_FAILED';
  const message = `[${code}] ${reason?.message ?? '后端未确认接收，请重试'}`;
  return new AdmissionRefusal(diskFullText(message) ?? message, code, reason?.status);
}
