import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { formatError, removePath } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import type { CliLogout, ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { refuse } from '../../errors.ts';
import { bridgeSettings, resolveInvocation, runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { errorTail } from '../output.ts';
import { getState } from '../probes.ts';
import { removeBundledSkills, removeCliInstalledSkills, removeSyncedSkills } from '../skills/remove.ts';
import { tombstoneOwnedSkills } from '../skills/user-deletions.ts';
import { cleanupCredentials } from './credentials.ts';

const UNBIND_TIMEOUT_MS = 30_000;
/** Only their own logout can remove these tools' credentials. */
const MUST_LOG_OUT = ['kdocs', 'camscanner', 'todoist', 'qcc'];

export async function runUnbind(context: ServiceContext, { id, name }: ConnectorDefinition): Promise<ConnectorState> {
  const spec = context.specFor(id);
  const { unbind } = spec;
  const { log, userRoot } = context;
  if (unbind.kind === 'cli-logout') {
    if (resolveInvocation(context, spec)) await logOut(context, spec, name, unbind);
    else await skipLogout(context, spec, name);
  }
  await cleanupLocalCredentials(context, spec);
  // Checked before the skills go, because the agent needs them while the tool is signed in.
  const signedOut = unbind.kind === 'cli-logout' && (await readUnboundState(context, spec, name));

  const skillsDir = resolveDovrinSkillsDir(userRoot);
  await tombstoneOwnedSkills(context, spec, userRoot);
  await (spec.skillsViaCli ? removeCliInstalledSkills : removeSyncedSkills)(context, spec, skillsDir);
  await removeBundledSkills(context, spec, skillsDir);
  if (unbind.kind === 'local-cleanup' && unbind.removeInstall) {
    await removePath(context.connectorDir(spec));
    log.info(`[connector] ${id} CLI 本体已随解绑卸载`);
  }

  const state = signedOut || (await readUnboundState(context, spec, name));
  log.info(`[connector] ${id} 已解除绑定`);
  return state;
}

async function readUnboundState(context: ServiceContext, { id }: ConnectorRuntimeSpec, name: string) {
  const state = await getState(context, id);
  return state.bound ? refuse(`${name}解绑后仍检测到绑定，请重试`) : state;
}

async function logOut(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  name: string,
  { args, accountOption }: CliLogout,
): Promise<void> {
  const { id } = spec;
  context.log.info(`[connector] 解除${name}绑定：${context.exeName(spec)} ${args.join(' ')}`);
  const run = (...account: string[]) => runCli(context, spec, [...args, ...account], { timeoutMs: UNBIND_TIMEOUT_MS });
  let result = await run();
  while (result.code !== 0 && accountOption) {
    const { userName } = await getState(context, id);
    if (!userName || (await run(accountOption, userName)).code !== 0) break;
    result = await run();
  }
  if (result.code === 0) return;
  if (id === 'weibo') {
    refuse(
      '微博退出登录未完全成功，请检查网络后重试；官方 CLI 可能已清除本机凭据，服务端会话撤销尚未确认，请刷新连接器状态',
    );
  }
  if (bridgeSettings(spec) || MUST_LOG_OUT.includes(id)) refuse(`${name}退出登录失败，请重试；绑定状态和技能已保留`);
  context.log.warn(`[connector] ${id} CLI 登出未完成（继续本地兜底清理）${errorTail(result)}`);
}

async function skipLogout(context: ServiceContext, spec: ConnectorRuntimeSpec, name: string): Promise<void> {
  const { id } = spec;
  if (id === 'weibo') refuse('微博运行时不可用，请先修复安装后重试解绑；尚未确认官方凭据清除');
  if (id === 'todoist') refuse('Todoist 运行时不可用，尚未确认登录凭据清除，请恢复原 CLI 后重试解绑');
  if (bridgeSettings(spec)) {
    if (existsSync(context.connectorDir(spec, 'profile', 'session.lock'))) {
      refuse(`${name}请求仍在进行或运行时需要修复，请恢复连接器后重试解绑`);
    }
    await rm(context.connectorDir(spec, 'profile', 'auth.bin'), { force: true });
  }
  context.log.warn(`[connector] ${id} CLI 不存在，跳过登出命令直接清理本地凭证`);
}

async function cleanupLocalCredentials(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const deps = context.options.credentialCleanupDeps;
  const run = deps?.run ?? ((program, args) => context.runner(program, args, { timeoutMs: UNBIND_TIMEOUT_MS }));
  const { registry } = context.options.platform;
  await cleanupCredentials(spec, context.homeDir, { registry, ...deps, run }).catch((error: unknown) =>
    context.log.warn(`[connector] ${spec.id} 本地凭证清理异常: ${formatError(error)}`),
  );
}
