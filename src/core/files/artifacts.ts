import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { type Log } from '#core/base';
import { type FolderRules, listCloudSandboxArtifacts } from '#core/workspaces';
import type { Operations } from '#shared/bridge/contract';
import type { CloudArtifact } from '#shared/bridge/files';
import { errorMessage } from '#shared/lib/errors';

/** Lists the files that cloud runs have saved on this computer. */
export function createCloudArtifactListing(
  folders: FolderRules,
  log: Pick<Log, 'warn'>,
): Operations['files']['listCloudArtifacts'] {
  return async () => {
    try {
      const drive = process.env.SystemDrive || 'C:';
      const parents = [tmpdir(), ...(folders.path.sep === '\\' ? [`${drive}\\tmp`] : [])];
      const found = await listCloudSandboxArtifacts(parents);
      const entries = await Promise.all(
        found.map(async ({ name, path }): Promise<CloudArtifact | undefined> => {
          const stats = await stat(path).catch(() => undefined);
          if (!stats?.isFile()) return undefined;
          return { name, path, url: path, size: stats.size, modifiedAt: stats.mtime.toISOString() };
        }),
      );
      return { ok: true, entries: entries.filter((entry) => entry !== undefined) };
    } catch (error) {
      log.warn(`[files] 读取云电脑产物失败：${errorMessage(error)}`);
      return { ok: false, error: '读取云端产物失败' };
    }
  };
}
