import { delimiter, dirname, join } from 'node:path';
import { withoutCoreSecrets } from '#core/base';
import type { RuntimeLayouts } from '#shell';
import { type SkillLog, exists } from '../folders.ts';
import type { Runner } from './runner.ts';

/** What npm and pip are run with. */
export interface DepsTools {
  dataDir: string;
  layouts: Pick<RuntimeLayouts, 'venv' | 'pathVariable'>;
  /** The bundled runtimes' programs. They may not exist. */
  programs: { node: string; npmCli: string; python: string };
  /** Defaults to `ZARN_PIP_INDEX_URL`. */
  pipIndexUrl?: string;
  proxyUrlProvider(url: string): Promise<string | undefined>;
  runner: Runner;
  log: SkillLog;
}

const PUBLIC_PIP_INDEX = 'https://pypi.org/simple';

export function pipIndexOf({ pipIndexUrl }: DepsTools): string {
  return (pipIndexUrl ?? process.env.ZARN_PIP_INDEX_URL ?? '').trim();
}

export async function buildChildEnv(tools: DepsTools, registry?: string): Promise<NodeJS.ProcessEnv> {
  const { dataDir, layouts, programs } = tools;
  const env: NodeJS.ProcessEnv = {
    ...withoutCoreSecrets(),
    npm_config_cache: join(dataDir, 'npm-cache'),
    npm_config_update_notifier: 'false',
  };
  const path = layouts.pathVariable(env);
  if (await exists(programs.node)) env[path] = [dirname(programs.node), env[path]].filter(Boolean).join(delimiter);
  if (registry) env.npm_config_registry = registry;
  const proxy = await tools
    .proxyUrlProvider(registry ?? (pipIndexOf(tools) || PUBLIC_PIP_INDEX))
    .catch(() => undefined);
  return proxy ? { ...env, HTTPS_PROXY: proxy, HTTP_PROXY: proxy } : env;
}
