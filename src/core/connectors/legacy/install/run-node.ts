/*
 * Builds the environment for a Node child process, waits for it to end and turns a bad exit into
 * an error that names the step.
 */
import { delimiter, dirname, join } from 'node:path';
import type { ServiceContext } from '../context.ts';

/** Runs npm or a package's script with the provided Node. Throws unless it succeeds. */
export async function runNode(context: ServiceContext, args: string[], registry: string, timeoutMs: number) {
  const { node, dataDir, platform } = context.options;
  const pathVariable = platform.runtimes.pathVariable(process.env);
  const proxy = await context.proxyUrl(registry);
  // Later entries win over the inherited ones. Node's own folder comes first in the search path,
  // so child processes find this Node before another one.
  const env = {
    ...process.env,
    [pathVariable]: [dirname(node.exe), process.env[pathVariable]].filter(Boolean).join(delimiter),
    npm_config_cache: join(dataDir, 'npm-cache'),
    npm_config_update_notifier: 'false',
    npm_config_registry: registry,
    ...(proxy && { HTTPS_PROXY: proxy, HTTP_PROXY: proxy }),
  };
  const { code, stderr } = await context.runner(node.exe, args, { env, timeoutMs });
  if (code === 0) return;
  const label = args[0] === node.npmCli ? 'npm install' : '包内安装脚本';
  if (code === null) throw new Error(`${label} 执行超时或被终止`);
  // Only the last 300 characters are kept, and with no output the colon goes too.
  const tail = stderr.trim().slice(-300);
  throw new Error(`${label} 退出码 ${code}${tail && `：${tail}`}`);
}
