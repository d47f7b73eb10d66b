import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '#shared/lib/errors';
import { type SkillLog, isValidSkillSlug, looksLikeSkillDir, resolveDovrinSkillsDir, skillDir } from '../folders.ts';
import { installSkillFromDir, removeSkillDir } from '../install/swap.ts';
import { isAdapted, readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { type BuiltinSkill, cmpVersion, loadSkillsManifest, manifestFile, skillSourceDir } from './manifest.ts';
import {
  isMarketPlugin,
  pluginName,
  pluginSource,
  readSkillsState,
  removeSkillsState,
  updateSkillsState,
} from './skills-state.ts';
import { type SkillsSyncStamp, skillHash, withStamp } from './stamp.ts';

/** The successors of built-in skills that are no longer shipped. A skill stays until its successor has arrived. */
const REPLACED_BUILTIN_SLUGS: ReadonlyMap<string, string> = new Map();

export interface BuiltinScope {
  resourcesDir: string;
  userRoot: string;
  log: SkillLog;
}

export interface SyncOptions extends BuiltinScope {
  /** The skills of switched-off dock plug-ins. */
  disabledSlugs?: ReadonlySet<string>;
  successors?: ReadonlyMap<string, string>;
}

/** Brings the user's copies of the built-in skills up to date. Returns the slugs that were copied. */
export async function ensureBuiltinSkills(options: SyncOptions): Promise<string[]> {
  const { resourcesDir, userRoot, log } = options;
  const manifest = await loadSkillsManifest(resourcesDir);
  if (!manifest) {
    log.warn(`[skills] 预置包缺失或清单无效，跳过同步: ${manifestFile(resourcesDir)}`);
    return [];
  }
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  await mkdir(skillsDir, { recursive: true });
  const copied: BuiltinSkill[] = [];
  const retired = await withStamp(userRoot, async (stamp) => {
    for (const skill of manifest.skills) if (await syncSkill(skill, stamp, options)) copied.push(skill);
    return removeRetiredBuiltinSkills(stamp, new Set(manifest.skills.map(({ slug }) => slug)), options);
  });
  await updateSkillsState(skillsDir, copied, log);
  await removeSkillsState(skillsDir, retired, log);
  return copied.map(({ slug }) => slug);
}

/** Returns whether the skill was copied. */
async function syncSkill(skill: BuiltinSkill, stamp: SkillsSyncStamp, options: SyncOptions): Promise<boolean> {
  const { resourcesDir, userRoot, log, disabledSlugs } = options;
  const { slug, version, packMd5 } = skill;
  if (disabledSlugs?.has(slug)) {
    log.info(`[skills] 跳过已禁用插件的搭载 skill: ${slug}`);
    return false;
  }
  const source = skillSourceDir(resourcesDir, slug);
  if (!(await looksLikeSkillDir(source))) {
    log.warn(`[skills] 预置 skill 目录不完整，跳过: ${slug}`);
    return false;
  }
  const target = skillDir(userRoot, slug);
  try {
    // A skill without a marker is the user's own. It moves aside for the copy.
    const [hash, origin] = await Promise.all([skillHash(source, version), readSkillOrigin(target)]);
    if (origin?.source === 'market') {
      const isShipped = packMd5 !== undefined && packMd5 === origin.packMd5;
      if (isShipped && !(await isAdapted(target, origin))) await takeBack(skill, target, stamp, log);
      return false;
    }
    const isPresent = origin !== null;
    const previous = stamp.get(slug);
    if (isPresent && previous?.hash === hash && cmpVersion(previous.version, version) >= 0) return false;
    await copySkillDir(skill, options);
    stamp.set(slug, { version, hash });
    log.info(`[skills] 已同步预置 skill: ${slug} v${version}${isPresent ? '（覆盖）' : ''}`);
    return true;
  } catch (error) {
    log.error(`[skills] 同步失败 ${slug}: ${errorMessage(error)}`);
    return false;
  }
}

/** Always staged: a copy that was cut short would pass for a complete one under an unchanged stamp. */
export async function copySkillDir({ slug, packMd5 }: BuiltinSkill, { resourcesDir, userRoot, log }: BuiltinScope) {
  const complete = (folder: string) => writeSkillOrigin(folder, { source: 'builtin', packMd5 });
  await installSkillFromDir(userRoot, slug, skillSourceDir(resourcesDir, slug), log, { mode: 'rename', complete });
}

/** The market's copy came from the very pack that is now shipped, so the sync manages it again. */
async function takeBack({ slug, version, packMd5 }: BuiltinSkill, dir: string, stamp: SkillsSyncStamp, log: SkillLog) {
  try {
    await writeSkillOrigin(dir, { source: 'builtin', packMd5 });
    stamp.set(slug, { version, hash: await skillHash(dir, version) });
    log.info(`[skills] 市场包与本包同源，收回预置管理: ${slug} v${version}`);
  } catch (error) {
    log.warn(`[skills] 收回预置管理标记失败 ${slug}: ${errorMessage(error)}`);
  }
}

function collectRetiredCandidates(stamp: SkillsSyncStamp, plugins: unknown[], current: Set<string>): string[] {
  const registered = plugins.filter((entry) => pluginSource(entry) === 'builtin').map(pluginName);
  return [...new Set([...stamp.keys(), ...registered])].filter((slug) => !current.has(slug) && isValidSkillSlug(slug));
}

async function removeRetiredBuiltinSkills(stamp: SkillsSyncStamp, current: Set<string>, options: SyncOptions) {
  const { userRoot, log, successors = REPLACED_BUILTIN_SLUGS } = options;
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  const plugins = (await readSkillsState(skillsDir, log))?.installed_plugins;
  const retired: string[] = [];
  // Without the registry, a skill that the agent installed itself can't be told from a retired one.
  if (!plugins) return retired;
  for (const slug of collectRetiredCandidates(stamp, plugins, current)) {
    const dir = join(skillsDir, slug);
    const origin = await readSkillOrigin(dir).catch(() => undefined);
    // The marker can't be read now, so nobody knows whose folder it is.
    if (origin === undefined) continue;
    if (isMarketPlugin(plugins, slug) || origin?.source === 'market') {
      stamp.delete(slug);
      continue;
    }
    if (origin) {
      const successor = successors.get(slug);
      if (successor && !(await looksLikeSkillDir(join(skillsDir, successor)))) {
        log.warn(`[skills] 替换包尚未落盘，暂留下架预置 skill: ${slug} → ${successor}`);
        continue;
      }
      try {
        await removeSkillDir(skillsDir, slug, log);
        log.info(`[skills] 已移除下架预置 skill: ${slug}`);
      } catch (error) {
        log.error(`[skills] 移除下架预置 skill 失败 ${slug}: ${errorMessage(error)}`);
        continue;
      }
    }
    stamp.delete(slug);
    retired.push(slug);
  }
  return retired;
}
