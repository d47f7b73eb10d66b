/*
 * Sends one local file to the store in three steps: an `init` call with name, size and hash, a
 * streamed request to the URL it returns, and a `complete` call that yields the file's URL. The
 * deadline is set before hashing and handed to the requests of all three steps. Each of them goes
 * through a wrapper for proxy fallback and offline retries, after which its status is checked. The
 * inner functions report failure by throwing, and `uploadFileToQuarn` turns that into a result
 * with text for the user.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { type MarketAccount, buildMarketHeaders, resolveMarketAuth } from '#core/account';
import { type Log, type NetworkRoutes, formatError, isConnectError, requireDrive } from '#core/base';
import { ACCOUNT_UNAVAILABLE, ACCOUNT_UNAVAILABLE_TEXT } from '#shared/account/unavailable';
import { type CloudUploadResult, MAX_ATTACHMENT_BYTES } from '#shared/files/files';
import { delay } from '#shared/lib/async';
import { ZarnError, errorCode, errorMessage } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import { retryPause } from './retry-pause.ts';
import { type AgentOptions, type UploadResponse, jsonRequest, streamPut } from './upload-requests.ts';

export interface QuarnUploadDeps {
  account: MarketAccount;
  routes: NetworkRoutes;
  /** Returns the current base URL of the upload service. */
  uploadBase(): string;
  log: Log;
}

export interface UrlExpireOptions {
  /** Whether to request a preview of the file. */
  needPreview?: boolean;
  /** Lifetime of the URLs that the service returns. */
  expireTimeSeconds?: number;
}

/** Total time for hashing and all requests. */
const UPLOAD_BUDGET_MS = 10 * 60_000;
const QUARN_URL_EXPIRE_SECONDS_DEFAULT = 7 * 24 * 3600;

/** Uploads a local file to the cloud's object store. Failures are returned with a user-facing message. */
export async function uploadFileToQuarn(
  localPath: string,
  deps: QuarnUploadDeps,
  options: UrlExpireOptions = {},
): Promise<CloudUploadResult> {
  try {
    return { ok: true, ...(await upload(localPath, deps, options)) };
  } catch (error) {
    deps.log.warn(`[quarn-upload] 上传失败: ${formatError(error)}`);
    // An error without a code gives '', which fails the network pattern, so its own message is
    // shown.
    const code = errorCode(error) ?? '';
    if (code === ACCOUNT_UNAVAILABLE) return { ok: false, error: ACCOUNT_UNAVAILABLE_TEXT };
    // Matches system codes such as ECONNRESET: a capital E, then only capitals and underscores.
    // OVER_LIMIT starts with another letter and keeps its message.
    const isNetworkError = /^E[A-Z_]+$/.test(code);
    const text = isNetworkError ? '网络连接失败，请检查网络后重试' : errorMessage(error);
    return { ok: false, error: text, ...(code === OVER_LIMIT && { isFinal: true }) };
  }
}

async function upload(localPath: string, deps: QuarnUploadDeps, options: UrlExpireOptions) {
  // A fixed point in time, so retries and a renewed login use up the same ten minutes instead of
  // starting a new period.
  const deadline = Date.now() + UPLOAD_BUDGET_MS;
  const name = basename(localPath);
  await requireDrive(localPath);
  const found = await stat(localPath).catch(() => undefined);
  // Reading a pipe or a device could block forever.
  if (!found?.isFile()) throw new Error('文件不存在或无法读取');
  // Spares reading a file that is already too large. `hashFile` counts again, and the steps below
  // use its size, not this one, so that size and hash describe the same bytes.
  if (found.size > MAX_ATTACHMENT_BYTES) throw overLimitError(MAX_ATTACHMENT_BYTES);
  // A read error gets a text for the user and stays attached as the cause. The over-limit error
  // must pass unchanged, since its code later sets `isFinal`.
  const { sha256Hex, size } = await hashFile(localPath, MAX_ATTACHMENT_BYTES).catch((error: NodeJS.ErrnoException) => {
    throw error.code === OVER_LIMIT ? error : new Error('无法读取该文件', { cause: error });
  });
  const base = deps.uploadBase().replace(/\/+$/, '');
  const authorize = () => resolveMarketAuth(deps.account, base).then(buildMarketHeaders);
  let headers = await authorize();

  const callService = async (step: string, body: object) => {
    const url = `${base}/${step}`;
    // Reads `headers` when it is called, so the repeat after a 401 uses the renewed ones.
    const post = (agent: AgentOptions) => jsonRequest(url, 'POST', body, headers, agent, deadline);
    let response = await withUploadFallbacks(post, url, deps);
    // Done once per call. A second 401 falls through to `requireSuccess`, which asks the user to
    // log in again. The renewed headers stay in place for later steps.
    if (response.status === 401) {
      await deps.account.invalidate();
      headers = await authorize();
      response = await withUploadFallbacks(post, url, deps);
    }
    requireSuccess(step, response, deps.log);
    return fieldsOf(response.data);
  };

  const target = await callService('init', { name, size, sha256: sha256Hex, ...resolveQuarnUrlExpireOptions(options) });
  const { uploadUrl, fileId } = target;
  if (typeof uploadUrl !== 'string' || !/^https?:/i.test(uploadUrl) || typeof fileId !== 'string') {
    throw new Error('上传服务的答复无效');
  }
  const method = typeof target.method === 'string' ? target.method : 'PUT';
  // The store has its own authorization, so the account's credential is not sent to it.
  const putHeaders = { ...textFields(target.headers), 'content-length': String(size) };
  const put = (agent: AgentOptions) => streamPut(uploadUrl, localPath, method, putHeaders, agent, deadline);
  requireSuccess('put', await withUploadFallbacks(put, uploadUrl, deps), deps.log);

  const { fileUrl, mimeType } = await callService('complete', { fileId });
  if (typeof fileUrl !== 'string' || !fileUrl) throw new Error('上传服务的答复无效');
  return { fileId, fileUrl, name, ...(typeof mimeType === 'string' && { mimeType }) };
}

