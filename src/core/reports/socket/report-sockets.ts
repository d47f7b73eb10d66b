import { randomUUID } from 'node:crypto';
import type { Agent } from 'node:http';
import { WebSocket } from 'ws';
import { buildMarketHeaders, type MarketAccount, type MarketAuth, resolveMarketAuth } from '#core/account';
import {
  type DeviceInfo,
  type Log,
  type LogContext,
  maskIdentifier,
  maskSecret,
  type NetworkRoutes,
  sendHandshake,
  tlsOptions,
} from '#core/base';
import { errorMessage, ZarnError } from '#shared/lib/errors';
import { isLoopbackHost } from '#shared/network/hosts';
import type { ReportDevice } from '../topics/types.ts';
import { splitUtf8WsFrames } from './fragments.ts';

const HANDSHAKE_TIMEOUT_MS = 15_000;

export interface ReportSocketsDeps {
  log: Pick<Log, 'info' | 'warn'>;
  locker: MarketAccount;
  deviceInfo(): Promise<Pick<DeviceInfo, 'deviceId' | 'deviceName'>>;
  /** The report service of the current access zone. */
  url(): string | undefined;
  routes: Pick<NetworkRoutes, 'requestWithProxyFallback'>;
  handshakeTimeoutMs?: number;
  wsTextFrameMaxBytes?: number;
}

/** The account that a report or request belongs to. */
export interface ReportUser {
  uid: string;
  /** Aborted when nothing more may be sent for the account. */
  signal: AbortSignal;
}

export interface ReportSocket {
  ws: WebSocket;
  device: ReportDevice;
}

export const closeText = (code: number, reason: Buffer) => `code=${code} reason=${reason.toString() || '(空)'}`;

/** Opens authenticated sockets to the report service, and sends messages over them. */
export class ReportSockets {
  readonly #deps: ReportSocketsDeps;

  constructor(deps: ReportSocketsDeps) {
    this.#deps = deps;
  }

  /** The user's signal ends the socket at any stage. */
  async openWs(label: string, user: ReportUser, tag: string): Promise<ReportSocket> {
    const { log, locker, routes } = this.#deps;
    user.signal.throwIfAborted();
    const url = this.#resolveUrl();
    const auth = await resolveMarketAuth(locker, url);
    const { deviceId, deviceName } = await this.#deps.deviceInfo();
    // While accounts are being switched, the locker already holds the next user's credential.
    if (auth.uid !== user.uid) throw new Error('账号已切换');
    const traceId = randomUUID();
    const headers = { ...buildMarketHeaders(auth), 'x-quov-trace-id': traceId };
    log.info(`${tag} 建链 conv_id=${label} ${describeAuth(auth)} trace=${traceId}`);

    let failure: unknown;
    const ws = await routes.requestWithProxyFallback(url, (agent) => {
      if (failure) log.info(`${tag} 直连失败，改经系统代理重试: ${errorMessage(failure)}`);
      return this.#attemptConnect(url, headers, agent, user.signal).catch((error: unknown) => {
        failure = error;
        throw error;
      });
    });
    log.info(`${tag} 连接已建立`);
    return { ws, device: { uid: auth.uid, deviceId, deviceName } };
  }

  /** Sends one text message in fragments. Resolves with its size in bytes once it is written. */
  sendWsUtf8(ws: WebSocket, text: string, tag: string, context?: LogContext): Promise<number> {
    const bytes = Buffer.from(text);
    return new Promise((resolve, reject) => {
      const pieces = splitUtf8WsFrames(bytes, this.#deps.wsTextFrameMaxBytes);
      if (pieces.length === 0) resolve(0);
      // All pieces are queued at once, so the fragments of two messages can't interleave.
      pieces.forEach((piece, index) => {
        const fin = index === pieces.length - 1;
        ws.send(piece, { binary: false, fin }, (error) => (error ? reject(error) : fin && resolve(bytes.length)));
        if (pieces.length === 1) return;
        const sizes = `bytes=${piece.length} totalBytes=${bytes.length}`;
        this.#deps.log.info(`${tag} 网络分帧 第${index + 1}/${pieces.length}帧 ${sizes}`, context);
      });
    });
  }

  #resolveUrl(): string {
    const url = URL.parse(this.#deps.url() ?? '');
    if (!url) throw new Error('会话上报地址未配置');
    // The handshake carries the business credential.
    if (url.protocol !== 'wss:' && !isLoopbackHost(url.hostname)) throw new Error('会话上报地址必须使用 wss');
    return url.href;
  }

  #attemptConnect(url: string, headers: Record<string, string>, agent: Agent | undefined, signal: AbortSignal) {
    return new Promise<WebSocket>((resolve, reject) => {
      signal.throwIfAborted();
      const options = { headers, agent, perMessageDeflate: false, finishRequest: sendHandshake, ...tlsOptions() };
      const ws = new WebSocket(url, options);
      const end = (reason: unknown) => {
        reject(reason);
        ws.terminate();
      };
      const abort = () => end(signal.reason);
      const timer = setTimeout(
        () => end(new ZarnError('会话上报握手超时', 'ETIMEDOUT')),
        this.#deps.handshakeTimeoutMs ?? HANDSHAKE_TIMEOUT_MS,
      );
      signal.addEventListener('abort', abort, { once: true });
      ws.once('open', () => {
        clearTimeout(timer);
        resolve(ws);
      });
      // This listener stays, so that a later error can't crash the process.
      ws.on('error', reject);
      ws.once('close', (code, reason) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        reject(new Error(`会话上报握手失败 ${closeText(code, reason)}`));
      });
    });
  }
}

function describeAuth({ credential, uid, deviceId }: MarketAuth): string {
  return `credential=${maskSecret(credential)} uid=${maskIdentifier(uid)} deviceId=${maskIdentifier(deviceId)}`;
}
