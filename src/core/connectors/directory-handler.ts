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

/** Loads the directory and caches it, unless the login session ends meanwhile. */
export async function loadDirectory({
  manager,
  log,
  scope,
  query,
}: DirectoryHandlerDeps): Promise<ConnectorDirectoryResponse> {
  try {
    const epoch = manager.sessionEpoch;
    const cached = await manager.restoreDirectory(scope());
    const response = await query((summary) => log.info(`[connectors] 云端目录响应摘要: ${JSON.stringify(summary)}`));
    const { result } = response;
    if (manager.sessionEpoch !== epoch) refuse('连接器目录查询期间登录会话已结束');
    if (result.kind === 'success') await manager.saveDirectory(response.scope, result.directory);
    else if (!cached) refuse('无缓存却收到 DATA_NO_CHANGE，云侧需返回完整目录');
    const count = result.kind === 'success' ? ` entries=${result.directory.entries.length}` : '';
    log.info(`[connectors] 云端目录查询完成: ${result.kind}${count}`);
    return response;
  } catch (error) {
    log.warn(`[connectors] 云端目录查询失败: ${formatError(error)}`);
    throw error;
  }
}
