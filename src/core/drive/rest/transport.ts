import { maskSecret } from '#core/base';
import { DRIVE_NO_TOKEN_ERROR } from '#shared/drive/texts';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import type { CloudDriveAuthService } from '../auth/auth-service.ts';
import { type DriveNetwork, type DriveResponse, isOk, sendOnce, withSystemProxy } from './request.ts';

const DRIVE_TIMEOUT_MS = 20_000;
const DRIVE_MAX_RESPONSE_BYTES = 4 * 1024 * 1024;
const PREVIEW_LENGTH = 200;

export type DriveTransport = (request: { url: string; headers: Record<string, string> }) => Promise<DriveResponse>;

/** Returns a function that makes and logs a read request. It throws on a network failure, but not for a status. */
export function createDriveTransport(network: DriveNetwork): DriveTransport {
  const { logger } = network;
  const limit = { bytes: DRIVE_MAX_RESPONSE_BYTES, text: '云空间响应过大' };
  return async ({ url, headers }) => {
    const startedAt = Date.now();
    let isProxied = false;
    logger?.info(`[cloud-files] 云盘请求 GET ${url} headers={ ${formatHeadersForLog(headers)} }`);
    try {
      const response = await withSystemProxy(
        network,
        url,
        '[cloud-files] 云空间直连失败，改经系统代理重试',
        (agent, isFallback) => {
          isProxied = isFallback;
          return sendOnce({ url, headers, limit, timeoutMs: DRIVE_TIMEOUT_MS, timeoutText: '云空间请求超时' }, agent);
        },
      );
      const outcome = `${response.status} ${Date.now() - startedAt}ms body=${previewResponseBody(response.body)}`;
      logger?.[isOk(response) ? 'info' : 'warn'](`[cloud-files] 云盘响应${isProxied ? '（经代理）' : ' '}${outcome}`);
      return response;
    } catch (error) {
      if (!isProxied) logger?.warn(`[cloud-files] 云盘请求失败 ${url}: ${errorMessage(error)}`);
      throw error;
    }
  };
}

function formatHeadersForLog(headers: Record<string, string>): string {
  return Object.entries(headers)
    .map(
      ([name, value]) => `${name}: ${/authorization|cookie|token|key|secret/i.test(name) ? maskSecret(value) : value}`,
    )
    .join(', ');
}

const previewResponseBody = (body: string) => body.slice(0, PREVIEW_LENGTH).replace(/\s+/g, ' ');

export interface DriveTokenSources {
  getAccessToken?(options?: { force?: boolean }): Promise<string | null>;
  deviceAuth?: Pick<CloudDriveAuthService, 'isConfigured' | 'ensureAccessToken'>;
}

export type DriveTokenProvider = (options?: {
  force?: boolean;
}) => Promise<{ token: string } | { token: null; error: string }>;

/** Uses the device-code grant if that is configured, and otherwise the account's token. */
export function createDriveTokenProvider({ getAccessToken, deviceAuth }: DriveTokenSources): DriveTokenProvider {
  return async (options) => {
    if (deviceAuth?.isConfigured()) {
      const result = await deviceAuth.ensureAccessToken();
      return result.ok ? { token: result.token } : { token: null, error: result.error };
    }
    const token = textOf(await getAccessToken?.(options).catch(() => null));
    return token ? { token } : { token: null, error: DRIVE_NO_TOKEN_ERROR };
  };
}
