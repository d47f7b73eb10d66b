/*
 * Installs a connector's npm package with the provided Node and then has the package's layout
 * finished. The checks come first, so that a bad spec or an incomplete Node fails before any
 * registry is asked. The registry that worked is passed on, because an installer script in the
 * package is run with it too.
 */
import { existsSync } from 'node:fs';
import { formatError } from '#core/base';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { bridgeSettings } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { firstThatWorks } from './download.ts';
import { finalizeNpmPackage } from './layouts.ts';
import { runNode } from './run-node.ts';

const PUBLIC_REGISTRY = 'https://registry.npmjs.org';
const NPM_REGISTRIES = ['https://registry.npmmirror.com', PUBLIC_REGISTRY];
/**
 * This limit holds for each registry, so two that hang take up to ten minutes together.
 */
const NPM_INSTALL_TIMEOUT_MS = 300_000;
const EXACT_VERSION = /.@\d+\.\d+\.\d+(?:-[\w.-]+)?$/;

export async function runNpmInstall(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { id, npmPackage } = spec;
  const { log, options } = context;
  const { node } = options;
  if (!npmPackage) throw new Error(`连接器 ${id} 缺少 npmPackage 配置`);
  // A range or a tag would run whatever is published next.
  if (!EXACT_VERSION.test(npmPackage)) throw new Error(`连接器 ${id} 的 npmPackage 未指定确切版本`);
  if (!(await node.ensureExtracted()) || !existsSync(node.exe)) {
    throw new Error('内置 Node 运行时不可用（安装包缺失 node-win.zip）');
  }
  if (!existsSync(node.npmCli)) throw new Error(`内置 Node 运行时不完整（缺少 npm CLI: ${node.npmCli}）`);

  const isOfficialOnly = spec.npmRegistry === 'official' || bridgeSettings(spec);
  const args = [node.npmCli, 'install', npmPackage, '--prefix', context.connectorDir(spec)];
  const flags = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'];
  const used = await firstThatWorks(
    options.npmRegistries ?? (isOfficialOnly ? [PUBLIC_REGISTRY] : NPM_REGISTRIES),
    (registry) => {
      log.info(`[connector] npm 安装 ${npmPackage}（registry=${registry}）…`);
      return runNode(context, [...args, ...flags, '--registry', registry], registry, NPM_INSTALL_TIMEOUT_MS);
    },
    (registry, error) => log.warn(`[connector] npm 安装失败（registry=${registry}）: ${formatError(error)}`),
  );
  // This stands outside the attempts, so an error in the layout does not start another registry.
  await finalizeNpmPackage(context, spec, used);
}