/**
 * An explicit option wins over the environment, which wins over the default. With
 * `expireTimeSeconds` 0 and the variable "3600.9", the 0 is skipped and the result is 3600. An
 * unset variable becomes NaN and is skipped too, leaving 604800.
 */
export function resolveQuarnUrlExpireOptions(
  { needPreview, expireTimeSeconds }: UrlExpireOptions,
  env: NodeJS.ProcessEnv = process.env,
): Required<UrlExpireOptions> {
  // An unset or unknown value leaves the preview on; " OFF " turns it off.
  const isOff = ['0', 'false', 'off'].includes((env.ZARN_QUARN_NEED_PREVIEW ?? '').trim().toLowerCase());
  const seconds = [expireTimeSeconds, Number(env.ZARN_QUARN_URL_EXPIRE_SECONDS)].find(
    (value) => Number.isFinite(value) && value! > 0,
  );
  return {
    needPreview: needPreview ?? !isOff,
    expireTimeSeconds: Math.floor(seconds ?? QUARN_URL_EXPIRE_SECONDS_DEFAULT),
  };
}

/**
 * Travels as the error's code, by which `upload` and `uploadFileToQuarn` recognize a file that is
 * too large.
 */
const OVER_LIMIT = 'OVER_LIMIT';
const overLimitError = (maxBytes: number) =>
  new ZarnError(`文件超过 ${Math.floor(maxBytes / 1_048_576)}MB 上限`, OVER_LIMIT);

/** Throws as soon as more than `maxBytes` have been read, since the file may be growing. */
export async function hashFile(path: string, maxBytes: number): Promise<{ sha256Hex: string; size: number }> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw overLimitError(maxBytes);
    hash.update(chunk);
  }
  return { sha256Hex: hash.digest('hex'), size };
}

/** `routes` decides whether to retry through a proxy. This wrapper logs the retry, and repeats both while offline. */
async function withUploadFallbacks<T>(
  request: (options: AgentOptions) => Promise<T>,
  url: string,
  { routes, log }: Pick<QuarnUploadDeps, 'routes' | 'log'>,
): Promise<T> {
  const attempt = () => {
    // Belongs to one attempt, so the warning appears only if `routes` calls the callback again
    // after a failure within that attempt, not when the outer loop starts a new round.
    let failure: unknown;
    return routes.requestWithProxyFallback(url, async (agent) => {
      if (failure) log.warn(`[quarn-upload] 直连失败（${errorMessage(failure)}），改经系统代理重试`);
      try {
        return await request({ agent });
      } catch (error) {
        failure = error;
        throw error;
      }
    });
  };
  for (let failures = 0; ; failures += 1) {
    try {
      return await attempt();
    } catch (error) {
      // Only connection errors are repeated; others are thrown at once. The loop also ends when
      // `retryPause` gives no further pause for this number of failures.
      const pauseMs = isConnectError(error) ? retryPause(failures, false) : undefined;
      if (pauseMs === undefined) throw error;
      await delay(pauseMs);
    }
  }
}

function requireSuccess(step: string, response: UploadResponse, log: Log): void {
  const { status, contentType, requestId, bodyPreview, elapsedMs } = response;
  // A redirect such as 302 counts as a refusal too. The reply's details go to the log, while the
  // user sees only the status.
  if (status >= 200 && status < 300) return;
  const details = `type=${contentType} requestId=${requestId} ${elapsedMs}ms ${bodyPreview}`;
  log.warn(`[quarn-upload] ${step} 被拒绝: ${status} ${details}`);
  throw new Error(status === 401 ? '登录已过期，请重新登录后再上传' : `上传失败（${status}），请稍后重试`);
}

/**
 * Drops entries that aren't text: { a: 'x', b: 1 } becomes { a: 'x' }.
 */
function textFields(value: unknown): Record<string, string> {
  const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string';
  return Object.fromEntries(Object.entries(fieldsOf(value)).filter(isText));
}
