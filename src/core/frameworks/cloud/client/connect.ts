/*
 * Opens one WebSocket to the cloud chat and hands it to the caller once it is open. `connect`
 * checks the address, then lets the route helper run `attemptConnect`, which may run again with
 * another agent. Each attempt builds its headers anew, logs them masked, and waits for the opening
 * under a timeout and the request's abort signal. An open socket passes to its owner through
 * `onOpen`, stripped of the listeners used here, while one that fails during the wait is
 * terminated.
 */
import type { Agent } from 'node:http';
import { WebSocket } from 'ws';
import {
  type Log,
  type NetworkRoutes,
  directRoutes,
  maskIdentifier,
  maskSecret,
  sendHandshake,
  tlsOptions,
} from '#core/base';
import { ACCOUNT_UNAVAILABLE } from '#shared/account/unavailable';
import { withTimeout } from '#shared/lib/async';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import { stripUrlSecrets } from '#shared/lib/secret-text';
import { CLIENT_VERSION_HEADER } from '#shared/mirror/protocol';
import { isLoopbackHost } from '#shared/network/hosts';
import { FrameworkError } from '../../errors.ts';

const HANDSHAKE_TIMEOUT_MS = 20_000;
const NONE = '(无)';

export interface ConnectDeps {
  logger?: Pick<Log, 'info' | 'warn'>;
  credentialProvider?(url: string): Promise<string | null | undefined>;
  deviceInfoProvider?(): Promise<{ deviceId: string }>;
  /** The credential was refused. The owner drops it, so that the next connection gets a new one. */
  onHandshakeRejected?(): void;
  routes?: Pick<NetworkRoutes, 'requestWithProxyFallback'>;
  appVersion?: string;
  handshakeTimeoutMs?: number;
}

export interface ConnectRequest {
  url: string;
  uid: string;
  traceId: string;
  signal: AbortSignal;
  /** Called synchronously on opening, so that no frame is missed. */
  onOpen(socket: WebSocket): void;
}

/** A connection failure whose message is meant for the user. */
export class CloudConnectionError extends ZarnError {
  constructor(message: string, code = 'CLOUD_CONNECTION') {
    super(message, code);
  }
}

/** Hides the system's message of a failure, which the window then explains by its code. */
export function toConnectionFailure(error: unknown): Error {
  return error instanceof CloudConnectionError ? error : new FrameworkError('云端对话连接失败', 'CLOUD_CONNECT_FAILED');
}

/** Opens the socket, over the system proxy if the direct connection fails. */
export async function connect(deps: ConnectDeps, request: ConnectRequest): Promise<void> {
  const { url, traceId } = request;
  if (!url) throw new CloudConnectionError('云端对话 URL 未配置（设置页 → 渠道 → 云端对话）');
  const isSecure = /^(?:wss|https):/i.test(url);
  // The headers carry the credential, which `ws:` would send in clear text, so with a provider
  // only loopback hosts may go unencrypted. `URL.parse` returns null for a malformed address
  // instead of throwing, hence the fallback.
  if (!isSecure && deps.credentialProvider && !isLoopbackHost(URL.parse(url)?.hostname ?? '')) {
    throw new CloudConnectionError('云端对话地址未加密，已拒绝连接，请改用 wss:// 地址');
  }
  let firstFailure: string | undefined;
  // An unencrypted address takes `directRoutes` even if the caller supplied other routes.
  await (isSecure ? (deps.routes ?? directRoutes) : directRoutes).requestWithProxyFallback(url, async (agent) => {
    // Set only by a failed attempt, so the warning starts with the second attempt and names the
    // reason of the one before.
    if (firstFailure !== undefined) {
      deps.logger?.warn(`[cloud-chat] 直连失败（${firstFailure}），改经系统代理重试`, { conversationId: traceId });
    }
    try {
      await attemptConnect(deps, request, isSecure ? { agent, ...tlsOptions() } : {});
    } catch (error) {
      // Kept for the next attempt's warning and rethrown, because the route helper learns of the
      // failure only through the rejection.
      firstFailure = errorMessage(error);
      throw error;
    }
  });
}

