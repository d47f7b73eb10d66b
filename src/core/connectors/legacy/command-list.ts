import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { formatError, retryBusy } from '#core/base';
import { CONNECTOR_CLI_CONFIG_FILE } from '#shared/connectors/folders';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { replaceFile } from '../store/durable.ts';
import { installReady } from './cli.ts';
import { HIDDEN_COMMANDS_DIR, type ServiceContext } from './context.ts';
import { readOrEmpty } from './files.ts';
import { readWithheld } from './switches.ts';

/** Puts the connector's command on the agent's search path, or takes it away. The application finds it in both places. */
export async function offerCommand(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  isEnabled: boolean,
): Promise<void> {
  const { cliRuntime, shimName = '' } = spec;
  const visible = context.connectorDir(spec);
  const hidden = join(visible, HIDDEN_COMMANDS_DIR);
  const [from, to] = isEnabled ? [hidden, visible] : [visible, hidden];
  const names = cliRuntime === 'node' ? [shimName, `${shimName}.cmd`] : [context.exeName(spec)];
  for (const name of names.filter((each) => existsSync(join(from, each)))) {
    await mkdir(to, { recursive: true });
    await retryBusy(() => rename(join(from, name), join(to, name)));
  }
}

function installedCliConfigEntries(context: ServiceContext, withheld: ReadonlySet<string>) {
  return context.rows().flatMap(({ definition: { id, retired, skillName }, spec }) => {
    const command = skillName?.trim();
    const isOffered = command && !retired && !withheld.has(id) && installReady(context, spec);
    return isOffered ? { id, commands: [command] } : [];
  });
}

/** Offers the agent the commands of the installed connectors that are the user's and switched on. Never rejects. */
export async function syncConnectorCliConfig(context: ServiceContext): Promise<void> {
  const file = join(context.rootDir, CONNECTOR_CLI_CONFIG_FILE);
  try {
    const withheld = await readWithheld(context);
    for (const { spec } of context.rows()) await offerCommand(context, spec, !withheld.has(spec.id));
    const connectors = installedCliConfigEntries(context, withheld);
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
