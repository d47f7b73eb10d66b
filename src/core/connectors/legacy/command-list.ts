import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { formatError } from '#core/base';
import { CONNECTOR_CLI_CONFIG_FILE } from '#shared/connectors/folders';
import { replaceFile } from '../store/durable.ts';
import { installReady } from './cli.ts';
import type { ServiceContext } from './context.ts';
import { readOrEmpty } from './files.ts';

function installedCliConfigEntries(context: ServiceContext): { id: string; commands: string[] }[] {
  return context.rows().flatMap(({ definition: { id, retired, skillName }, spec }) => {
    const command = skillName?.trim();
    return command && !retired && installReady(context, spec) ? { id, commands: [command] } : [];
  });
}

/** Tells the agent which commands belong to installed connectors. Never throws. */
export function syncConnectorCliConfig(context: ServiceContext): void {
  const file = join(context.rootDir, CONNECTOR_CLI_CONFIG_FILE);
  try {
    const connectors = installedCliConfigEntries(context);
    const body = JSON.stringify({ connectors });
    if (readOrEmpty(file) === body) return;
    mkdirSync(context.rootDir, { recursive: true });
    try {
      replaceFile(file, body);
    } catch {
      // On Windows the rename fails while the agent has the file open.
      writeFileSync(file, body);
    }
    context.log.info(`[connector] CLI 注册表已更新: ${connectors.length} 个已安装连接器 -> ${file}`);
  } catch (error) {
    context.log.warn(`[connector] CLI 注册表写入失败: ${formatError(error)}`);
  }
}
