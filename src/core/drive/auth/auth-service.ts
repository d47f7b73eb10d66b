import type { CloudDriveAuthState } from '#shared/drive/files';
import {
  DRIVE_AUTH_CONFIG_MISSING,
  DRIVE_AUTH_DENIED,
  DRIVE_AUTH_EXPIRED,
  DRIVE_AUTH_REQUIRED,
  DRIVE_AUTH_TIMED_OUT,
  DRIVE_CODE_EXPIRED,
} from '#shared/drive/texts';
import { SerialQueue, delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { DriveLog } from '../rest/request.ts';
import { type CloudDriveAuthConfig, readCloudDriveAuthConfig } from './config.ts';
import {
  buildDriveQrPayload,
  type DriveDeviceCode,
  pollDriveDeviceToken,
  requestDriveDeviceCode,
} from './device-code.ts';
import type { FormPoster } from './poster.ts';
import { createStoredGrant, type DriveAuthRecord, type GrantStore } from './stored-grant.ts';

const DRIVE_POLL_MAX_TRANSPORT_RETRIES = 5;
const QR_CODE_WAIT_MS = 15_000;

interface CloudDriveAuthDeps {
  /** Ends the service when its user leaves. */
  signal?: AbortSignal;
  store: GrantStore;
  poster: FormPoster;
  env?: NodeJS.ProcessEnv;
  logger?: DriveLog;
  onChange?(state: CloudDriveAuthState): void;
}

export type CloudDriveAuthService = ReturnType<typeof createCloudDriveAuthService>;

/** Obtains and keeps one user's drive grant, which they give by scanning a QR code. */
export function createCloudDriveAuthService(deps: CloudDriveAuthDeps) {
  const { poster, logger, signal } = deps;
  const stored = createStoredGrant(deps.store, logger);
  /** Keeps a sign-out from being overtaken by a save or a read of the grant. */
  const storeAccess = new SerialQueue();
  const readConfig = () => readCloudDriveAuthConfig(deps.env);
  const isConfigured = () => readConfig() !== undefined;
  const info = (text: string) => logger?.info(`[cloud-drive-auth] ${text}`);
  const warn = (text: string) => logger?.warn(`[cloud-drive-auth] ${text}`);

  let state: CloudDriveAuthState = { phase: 'idle', configured: isConfigured() };
  let record: DriveAuthRecord | undefined;
  /** Raised to end a run from outside. */
  let generation = 0;
  let isRunning = false;
  const ready = readAtStart();
  signal?.addEventListener('abort', endRun, { once: true });

  function setState(next: CloudDriveAuthState): void {
    state = next;
    try {
      if (!signal?.aborted) deps.onChange?.(next);
    } catch (error) {
      warn(`状态回调异常: ${errorMessage(error)}`);
    }
  }

  function fail(message: string, subError?: number): void {
    setState({ phase: 'error', configured: true, message, subError });
  }

  function setAuthorized({ expiresAt, hostname, clientId }: DriveAuthRecord): void {
    setState({ phase: 'authorized', configured: true, expiresAt, hostname, clientId });
  }

  function endRun(): void {
    generation += 1;
    isRunning = false;
  }

  async function readAtStart(): Promise<void> {
    const config = readConfig();
    const loaded = config && (await stored.load(config));
    if (!loaded || generation !== 0) return;
    record = loaded;
    const { hostname, clientId } = loaded;
    if (loaded.expiresAt > Date.now()) setAuthorized(loaded);
    else setState({ phase: 'expired', configured: true, message: DRIVE_AUTH_EXPIRED, hostname, clientId });
  }

  async function run(config: CloudDriveAuthConfig, isCurrent: () => boolean): Promise<void> {
    const result = await requestDriveDeviceCode(config, poster);
    if (!isCurrent()) return;
    if (!result.ok) {
      warn(`申请设备码失败: ${result.error}`);
      return fail(result.error, result.subError);
    }
    const { host: hostname, clientId } = config;
    const { userCode, verificationUrl, intervalMs, expiresAt } = result.code;
    info(
      `设备码已获取：host=${hostname} client=${clientId} user_code=${userCode} 授权页=${verificationUrl} 轮询间隔=${intervalMs}ms`,
    );
    const qrPayload = buildDriveQrPayload(verificationUrl, userCode);
    setState({
      phase: 'pending',
      configured: true,
      userCode,
      verificationUrl,
      qrPayload,
      expiresAt,
      scanned: false,
      hostname,
      clientId,
    });
    await pollLoop(config, result.code, isCurrent);
  }

  async function pollLoop(
    config: CloudDriveAuthConfig,
    code: DriveDeviceCode,
    isCurrent: () => boolean,
  ): Promise<void> {
    let failures = 0;
    while (Date.now() < code.expiresAt) {
      await delay(code.intervalMs);
      if (!isCurrent()) return;
      const outcome = await pollDriveDeviceToken(config, code.deviceCode, poster);
      if (!isCurrent()) return;
      switch (outcome.kind) {
        case 'pending':
          failures = 0;
          if (outcome.scanned !== state.scanned) setState({ ...state, phase: 'pending', scanned: outcome.scanned });
          break;
        case 'token': {
          const { accessToken, expiresIn, openId } = outcome;
          const granted = {
            accessToken,
            expiresAt: Date.now() + expiresIn * 1000,
            hostname: config.host,
            clientId: config.clientId,
            openId,
            obtainedAt: Date.now(),
          };
          record = granted;
          await storeAccess.run(() => stored.save(granted));
          if (isCurrent()) setAuthorized(granted);
          return;
        }
        case 'denied':
          warn('用户在授权页取消了授权');
          return fail(DRIVE_AUTH_DENIED);
        case 'code-expired':
          return fail(DRIVE_CODE_EXPIRED);
        case 'error':
          failures += 1;
          if (!outcome.retryable || failures > DRIVE_POLL_MAX_TRANSPORT_RETRIES) {
            warn(`轮询失败: ${outcome.message}`);
            return fail(outcome.message, outcome.subError);
          }
          warn(`轮询异常（第 ${failures} 次重试）：${outcome.message}`);
      }
    }
    fail(DRIVE_AUTH_TIMED_OUT);
  }

  async function authorize(): Promise<CloudDriveAuthState> {
    if (isRunning || signal?.aborted) return state;
    const config = readConfig();
    if (!config) {
      setState({ phase: 'error', configured: false, message: DRIVE_AUTH_CONFIG_MISSING });
      return state;
    }
    isRunning = true;
    const own = ++generation;
    const isCurrent = () => generation === own;
    void run(config, isCurrent).finally(() => {
      if (isCurrent()) isRunning = false;
    });
    const deadline = Date.now() + QR_CODE_WAIT_MS;
    const isPreparing = () => isRunning && isCurrent() && state.phase !== 'pending' && state.phase !== 'error';
    while (isPreparing() && Date.now() < deadline) await delay(50);
    return state;
  }

  async function ensureAccessToken(): Promise<{ ok: true; token: string } | { ok: false; error: string }> {
    await ready;
    const config = readConfig();
    if (!config) return { ok: false, error: DRIVE_AUTH_CONFIG_MISSING };
    if (!record) {
      const before = generation;
      const loaded = await storeAccess.run(() => stored.load(config));
      if (generation === before) record ??= loaded;
    }
    if (signal?.aborted) return { ok: false, error: DRIVE_AUTH_REQUIRED };
    if (record && record.expiresAt > Date.now()) return { ok: true, token: record.accessToken };
    if (record) {
      // A QR code that is on the screen must stay there.
      if (state.phase !== 'expired' && state.phase !== 'pending')
        setState({ phase: 'expired', configured: true, message: DRIVE_AUTH_EXPIRED });
      return { ok: false, error: DRIVE_AUTH_EXPIRED };
    }
    if (state.phase === 'error') return { ok: false, error: state.message ?? DRIVE_AUTH_REQUIRED };
    if (state.phase !== 'pending') void authorize();
    return { ok: false, error: DRIVE_AUTH_REQUIRED };
  }

  return {
    isConfigured,
    authorize,
    ensureAccessToken,

    /** Unlike `ensureAccessToken`, never starts an authorization. */
    async hasToken(): Promise<boolean> {
      await ready;
      return record !== undefined && record.expiresAt > Date.now();
    },

    async getState(): Promise<CloudDriveAuthState> {
      await ready;
      const hasExpired = state.phase === 'authorized' && (state.expiresAt ?? 0) <= Date.now();
      if (hasExpired) setState({ ...state, phase: 'expired', message: DRIVE_AUTH_EXPIRED });
      return state;
    },

    cancel(): void {
      endRun();
      setState({ phase: 'idle', configured: isConfigured() });
      info('已取消扫码授权流程');
    },

    async signOut(): Promise<void> {
      endRun();
      record = undefined;
      await storeAccess.run(() => stored.clear());
      setState({ phase: 'idle', configured: isConfigured() });
      info('已退出云空间登录，本地票据已清除');
    },

    async waitForAuthorized(timeoutMs: number): Promise<boolean> {
      const deadline = Date.now() + Math.max(0, timeoutMs);
      while (!signal?.aborted) {
        const result = await ensureAccessToken();
        if (result.ok) return true;
        if (result.error !== DRIVE_AUTH_EXPIRED && result.error !== DRIVE_AUTH_REQUIRED) return false;
        void authorize();
        if (Date.now() >= deadline) return false;
        await delay(1000);
        // The user has closed the dialog, which must not come back by itself.
        if (state.phase === 'idle' && !isRunning) return false;
      }
      return false;
    },
  };
}
