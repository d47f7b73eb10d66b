import { errorMessage } from '#shared/lib/errors';
import { type DriveNetwork, sendOnce, withSystemProxy } from '../rest/request.ts';

const DRIVE_OAUTH_TIMEOUT_MS = 15_000;
const DRIVE_OAUTH_MAX_BYTES = 64 * 1024;

export type FormPoster = (url: string, fields: Record<string, string>) => Promise<{ status: number; text: string }>;

/** The form holds the client secret, so it is never logged. */
export function createDriveFormPoster(network: DriveNetwork): FormPoster {
  const { logger } = network;
  return async (url, fields) => {
    const startedAt = Date.now();
    let isProxied = false;
    const spec = {
      method: 'POST',
      url,
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(fields).toString(),
      timeoutMs: DRIVE_OAUTH_TIMEOUT_MS,
      timeoutText: '云空间授权请求超时',
      limit: { bytes: DRIVE_OAUTH_MAX_BYTES, text: '云空间授权响应过大' },
    };
    logger?.info(`[cloud-drive-auth] 授权请求 POST ${url}`);
    try {
      const { status, body } = await withSystemProxy(
        network,
        url,
        '[cloud-drive-auth] 授权接口直连失败，改经系统代理重试',
        (agent, isFallback) => {
          isProxied = isFallback;
          return sendOnce(spec, agent);
        },
      );
      const shown = maskDriveAuthBody(body).slice(0, 800) || '(空)';
      logger?.info(
        `[cloud-drive-auth] 授权响应${isProxied ? '（经代理）' : ''} ${status} ${Date.now() - startedAt}ms body=${shown}`,
      );
      return { status, text: body };
    } catch (error) {
      if (!isProxied) logger?.warn(`[cloud-drive-auth] 授权请求失败 ${url}: ${errorMessage(error)}`);
      throw error;
    }
  };
}

/** The device code is masked too, since a reader of the log could fetch the grant with it. */
function maskDriveAuthBody(body: string): string {
  return body.replace(/("(?:\w*token|device_code|client_secret|open_id)"\s*:\s*")(?:[^"\\]|\\.)*/gi, '$1***');
}
