import { createHash } from 'node:crypto';
import { once } from 'node:events';
import type { Agent } from 'node:http';
import type { Socket } from 'node:net';
import { WebSocket } from 'ws';
import { type DeviceInfo, type Log, maskIdentifier, maskSecret, tlsOptions } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { isLoopbackHost } from '#shared/network/hosts';

const HANDSHAKE_TIMEOUT_MS = 15_000;
/** A write for each piece of an answer would cost more than all the rest of its handling. */
const WRITE_BATCH_MS = 25;
/** The reports wait 10 seconds for this connection, which must be rebuilt by then. */
const CHECK_TIMEOUT_MS = 4000;
const FIRST_RECONNECT_MS = 1000;
const MAX_RECONNECT_MS = 30_000;

export interface CloudAccess {
  log: Log;
  credentialProvider(url: string): Promise<string | null>;
  deviceInfoProvider(): Promise<DeviceInfo>;
  /** The agent of the application's proxy setting. Undefined means a direct connection. */
  agentProvider(url: string): Promise<Agent | undefined>;
  /** An agent that goes through the system proxy. */
  fallbackAgentProvider(url: string): Promise<Agent | undefined>;
  /** The cloud has refused the credential, so the next attempt needs a new one. */
  onHandshakeRejected(): void;
}

export interface CloudLinkDeps extends CloudAccess {
  target(): { url: string; uid: string };
  /** Describes the local clients in the log line of a closed connection. */
  describeChannels(): string;
  onOpen(): void;
  onClose(): void;
  onMessage(text: string): void;
}

interface Attempt {
  isDirect: boolean;
  hasOpened: boolean;
  isRejected: boolean;
}

/** Keeps one WebSocket to the cloud's phone channel open between `start` and `stop`. */
export class CloudLink {
  readonly #deps: CloudLinkDeps;
  /** This computer, as of the last connection attempt. */
  deviceInfo: DeviceInfo | undefined;
  #socket: WebSocket | undefined;
  /** The connection under the WebSocket. */
  #stream: Socket | undefined;
  #writeTimer: NodeJS.Timeout | undefined;
  /** The callbacks of `confirmDelivery`, by the payload of their ping. */
  readonly #confirmations = new Map<string, () => void>();
  #lastConfirmation = 0;
  /** Raised by every attempt and by `stop`, so that an older attempt gives up after its next wait. */
  #generation = 0;
  #activeFingerprint: string | undefined;
  #reconnectTimer: NodeJS.Timeout | undefined;
  #reconnectAttempts = 0;
  #preferProxyFallback = false;
  #awaitsPong = false;

  constructor(deps: CloudLinkDeps) {
    this.#deps = deps;
  }

