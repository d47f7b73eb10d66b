import { existsSync } from 'node:fs';
import { cp, mkdtemp, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { formatError, removePath } from '#core/base';
import { installSkillFromDir, resolveDovrinSkillsDir } from '#core/skills';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { OWNER_MARKER_FILE } from '../../activation/owner-marker.ts';
import type { ServiceContext } from '../context.ts';
import { subFolders } from '../files.ts';
import { BUILT_IN_VERSION, isConnectorsFolder } from './ownership.ts';
import { removeLegacyPrefixSkills } from './remove.ts';
import { loadSkillTombstones } from './tombstones.ts';

type Spec = ConnectorRuntimeSpec;

const isUsersOwn = (spec: Spec, skillsDir: string, name: string) =>
  existsSync(join(skillsDir, name)) && !isConnectorsFolder(spec, skillsDir, name);
const holdsSkill = (folder: string) => existsSync(join(folder, 'SKILL.md'));

export function resolveSkillSyncSource(context: ServiceContext, spec: Spec): string | undefined {
  const { repoDirs, resourcesDir } = context.options;
  const { devRepoDirName, devRepoSkillsDirs = [] } = spec;
  const checkout = repoDirs?.[spec.id] ?? (devRepoDirName && join(resourcesDir, '..', '..', devRepoDirName));
  return [
    context.connectorDir(spec, 'skills', spec.connectorSkillsSubDir ?? ''),
    context.bundledPath(spec, 'skills'),
    ...(checkout ? devRepoSkillsDirs.map((folder) => join(checkout, folder)) : []),
  ].find((folder) => (spec.skillRootDirName ? holdsSkill(folder) : existsSync(folder)));
}

export function listSyncSourceNames({ skillRootDirName, skillDirs, skillPrefix }: Spec, source: string): string[] {
  if (skillRootDirName) return [skillRootDirName];
  return subFolders(source).filter(
    (name) => skillDirs?.includes(name) ?? (skillPrefix && name.startsWith(skillPrefix)),
  );
}

/** Copies the connector's skills into a user's skills folder, except those that the user has deleted. */
export async function syncSkills(context: ServiceContext, spec: Spec, userRoot: string): Promise<void> {
  const { id, skillRootDirName: rootName } = spec;
  const { log } = context;
  if (spec.skillsViaCli) return log.info(`[connector] ${id} 技能由 CLI 自身安装，跳过技能同步`);
  const source = resolveSkillSyncSource(context, spec);
  if (!source) return log.warn(`[connector] 未找到 ${id} 技能组资源，跳过技能同步`);
  if (!rootName) {
    const count = await syncSkillDirNames(context, spec, userRoot, source, listSyncSourceNames(spec, source));
    return log.info(`[connector] 已同步 ${count} 个 ${id} 技能到 dovrin 技能目录（来源: ${source}）`);
  }
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  await removeLegacyPrefixSkills(context, spec, skillsDir);
  if (isUsersOwn(spec, skillsDir, rootName)) {
    return log.warn(`[connector] ${id} 技能 ${rootName} 与用户的技能同名，跳过同步`);
  }
  if ((await loadSkillTombstones(userRoot)).has(rootName)) {
    return log.info(`[connector] ${id} 技能 ${rootName} 已被用户删除，跳过同步`);
  }
  await installMarked(context, spec, userRoot, rootName, source);
  log.info(`[connector] 已同步 ${id} 技能 ${rootName} 到 dovrin 技能目录（来源: ${source}）`);
}

export async function installBundledSkills(context: ServiceContext, spec: Spec, userRoot: string): Promise<void> {
  const source = context.bundledPath(spec, 'bundled-skills');
  await syncSkillDirNames(context, spec, userRoot, source, spec.bundledSkillNames ?? []);
}

/** Returns how many it installed. */
async function syncSkillDirNames(
  context: ServiceContext,
  spec: Spec,
  userRoot: string,
  source: string,
  names: string[],
) {
  const { id } = spec;
  const { log } = context;
  const tombstones = await loadSkillTombstones(userRoot);
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  let count = 0;
  for (const name of names) {
    const folder = join(source, name);
    if (tombstones.has(name)) {
      log.info(`[connector] ${id} 技能 ${name} 已被用户删除，跳过同步`);
    } else if (!holdsSkill(folder)) {
      log.warn(`[connector] 未找到 ${id} 技能资源 ${name}（${folder}），跳过`);
    } else if (isUsersOwn(spec, skillsDir, name)) {
      log.warn(`[connector] ${id} 技能 ${name} 与用户的技能同名，跳过同步`);
    } else {
      await installMarked(context, spec, userRoot, name, folder).then(
        () => (count += 1),
        (error: unknown) => log.warn(`[connector] ${id} 技能 ${name} 落地失败: ${formatError(error)}`),
      );
    }
  }
  return count;
}

/** The marker is added to a copy first, so that the installed folder is never without it. */
async function installMarked(context: ServiceContext, spec: Spec, userRoot: string, name: string, source: string) {
  const copy = await mkdtemp(join(tmpdir(), 'connector-skill-'));
  try {
    await cp(await realpath(source), copy, { recursive: true, verbatimSymlinks: true });
    await writeFile(join(copy, OWNER_MARKER_FILE), JSON.stringify({ id: spec.id, version: BUILT_IN_VERSION }));
    await installSkillFromDir(userRoot, name, copy, context.log, { signal: context.signal, replacesOwn: true });
  } finally {
    await removePath(copy);
  }
}
