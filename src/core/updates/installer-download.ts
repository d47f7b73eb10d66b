import { createHash, randomUUID } from 'node:crypto';
import { open, readdir, rename, rm, stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { basename, dirname, join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { formatError, openRequest, retryBusy } from '#core/base';
import { UPDATE_ERROR_MESSAGES } from '#shared/desktop/updates';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { percentDecoded } from '#shared/lib/percent-decoded';
import { MAX_REDIRECTS, type UpdateRoute, updateTarget, USER_AGENT } from './requests.ts';

export interface InstallerDownload {
  url: string;
  /** Must already exist. */
  folder: string;
  /** Lowercase hex. */
  expectedSha256: string;
  route: UpdateRoute;
  /** Called at most four times a second. `total` is undefined if the response has no Content-Length. */
  onProgress(received: number, total?: number): void;
  /** Inactivity timeout. */
  idleMs?: number;
}

export interface DownloadedInstaller {
  path: string;
  sha256: string;
  size: number;
}

const DOWNLOAD_IDLE_MS = 30_000;
const PROGRESS_MS = 250;
const PART_SUFFIX = '.part';
/** Far longer than a running download goes without a write. */
const MAX_AGE_MS = 3600_000;

/** Keeps the file only if the download completes and the digest matches. */
export async function downloadInstallerFile(download: InstallerDownload): Promise<DownloadedInstaller> {
  await removeOldDownloads(download.folder);
  const idle = watchIdle(download.idleMs ?? DOWNLOAD_IDLE_MS);
  try {
    const { url, response } = await openDownload(download, idle);
    try {
      return await storeInstaller(download, url, response, idle);
    } finally {
      response.destroy();
    }
  } catch (error) {
    // Prefer the timeout's reason over the request's generic abort error.
    idle.signal.throwIfAborted();
    throw error;
  } finally {
    idle.stop();
  }
}

/**
 * Removes earlier installers, and what a quit or crash during a download has left. Each can have hundreds of megabytes.
 * Never rejects.
 */
export async function removeOldDownloads(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const written = await stat(path).catch(() => undefined);
    if (written && Date.now() - written.mtimeMs > MAX_AGE_MS) await rm(path, { force: true }).catch(() => undefined);
  }
}

async function openDownload({ url: address, route }: InstallerDownload, { signal, restart }: IdleWatch) {
  let target = updateTarget(address, route);
  for (let redirects = 0; ; redirects += 1) {
    const { url, agent } = target;
    const response = await openRequest(url, { headers: { Accept: '*/*', 'User-Agent': USER_AGENT }, agent, signal });
    restart();
    const { statusCode: status = 0, headers } = response;
    if (status >= 200 && status <= 299) return { url, response };
    response.destroy();
    if (status < 300 || status > 399 || !headers.location) throw new Error(`安装包下载失败（HTTP ${status}）`);
    if (redirects === MAX_REDIRECTS) throw new Error('安装包请求重定向过多');
    target = updateTarget(headers.location, route, url);
  }
}

async function storeInstaller(
  { folder, expectedSha256, onProgress }: InstallerDownload,
  url: URL,
  response: IncomingMessage,
  idle: IdleWatch,
): Promise<DownloadedInstaller> {
  const contentLength = response.headers['content-length'] ?? '';
  const total = /^\d+$/.test(contentLength) ? Number(contentLength) : undefined;
  const part = join(folder, `${randomUUID()}${PART_SUFFIX}`);
  try {
    const hash = createHash('sha256');
    let size = 0;
    let lastProgressAt = 0;
    const measure = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        idle.restart();
        hash.update(chunk);
        size += chunk.length;
        if (Date.now() - lastProgressAt >= PROGRESS_MS) {
          lastProgressAt = Date.now();
          onProgress(size, total);
        }
        done(null, chunk);
      },
    });
    const file = await open(part, 'wx');
    await pipeline(response, measure, file.createWriteStream());
    const sha256 = hash.digest('hex');
    if (sha256 !== expectedSha256) throw new Error(UPDATE_ERROR_MESSAGES.checksum);
    onProgress(size, total ?? size);
    const path = await commitPartialFile(
      part,
      join(folder, safeDownloadName(url, response.headers['content-disposition'])),
    );
    return { path, sha256, size };
  } catch (error) {
    await rm(part, { force: true, maxRetries: 5 }).catch((removal: unknown) => {
      const text = `安装包下载失败: ${formatError(error)}; 临时文件清理失败: ${formatError(removal)}`;
      throw new Error(text, { cause: error });
    });
    throw error;
  }
}

type IdleWatch = ReturnType<typeof watchIdle>;

function watchIdle(timeoutMs: number) {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(new Error(UPDATE_ERROR_MESSAGES.interrupted)), timeoutMs);
  return { signal: abort.signal, restart: () => void timer.refresh(), stop: () => clearTimeout(timer) };
}

/** Derives a file name from the response that is valid on all platforms. */
export function safeDownloadName(url: URL, disposition = ''): string {
  const [, given] = /filename\*?\s*=\s*(?:UTF-8'[\w-]*'|["']?)([^"';]+)/i.exec(disposition) ?? [];
  const name = percentDecoded(given ?? (url.pathname.split('/').at(-1) || 'update.exe')).replaceAll(
    /[<>:"/\\|?*\u0000-\u001f]/g,
    '_',
  );
  return ['', '.', '..'].includes(name) ? 'update.exe' : name;
}

/** Moves a verified file to `destination`, or to a unique name next to it if a running installer locks that path. */
export async function commitPartialFile(part: string, destination: string): Promise<string> {
  try {
    await retryBusy(() => rename(part, destination));
    return destination;
  } catch (error) {
    if (!isDestBusyError(error)) throw error;
    const fallbackPath = join(dirname(destination), `${randomUUID().slice(0, 8)}-${basename(destination)}`);
    await retryBusy(() => rename(part, fallbackPath));
    return fallbackPath;
  }
}

function isDestBusyError(error: unknown): boolean {
  return (
    ['EPERM', 'EBUSY', 'EEXIST'].includes(errorCode(error) ?? '') ||
    /EPERM|EBUSY|EEXIST|sharing violation|being used by another process|正在使用此文件/i.test(errorMessage(error))
  );
}
