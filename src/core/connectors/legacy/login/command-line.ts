import { stripUrlQuery } from '#core/base';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { refuse } from '../../errors.ts';
import { loginTimeout, runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { errorTail, matchFirstHttpUrl } from '../output.ts';
import { probeBySpec } from '../probes.ts';
import type { CommandResult } from '../runner.ts';
import { UrlWatcher } from './url-watcher.ts';

/** Shown instead of these tools' own output. */
const FAILURE_HINTS: Partial<Record<string, string>> = {
  kdocs: '，请使用 WPS 个人账号重试',
  weibo: '，请检查微博开发者认证、服务开通和网络后重试',
  camscanner: '，请检查账号授权和网络后重试',
  todoist: '，请检查账号授权和网络后重试',
};

export async function loginCli(context: ServiceContext, spec: ConnectorRuntimeSpec, name: string): Promise<void> {
  if ((await probeBySpec(context, spec)).bound) return;
  const steps = spec.loginTwoStep;
  const result = await (steps ? loginCliTwoStep(context, spec, name, steps) : loginCliOneStep(context, spec, name));
  if (result.code === 0 || (await probeBySpec(context, spec)).bound) return;
  const hint = steps ? undefined : FAILURE_HINTS[spec.id];
  refuse(`${name}登录授权未完成（超时或被取消）${hint ?? errorTail(result)}`);
}

async function loginCliOneStep(context: ServiceContext, spec: ConnectorRuntimeSpec, name: string) {
  const { id, loginArgs = [] } = spec;
  if (loginArgs.length === 0) refuse(`连接器 ${id} 缺少 loginArgs 配置`);
  context.log.info(`[connector] 拉起${name}登录授权（浏览器）：${loginArgs.join(' ')}`);
  const timeoutMs = loginTimeout(spec);
  if (!spec.loginUrlExtraction) return runCli(context, spec, loginArgs, { timeoutMs, killTreeOnTimeout: false });

  // This tool prints its address in pieces.
  const needsWholeLines = id === 'weibo';
  const find = (text: string) => matchFirstHttpUrl(needsWholeLines ? text.slice(0, text.lastIndexOf('\n') + 1) : text);
  const watcher = new UrlWatcher(context);
  const watchers = { onStdoutChunk: watcher.watch(find), onStderrChunk: watcher.watch(find) };
  const result = await runCli(context, spec, loginArgs, { timeoutMs, ...watchers });
  if (needsWholeLines) watcher.open(firstUrlOf(result));
  return result;
}

async function loginCliTwoStep(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  name: string,
  { initArgs, pollArgs }: NonNullable<ConnectorRuntimeSpec['loginTwoStep']>,
): Promise<CommandResult> {
  context.log.info(`[connector] 拉起${name}登录授权（两段式）：${initArgs.join(' ')}`);
  const started = await runCli(context, spec, initArgs);
  const url = firstUrlOf(started) ?? refuse(`${name}登录授权链接获取失败${errorTail(started)}`);
  context.log.info(`[connector] 打开授权页面: ${stripUrlQuery(url).replace(/\/\/[^/]*@/, '//')}`);
  context.options.urlOpener(url);
  return runCli(context, spec, pollArgs, { timeoutMs: loginTimeout(spec) });
}

function firstUrlOf({ stdout, stderr }: CommandResult): string | undefined {
  return matchFirstHttpUrl(`${stdout}\n${stderr}`);
}
