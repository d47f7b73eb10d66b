import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { refuse } from '../../errors.ts';
import { loginTimeout, resolveInvocation, runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { getState } from '../probes.ts';
import { enableAfterConnect } from '../switches.ts';
import { loginDws } from '../vendors/dingtalk.ts';
import { failLark, loginLark } from '../vendors/lark.ts';
import { loginWecom } from '../vendors/wecom.ts';
import { loginRemoteMcp } from './bridge.ts';
import { loginCli } from './command-line.ts';
import { loginGithub } from './github.ts';

const MAX_KEY_LENGTH = 2048;

export async function runLogin(
  context: ServiceContext,
  { id, name }: ConnectorDefinition,
  entered: string | undefined,
  install: () => Promise<unknown>,
): Promise<ConnectorState> {
  const spec = context.specFor(id);
  const { loginKind } = spec;
  const credential = loginKind === 'api-key' ? normalizeApiKey(entered) : entered;
  await install();
  if (!resolveInvocation(context, spec)) refuse(`${name} CLI 未安装`);

  if (loginKind === 'dws') await loginDws(context, spec);
  else if (loginKind === 'lark') await loginLark(context, spec);
  else if (loginKind === 'wecom') await loginWecom(context, spec);
  else if (loginKind === 'cli') await loginCli(context, spec, name);
  else if (loginKind === 'github-device') await loginGithub(context, spec);
  else if (loginKind === 'api-key') await loginApiKey(context, spec, credential);
  else if (loginKind === 'remote-mcp' || loginKind === 'vendor-cli')
    await loginRemoteMcp(context, spec, name, credential);

  const state = await getState(context, id);
  if (!state.bound) {
    if (loginKind === 'lark') failLark(context, 'status', 'AUTH_INCOMPLETE');
    if (loginKind === 'none') refuse(`${name} 安装后未通过就绪检查，请确认前置依赖后重试`);
    refuse(`${name} 登录后仍未检测到绑定，请重试`);
  }
  if (loginKind === 'lark') context.log.info('[connector] feishu phase=status result=user-ready');
  await enableAfterConnect(context, id);
  context.log.info(`[connector] ${id} 绑定成功：${state.corpName ?? ''}/${state.userName ?? ''}`);
  return state;
}

function normalizeApiKey(entered: string | undefined): string {
  const key = (entered ?? '').trim().replace(/^bearer\s+/i, '');
  const isValid = key !== '' && key.length <= MAX_KEY_LENGTH && !/[\s\p{Cc}]/u.test(key);
  return isValid ? key : refuse('请在连接器窗口填写有效的 API Key');
}

async function loginApiKey(context: ServiceContext, spec: ConnectorRuntimeSpec, key: string | undefined) {
  const { code } = await runCli(context, spec, ['__devu_init'], { stdinText: key, timeoutMs: loginTimeout(spec) });
  if (code !== 0) refuse('企查查授权验证失败，请检查 API Key、账号权限和网络后重试');
}