async function attemptConnect(deps: ConnectDeps, request: ConnectRequest, route: { agent?: Agent }): Promise<void> {
  const { logger, handshakeTimeoutMs = HANDSHAKE_TIMEOUT_MS } = deps;
  const { url, traceId, signal } = request;
  const context = { conversationId: traceId || undefined };
  const headers = await buildHeaders(deps, request);
  // The providers may take a while. An abort in the meantime stops the attempt here, before a
  // socket exists.
  signal.throwIfAborted();
  logger?.info(`[cloud-chat] 建立云端对话连接: ${stripUrlSecrets(url).replace(/^wss:\/\//, 'wss://…')}`, context);
  logger?.info(`[cloud-chat] 握手 headers: ${describeHeaders(headers)}`, context);

  const socket = new WebSocket(url, { headers, finishRequest: sendHandshake, ...route });
  const opened = new Promise<void>((resolve, reject) => {
    let isRefused = false;
    // This listener must stay while the socket is connecting: `terminate` then makes ws emit
    // `error`, and an `error` event without a listener throws. After an abort that event is
    // expected and not logged.
    socket.on('error', (error) => {
      if (signal.aborted) return;
      logger?.warn(`[cloud-chat] 云端对话连接错误: ${error.message}`, context);
      // ws reports a refused upgrade only in the message text. Status 401 or 403 counts as a
      // refused credential; 404 or 502 doesn't, and the credential is kept.
      isRefused = /Unexpected server response: 40[13]/.test(error.message);
      // Before the failure is passed on, so that an immediate retry doesn't send the same credential.
      if (isRefused && headers.businessCredential) deps.onHandshakeRejected?.();
      reject(error);
    });
    // ws emits `close` after `error`, so this rejection counts only if none came before. The log
    // line still tells a refusal from a network failure, since `isRefused` is set by then.
    socket.once('close', (code, reason) => {
      const cause = isRefused
        ? '（握手被服务端拒绝：鉴权失效，作废 credential 待重建）'
        : '（握手未建立：网络级失败，保留 credential）';
      if (!signal.aborted) logger?.warn(describeClose(code, reason) + cause, context);
      reject(new CloudConnectionError(`云端对话连接失败（握手未建立, code=${code}）`));
    });
    socket.once('open', () => {
      if (signal.aborted) return;
      // Without this, a later loss of the connection would be logged as a failed handshake. It
      // also removes the `error` listener, so `onOpen` has to attach one before it returns.
      socket.removeAllListeners();
      request.onOpen(socket);
      logger?.info('[cloud-chat] 云端对话连接已建立', context);
      resolve();
    });
  });
  const timedOut = () => {
    // The code makes this a connect-level failure, which is retried over the system proxy.
    throw new ZarnError('云端对话连接超时', 'ETIMEDOUT');
  };
  try {
    await withTimeout(opened, handshakeTimeoutMs, timedOut, signal);
  } catch (error) {
    // Covers timeout and abort as well as errors, so that no half-open connection is left without
    // an owner.
    socket.terminate();
    throw error;
  }
}

async function buildHeaders(deps: ConnectDeps, { url, uid, traceId }: ConnectRequest): Promise<Record<string, string>> {
  const credential = await deps.credentialProvider?.(url);
  // Without a provider the connection goes out with no credential. With one, an empty result ends
  // the attempt before any socket is created, under a code that marks the account as the cause.
  if (deps.credentialProvider && !credential) {
    throw new CloudConnectionError('登录态或业务凭据未就绪，请先登录', ACCOUNT_UNAVAILABLE);
  }
  const device = await deps.deviceInfoProvider?.();
  return {
    ...(credential && { businessCredential: credential }),
    'x-uid': uid,
    'x-device-id': device?.deviceId ?? '',
    ...(deps.appVersion && { [CLIENT_VERSION_HEADER]: deps.appVersion }),
    ...(traceId && { 'x-session-id': traceId, 'x-quov-trace-id': traceId }),
  };
}

/**
 * The credential, user id and device id are masked, while the version and trace ids stay readable
 * so that a log can be matched to a conversation.
 */
function describeHeaders(headers: Record<string, string>): string {
  return [
    `businessCredential=${headers.businessCredential ? maskSecret(headers.businessCredential) : NONE}`,
    ...['x-uid', 'x-device-id'].map((name) => `${name}=${maskIdentifier(headers[name])}`),
    ...[CLIENT_VERSION_HEADER, 'x-session-id', 'x-quov-trace-id'].map((name) => `${name}=${headers[name] ?? NONE}`),
  ].join(' ');
}

/**
 * ws passes the reason as a Buffer, often empty: code 1006 without a reason gives `code=1006
 * reason=(空)`.
 */
export function describeClose(code: number, reason: Buffer): string {
  return `[cloud-chat] 云端对话连接关闭: code=${code} reason=${reason.toString() || '(空)'}`;
}
