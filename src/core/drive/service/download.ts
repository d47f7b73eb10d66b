import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { DriveDownloadInput, DriveDownloadResult } from '#shared/drive/files';
import { textOf } from '#shared/lib/fields';
import { type CloudFileDownloader, DOWNLOAD_CANCELED } from '../download/downloader.ts';
import { sanitizeFileName } from '../file-names.ts';
import { sanitizeRelativeDir } from '../rest/names.ts';
import { parseDriveFileName } from '../rest/replies.ts';
import { formatDriveAuthorization, isOk } from '../rest/request.ts';
import type { DriveTokenProvider, DriveTransport } from '../rest/transport.ts';
import { buildDriveContentUrl, buildDriveEntryUrl, entryIdOf } from '../rest/urls.ts';
import type { LocalCopies } from './local-copies.ts';
import { createProgressEmitter, type ProgressOptions } from './progress.ts';

const DRIVE_DOWNLOAD_BAD_REQUEST = '没有指定要下载的文件';
const DRIVE_DOWNLOAD_UNAVAILABLE = '暂时无法下载，请登录后重试';

interface DownloadDeps extends ProgressOptions {
  downloadDir?: string;
  downloader: CloudFileDownloader;
  copies: LocalCopies;
  transport: DriveTransport;
  tokenProvider: DriveTokenProvider;
  baseUrlProvider(): Promise<string>;
  authScheme?: string;
}

export function createDriveDownload(deps: DownloadDeps) {
  const { downloadDir, downloader, copies, transport, tokenProvider, baseUrlProvider, authScheme, logger } = deps;
  const headersOf = (token: string) => ({ Authorization: formatDriveAuthorization(token, authScheme) });

  async function resolveDriveFileName(id: string): Promise<string | undefined> {
    const { token } = await tokenProvider();
    if (!token) return undefined;
    const url = buildDriveEntryUrl(await baseUrlProvider(), id);
    const response = await transport({ url, headers: headersOf(token) }).catch(() => undefined);
    return response && isOk(response) ? parseDriveFileName(response.body) : undefined;
  }

  async function destinationOf(
    id: string,
    input: DriveDownloadInput,
  ): Promise<{ destDir: string; name: unknown } | string> {
    const destPath = textOf(input.destPath);
    if (!destPath) {
      return downloadDir
        ? { destDir: join(downloadDir, ...sanitizeRelativeDir(input.subdir)), name: input.name }
        : DRIVE_DOWNLOAD_UNAVAILABLE;
    }
    const path = resolve(destPath);
    const isFolder = /[\\/]$/.test(destPath) || (await stat(path).catch(() => undefined))?.isDirectory();
    if (!isFolder) return { destDir: dirname(path), name: basename(path) };
    const name = textOf(input.name) ?? (await resolveDriveFileName(id));
    return name ? { destDir: path, name } : '目标路径是目录但无法确定文件名，请在路径里带上文件名后重试';
  }

  return async function download(input: DriveDownloadInput, signal: AbortSignal): Promise<DriveDownloadResult> {
    const id = entryIdOf(input.id);
    if (!id) return { ok: false, error: DRIVE_DOWNLOAD_BAD_REQUEST };
    const destination = await destinationOf(id, input);
    if (typeof destination === 'string') return { ok: false, error: destination };
    const { destDir } = destination;
    const fileName = sanitizeFileName(destination.name);
    const wanted = join(destDir, fileName);
    const size = typeof input.size === 'number' && input.size >= 0 ? input.size : null;
    const version = { size, modifiedAt: input.modifiedAt };
    const copy = await copies.find(id, wanted, version);
    if (copy) {
      logger?.info(`[cloud-files] 命中本地同名同大小副本，直接复用（不重新下载）：${copy}`);
      return { ok: true, path: copy };
    }

    const access = await tokenProvider();
    if (access.token === null) return { ok: false, error: access.error };
    const url = buildDriveContentUrl(await baseUrlProvider(), id);
    if (signal.aborted) return { ok: false, error: DOWNLOAD_CANCELED };
    const transferId = textOf(input.transferId);
    const tracking = transferId ? ` transferId=${transferId}` : '（无 transferId：本次不推进度）';
    logger?.info(`[cloud-files] 下载云盘文件 id=${id} name=${fileName} → ${destDir}${tracking}`);

    const emit = createProgressEmitter(deps, 'download', transferId, fileName);
    let loaded = 0;
    let total = size || null;
    emit(loaded, total);
    // A download without an id must still end with its user's session.
    const cancelId = transferId ?? randomUUID();
    const cancel = () => void downloader.cancel(cancelId);
    signal.addEventListener('abort', cancel);
    const result = await downloader({
      url,
      destDir,
      fileName,
      headers: headersOf(access.token),
      transferId: cancelId,
      expectedBytes: size || undefined,
      onProgress(received, announced) {
        loaded = received;
        total = announced || total;
        emit(loaded, total);
      },
    });
    signal.removeEventListener('abort', cancel);
    if (result.ok) {
      emit(total ?? loaded, total);
      await copies.add(id, wanted, result.path, version);
    } else logger?.warn(`[cloud-files] 云盘文件下载失败 id=${id}：${result.error}`);
    return result;
  };
}