  get state(): 'down' | 'opening' | 'open' {
    if (this.#socket?.readyState === WebSocket.OPEN) return 'open';
    return this.#socket?.readyState === WebSocket.CONNECTING ? 'opening' : 'down';
  }

  /** Keeps the connection if nothing that it depends on has changed. */
  async start(): Promise<void> {
    if (this.state !== 'down') {
      const generation = this.#generation;
      const credential = await this.#deps.credentialProvider(this.#deps.target().url).catch(() => null);
      if (generation !== this.#generation) return;
      if (this.#fingerprint(credential) === this.#activeFingerprint) {
        return this.#deps.log.info('[cloud-relay] 连接配置未变且 ws/link 存活，复用现有连接（不重发 init）');
      }
    }
    await this.connect();
  }

  stop(): void {
    this.#generation += 1;
    clearTimeout(this.#reconnectTimer);
    this.#reconnectTimer = undefined;
    this.#flushWrites();
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.removeAllListeners().on('error', () => undefined);
    socket?.close();
    this.#deps.onClose();
  }

  /** The connection must be open. */
  send(text: string): void {
    if (!this.#writeTimer) {
      this.#stream?.cork();
      this.#writeTimer = setTimeout(() => this.#flushWrites(), WRITE_BATCH_MS);
    }
    this.#socket?.send(text);
  }

  /** Calls back once the cloud has read everything sent so far, and never if the connection is lost before. */
  confirmDelivery(callback: () => void): void {
    const payload = String(++this.#lastConfirmation);
    this.#confirmations.set(payload, callback);
    this.#socket?.ping(payload);
    this.#flushWrites();
  }

  /** Returns false if the last ping is still unanswered. Without pings, a dead network looks like an open socket. */
  ping(): boolean {
    if (this.#awaitsPong) return false;
    this.#awaitsPong = true;
    this.#socket?.ping();
    return true;
  }

  /**
   * Finds out whether the connection still works, since one that was lost during a sleep looks open. Resolves once it is
   * confirmed or dropped. If the next attempt to connect is due later, it is made now. One that began while the network
   * was down may hang, and is replaced.
   */
  async check(): Promise<void> {
    const socket = this.#socket;
    if (this.#reconnectTimer) return void this.connect();
    if (!socket || this.state === 'down') return;
    if (this.state === 'opening') {
      const generation = this.#generation;
      const opened = new Promise<void>((resolve) => socket.once('open', resolve));
      return withTimeout(opened, CHECK_TIMEOUT_MS, () => {
        if (generation === this.#generation) void this.connect();
      });
    }
    const confirmed = new Promise<void>((resolve) => this.confirmDelivery(resolve));
    await withTimeout(confirmed, CHECK_TIMEOUT_MS, async () => {
      if (socket.readyState === WebSocket.CLOSED) return;
      socket.terminate();
      await once(socket, 'close');
    });
  }

  /** Drops the connection, which is then rebuilt. */
  terminate(): void {
    this.#socket?.terminate();
  }

  #flushWrites(): void {
    if (this.#writeTimer) this.#stream?.uncork();
    clearTimeout(this.#writeTimer);
    this.#writeTimer = undefined;
  }

  #handlePong(payload: string): void {
    this.#awaitsPong = false;
    // A server may answer only the newest of several pings. The heartbeat's ping has no payload.
    for (const [sent, callback] of this.#confirmations) {
      if (!(Number(sent) <= Number(payload))) break;
      this.#confirmations.delete(sent);
      callback();
    }
  }

  #fingerprint(credential: string | null): string {
    const digest = credential ? createHash('sha256').update(credential).digest('hex').slice(0, 16) : '';
    return JSON.stringify([this.#deps.target(), digest]);
  }

  /** Replaces the connection. */
  async connect(): Promise<void> {
    this.stop();
    const generation = this.#generation;
    const isStale = () => generation !== this.#generation;
    try {
      await this.#open(isStale);
    } catch (error) {
      if (isStale()) return;
      this.#deps.log.warn(`[cloud-relay] 云端连接失败: ${errorMessage(error)}`);
      this.#scheduleReconnect();
    }
  }

  async #open(isStale: () => boolean): Promise<void> {
    const { log, target, credentialProvider, deviceInfoProvider, agentProvider, fallbackAgentProvider } = this.#deps;
    const { url: configured, uid } = target();
    const credential = await credentialProvider(configured);
    if (isStale()) return;
    if (!credential) {
      log.info('[cloud-relay] businessCredential 未就绪，暂缓云端连接（将退避重试；详见 [credential] 日志）');
      return this.#scheduleReconnect();
    }
    const device = await deviceInfoProvider();
    if (isStale()) return;
    this.deviceInfo = device;
    this.#activeFingerprint = this.#fingerprint(credential);

    const url = configured.replace(/^http/i, 'ws');
    const { protocol, hostname } = new URL(url);
    const isSecure = protocol === 'wss:';
    if (!isSecure && !isLoopbackHost(hostname)) throw new Error('拒绝通过未加密的连接发送凭据');
    log.info(`[cloud-relay] 连接云端 WS: ${url.replace(/^wss:\/\//, 'wss://…')}`);
    const ids = `x-uid=${maskIdentifier(uid)} x-device-id=${maskIdentifier(device.deviceId)}`;
    log.info(`[cloud-relay] 握手 headers: businessCredential=${maskSecret(credential)} ${ids}`);

    const agent = isSecure ? await (this.#preferProxyFallback ? fallbackAgentProvider : agentProvider)(url) : undefined;
    if (isStale()) return;
    const headers = { businessCredential: credential, 'x-uid': uid, 'x-device-id': device.deviceId };
    this.#socket = new WebSocket(url, { headers, agent, handshakeTimeout: HANDSHAKE_TIMEOUT_MS, ...tlsOptions() });
    this.#listen(this.#socket, { isDirect: !agent, hasOpened: false, isRejected: false });
  }

  #listen(socket: WebSocket, attempt: Attempt): void {
    const { log, onOpen, onMessage } = this.#deps;
    socket.on('upgrade', (response) => (this.#stream = response.socket));
    socket.on('open', () => {
      this.#confirmations.clear();
      attempt.hasOpened = true;
      this.#reconnectAttempts = 0;
      this.#preferProxyFallback = false;
      this.#awaitsPong = false;
      log.info('[cloud-relay] 云端 WS 已连接');
      onOpen();
    });
    socket.on('message', (data: Buffer) => onMessage(data.toString()));
    socket.on('pong', (payload) => this.#handlePong(payload.toString()));
    socket.on('error', ({ message }) => {
      attempt.isRejected ||= /^Unexpected server response: 40[13]$/.test(message);
      log.warn(`[cloud-relay] 云端 WS 错误: ${message}`);
    });
    socket.on('close', (code, reason) => this.#handleClose(attempt, code, reason.toString()));
  }

  #handleClose({ hasOpened, isRejected, isDirect }: Attempt, code: number, reason: string): void {
    const { log, onHandshakeRejected, describeChannels, onClose } = this.#deps;
    let note = '';
    if (isRejected) {
      note = '（握手被服务端拒绝：鉴权失效，作废 credential 待重建）';
      onHandshakeRejected();
    } else if (!hasOpened) {
      note = '（握手未建立：网络级失败，保留 credential）';
      // The two routes take turns, because the proxy may be the one that can't be reached.
      this.#preferProxyFallback = isDirect && !this.#preferProxyFallback;
      if (this.#preferProxyFallback) log.warn('[cloud-relay] 直连失败，下次连接改经系统代理');
    }
    const channels = `（此时本地渠道连接: ${describeChannels()}）`;
    log.warn(`[cloud-relay] 云端 WS 关闭: code=${code} reason=${reason || '(空)'}${note}${channels}`);
    this.#socket = undefined;
    onClose();
    this.#scheduleReconnect();
  }

  #scheduleReconnect(): void {
    const delayMs = Math.min(FIRST_RECONNECT_MS * 2 ** this.#reconnectAttempts, MAX_RECONNECT_MS);
    this.#reconnectAttempts += 1;
    this.#reconnectTimer = setTimeout(() => void this.connect(), delayMs);
  }
}
