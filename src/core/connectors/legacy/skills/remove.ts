import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { removeSkillDir } from '#core/skills';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { ServiceContext } from '../context.ts';
import { readOrEmpty, subFolders } from '../files.ts';
import { isConnectorsFolder, isSafeSkillDirName } from './ownership.ts';

type Spec = ConnectorRuntimeSpec;

/** Returns how many it removed. */
async function removeSkillDirNames(context: ServiceContext, skillsDir: string, names: string[]): Promise<number> {
  const present = [...new Set(names)].filter((name) => isSafeSkillDirName(name) && existsSync(join(skillsDir, name)));
  for (const name of present) await removeSkillDir(skillsDir, name, context.log);
  return present.length;
}

function ownedFolders(spec: Spec, skillsDir: string): string[] {
  return subFolders(skillsDir).filter((name) => isConnectorsFolder(spec, skillsDir, name));
}

/** Removes the separate skills that a connector had before they became one folder. */
export async function removeLegacyPrefixSkills(context: ServiceContext, spec: Spec, skillsDir: string): Promise<void> {
  const { id, skillPrefix, skillRootDirName, bundledSkillNames = [] } = spec;
  if (!skillPrefix) return;
  const kept = [skillRootDirName, ...bundledSkillNames];
  const names = ownedFolders(spec, skillsDir).filter((name) => name.startsWith(skillPrefix) && !kept.includes(name));
  const count = await removeSkillDirNames(context, skillsDir, names);
  if (count > 0) context.log.info(`[connector] 已清理 ${count} 个旧 multi 形态 ${id} 技能（${skillPrefix}*）`);
}

export async function removeSyncedSkills(context: ServiceContext, spec: Spec, skillsDir: string): Promise<void> {
  const count = await removeSkillDirNames(context, skillsDir, ownedFolders(spec, skillsDir));
  if (count > 0) context.log.info(`[connector] 已从 dovrin 技能目录移除 ${count} 个 ${spec.id} 技能`);
}

export async function removeBundledSkills(context: ServiceContext, spec: Spec, skillsDir: string): Promise<void> {
  const names = (spec.bundledSkillNames ?? []).filter((name) => isConnectorsFolder(spec, skillsDir, name));
  await removeSkillDirNames(context, skillsDir, names);
}

export async function removeCliInstalledSkills(context: ServiceContext, spec: Spec, skillsDir: string): Promise<void> {
  if (!existsSync(skillsDir)) return;
  const manifest = join(skillsDir, '.manifest.json');
  const names = readManifestSkillNames(manifest);
  if (!names) {
    context.log.warn(`[connector] ${spec.id} 技能清单缺失或损坏，退回按前缀删除`);
    return removeSyncedSkills(context, spec, skillsDir);
  }
  const count = await removeSkillDirNames(context, skillsDir, names);
  await rm(manifest, { force: true });
  context.log.info(`[connector] 已按技能清单移除 ${count} 个 ${spec.id} 技能`);
}

function readManifestSkillNames(file: string): string[] | undefined {
  const { schemaVersion, skills } = fieldsOf(parseJson(readOrEmpty(file)));
  if (schemaVersion !== 1 || !Array.isArray(skills)) return undefined;
  return skills.map((skill) => fieldsOf(skill).name).filter((name) => typeof name === 'string');
}
