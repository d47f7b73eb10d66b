import { join } from 'node:path';
import { type Log, formatError } from '#core/base';
import type { CloudDownloadRequest, CloudDownloadResult, DownloadCloudFile } from '#core/drive';
import { stripUrlSecrets } from '#shared/lib/secret-text';
import { findCloudFileCopy, listCloudFileCopies } from '../cloud/files/copies.ts';

/** Returns a failure to use instead of a download, for trying out the error paths. */
type Fault = (url: string) => CloudDownloadResult | undefined;

export function cloudFileFault(mode: string | undefined): Fault | undefined {
  if (mode === 'expired') return () => ({ ok: false, error: '[dev 注入] 模拟下载链接失效', status: 403 });
  if (mode === 'scan') return () => ({ ok: false, error: '[dev 注入] 模拟下载失败（验证本地副本扫盘）' });
  if (mode !== 'fail1' && mode !== 'fail2') return undefined;
  const total = mode === 'fail1' ? 1 : 2;
  const counts = new Map<string, number>();
  return (url) => {
    const count = (counts.get(url) ?? 0) + 1;
    if (count > total) return undefined;
    counts.set(url, count);
    return { ok: false, error: `[dev 注入] 第 ${count} 次失败（共注入 ${total} 次）` };
  };
}

/** Wraps the downloader so that a file counts if the attempt wrote it, even though it reported a failure. */
export function checkedDownload(download: DownloadCloudFile, log: Log, fault?: Fault): DownloadCloudFile {
  const lastByName = new Map<string, Promise<unknown>>();

  async function attempt(request: CloudDownloadRequest): Promise<CloudDownloadResult> {
    const { destDir, fileName, expectedBytes } = request;
    const minMtimeMs = Date.now();
    const earlier = await listCloudFileCopies([destDir], fileName).catch(() => []);
    const result = fault?.(request.url) ?? (await download(request));
    if (result.ok) return result;
    const url = stripUrlSecrets(request.url);
    try {
      const excludePaths = new Set(earlier.map((path) => path.toLowerCase()));
      const path = await findCloudFileCopy([destDir], fileName, { minMtimeMs, expectedBytes, excludePaths });
      if (!path) return result;
      log.info(`[cloud-file] 下载失败但本次已写出文件，按成功处理 ${url} → ${path}`);
      return { ok: true, path };
    } catch (error) {
      log.warn(`[cloud-file] 失败后本轮写入校验异常 ${url}: ${formatError(error)}`);
      return result;
    }
  }

  // Downloads of the same name take turns, or a failed one would adopt the other's file.
  return (request) => {
    const key = join(request.destDir, request.fileName).toLowerCase();
    const result = (lastByName.get(key) ?? Promise.resolve()).then(() => attempt(request));
    const settled: Promise<unknown> = result
      .catch(() => undefined)
      .then(() => lastByName.get(key) === settled && lastByName.delete(key));
    lastByName.set(key, settled);
    return result;
  };
}
