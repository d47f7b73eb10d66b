import { type Log, formatError } from '#core/base';
import type { ConnectorDirectoryResponse } from '#shared/connectors/connectors';
import { refuse } from './errors.ts';
import type { ConnectorManager } from './manager/manager.ts';

export interface DirectoryHandlerDeps {
  manager: Pick<ConnectorManager, 'sessionEpoch' | 'restoreDirectory' | 'saveDirectory'>;
  log: Pick<Log, 'info' | 'warn'>;
  /** The scope of the current user and access zone. */
  scope(): string;
  /** Queries the cloud, and passes a summary of each of its responses to `onResponse`. */
  query(onResponse: (summary: unknown) => void): Promise<ConnectorDirectoryResponse>;
}

/** Loads the directory and caches it, unless the login session ends meanwhile. If the query fails, the cache serves. */
export async function loadDirectory({
  manager,
  log,
  scope,
  query,
}: DirectoryHandlerDeps): Promise<ConnectorDirectoryResponse> {
  try {
    const epoch = manager.sessionEpoch;
    const initialScope = scope();
    const cached = manager.restoreDirectory(initialScope);
    const response = await query((summary) =>
      log.info(`[connectors] 云端目录响应摘要: ${JSON.stringify(summary)}`),
    ).catch((error: unknown): ConnectorDirectoryResponse => {
      if (!cached || scope() !== initialScope) throw error;
      log.warn(`[connectors] 云端目录查询失败，使用上次的目录: ${formatError(error)}`);
      return { scope: initialScope, result: { kind: 'outdated', directory: cached } };
    });
    const { result } = response;
    if (manager.sessionEpoch !== epoch) refuse('连接器目录查询期间登录会话已结束');
    if (result.kind === 'success') manager.saveDirectory(response.scope, result.directory);
    else if (!cached) refuse('无缓存却收到 DATA_NO_CHANGE，云侧需返回完整目录');
    const count = result.kind === 'success' ? ` entries=${result.directory.entries.length}` : '';
    log.info(`[connectors] 云端目录查询完成: ${result.kind}${count}`);
    return response;
  } catch (error) {
    log.warn(`[connectors] 云端目录查询失败: ${formatError(error)}`);
    throw error;
  }
}
