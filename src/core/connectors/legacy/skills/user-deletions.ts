// None of these functions rejects: a lost record only lets a skill come back.
import { formatError } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import { CONNECTOR_RUNTIME_SPECS } from '#shared/connectors/catalog';
import { type ConnectorRuntimeSpec, connectorOwnsSkill } from '#shared/connectors/runtime-spec';
import type { ServiceContext } from '../context.ts';
import { subFolders } from '../files.ts';
import { isSafeSkillDirName } from './ownership.ts';
import { listSyncSourceNames, resolveSkillSyncSource } from './sync.ts';
import { changeSkillTombstones } from './tombstones.ts';

/** Returns how many of the names were new. */
function record(userRoot: string, names: string[]): Promise<number> {
  return changeSkillTombstones(userRoot, (tombstones) => {
    const added = [...new Set(names)].filter((name) => isSafeSkillDirName(name) && !tombstones.has(name));
    for (const name of added) tombstones.add({ name, removedAt: Date.now() });
    return added.length;
  });
}

export async function noteSkillUninstalled({ log, userRoot }: ServiceContext, name: string): Promise<void> {
  try {
    const owner = [...CONNECTOR_RUNTIME_SPECS.values()].find((spec) => connectorOwnsSkill(spec, name));
    if (!owner || (await record(userRoot, [name])) === 0) return;
    log.info(
      `[connector] 已记录 ${owner.id} 技能 ${name} 的用户删除标记，自动同步不再补回（重新安装/绑定该连接器可恢复）`,
    );
  } catch (error) {
    log.warn(`[connector] 记录技能删除标记失败: ${formatError(error)}`);
  }
}

export async function clearSkillTombstones(
  { log, userRoot }: ServiceContext,
  spec: ConnectorRuntimeSpec,
): Promise<void> {
  try {
    const count = await changeSkillTombstones(userRoot, (tombstones) =>
      tombstones.removeWhere((name) => connectorOwnsSkill(spec, name)),
    );
    if (count === 0) return;
    log.info(`[connector] 已清除 ${count} 个 ${spec.id} 技能的用户删除标记（安装/绑定恢复同步）`);
  } catch (error) {
    log.warn(`[connector] 清除技能删除标记失败: ${formatError(error)}`);
  }
}

export async function tombstoneOwnedSkills(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  userRoot: string,
): Promise<void> {
  const { log } = context;
  try {
    const source = spec.skillsViaCli ? undefined : resolveSkillSyncSource(context, spec);
    const count = await record(userRoot, [
      ...(spec.bundledSkillNames ?? []),
      ...subFolders(resolveDovrinSkillsDir(userRoot)).filter((name) => connectorOwnsSkill(spec, name)),
      ...(source ? listSyncSourceNames(spec, source) : []),
    ]);
    if (count > 0) log.info(`[connector] 已记录 ${count} 个 ${spec.id} 技能的删除标记（解绑），自动同步不再补回`);
  } catch (error) {
    log.warn(`[connector] 解绑记录技能删除标记失败: ${formatError(error)}`);
  }
}
