/*
 * Installs a tool whose executable lies in a ZIP archive. The addresses are tried in turn until
 * one gives an archive with the right digest, which is then unpacked so that the executable can be
 * copied to its final path. Both work paths are removed on success and on failure.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { extractArchive, formatError, removePath } from '#core/base';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import type { ServiceContext } from '../context.ts';
import { copyExecutable } from '../files.ts';
import { ARCH_PLACEHOLDER, assertDigest, digestForThisMachine, downloadFile, firstThatWorks } from './download.ts';

export async function runDirectDownload(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { id, directDownload } = spec;
  if (!directDownload) throw new Error(`连接器 ${id} 缺少 directDownload 配置`);
  const { urls, sha256, exePathInZip } = directDownload;
  const archive = context.connectorDir(spec, '.download.zip');
  const unpacked = context.connectorDir(spec, '.download-extract');
  try {
    await firstThatWorks(
      urls.map((url) => url.replaceAll('{arch}', ARCH_PLACEHOLDER)),
      async (url) => {
        context.log.info(`[connector] 下载 ${id} CLI：${url}`);
        // The digest is looked up and checked inside the attempt, so a source that serves other
        // bytes counts as failed and the next one is tried.
        const digest = digestForThisMachine(sha256);
        await downloadFile(context, url, archive);
        await assertDigest(id, archive, digest);
      },
      (url, error) => context.log.warn(`[connector] 下载失败（${url}）: ${formatError(error)}`),
    );
    // An interrupted run may have left files here, and the check below could then find an old
    // executable.
    await removePath(unpacked);
    await extractArchive(archive, unpacked);
    const executable = join(unpacked, exePathInZip);
    if (!existsSync(executable)) throw new Error(`下载包内未找到 ${exePathInZip}`);
    await copyExecutable(executable, context.exePath(spec));
  } finally {
    await Promise.all([archive, unpacked].map(removePath));
  }
}
