/*
 * Takes the drive's base URL from the first source that has one: environment variables, a cached
 * remote value, a newly fetched configuration document, and at last the built-in default. A failed
 * fetch or an unusable document counts as no value, so the search goes on. The cache and the log
 * flag live in the closure, so each resolver has its own.
 */
import type { Agent } from 'node:http';
import { DRIVE_CONFIG_KEY } from '#shared/drive/protocol';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { normalizeDriveHostname, trimBaseUrl } from './hostname.ts';
import { bodyFields } from './replies.ts';
import { type DriveNetwork, isOk, sendOnce, withSystemProxy } from './request.ts';

const CONFIG_TTL_MS = 30 * 60_000;
const CONFIG_TIMEOUT_MS = 5000;
const CONFIG_MAX_BYTES = 256 * 1024;
const OVERRIDES = ['CLOUD_DRIVE_SERVICE_HOSTNAME', 'ZARN_DRIVE_BASE_URL'];

interface BaseUrlDeps extends DriveNetwork {
  /** The addresses in the current access zone. */
  addresses(): { configUrl: string; defaultBaseUrl: string };
  /**
   * Replaces the built-in request if given. It isn't passed the proxy's agent.
   */
  fetchText?(url: string): Promise<string>;
}

/** Returns a function that finds the drive's base URL, without a slash at its end. It never rejects. */
export function createDriveBaseUrlResolver(deps: BaseUrlDeps): () => Promise<string> {
  const { logger } = deps;
  let cached: { configUrl: string; value: string; at: number } | undefined;
  // The source is logged once per resolver, even if a later call uses another one.
  let isLogged = false;

  function from(source: string, value: string): string {
    if (!isLogged) logger?.info(`[cloud-files] 云盘 base 来源=${source}：${value}`);
    isLogged = true;
    return value;
  }

  async function readRemote(url: string): Promise<string | undefined> {
    try {
      const text = await withSystemProxy(
        deps,
        url,
        '[cloud-files] 云空间配置直连失败，改经系统代理重试',
        (agent) => deps.fetchText?.(url) ?? fetchText(url, agent),
      );
      return parseDriveConfigBaseUrl(text);
    } catch (error) {
      logger?.warn(`[cloud-files] 云空间配置拉取失败: ${errorMessage(error)}`);
      return undefined;
    }
  }

  return async () => {
    // Read on each call and before the cache, so a changed variable takes effect at once. The
    // first usable name wins.
    for (const name of OVERRIDES) {
      const value = normalizeDriveHostname(process.env[name]);
      if (value) return from(`环境变量（${name}）`, value);
    }
    const { configUrl, defaultBaseUrl } = deps.addresses();
    // Another access zone brings another `configUrl`, which makes the cached value unusable before
    // its 30 minutes are over.
    if (cached?.configUrl === configUrl && Date.now() - cached.at < CONFIG_TTL_MS) return cached.value;
    const value = await readRemote(configUrl);
    // The default isn't cached, so the next call tries the remote configuration again.
    if (!value) return from('内置默认（远端配置不可用）', trimBaseUrl(defaultBaseUrl));
    cached = { configUrl, value, at: Date.now() };
    return from(`远端配置（${configUrl}）`, value);
  };
}

/** HTTPS only, because the user's token is sent to whatever host the document names. */
function parseDriveConfigBaseUrl(text: string): string | undefined {
  const url = normalizeDriveHostname(textOf(bodyFields(text)[DRIVE_CONFIG_KEY]));
  return url?.startsWith('https://') ? url : undefined;
}

async function fetchText(url: string, agent?: Agent): Promise<string> {
  const limit = { bytes: CONFIG_MAX_BYTES, text: '云空间配置响应过大' };
  const headers = { accept: 'application/json' };
  const response = await sendOnce(
    { url, headers, limit, timeoutMs: CONFIG_TIMEOUT_MS, timeoutText: '云空间配置请求超时' },
    agent,
  );
  // `sendOnce` doesn't follow redirects, so a 302 fails here as well.
  if (!isOk(response)) throw new Error(`云空间配置请求失败（HTTP ${response.status}）`);
  return response.body;
}
