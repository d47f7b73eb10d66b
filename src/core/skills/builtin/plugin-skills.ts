/*
 * Switches the skills of a plug-in on or off, both in the user's folders and in a lasting record
 * of the choice. setPluginEnabled first checks that the plug-in owns every requested slug, then
 * restores or removes the folders within one change of the switch file. Folder changes run inside
 * withStamp, so that the stamp a later sync relies on keeps up with them. readDockPluginSkillState
 * supplies the recorded slugs that a sync has to leave out.
 */
import { join } from 'node:path';
import { StateFile } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { type SkillLog, isValidSkillSlug, looksLikeSkillDir, resolveDovrinSkillsDir, skillDir } from '../folders.ts';
import { removeSkillDir } from '../install/swap.ts';
import { readSkillOrigin } from '../packs/origin.ts';
import { loadSkillsManifest, skillSourceDir } from './manifest.ts';
import { removeSkillsState, updateSkillsState } from './skills-state.ts';
import { skillHash, withStamp } from './stamp.ts';
import { type BuiltinScope, copySkillDir } from './sync.ts';

/** The built-in skills that each dock plug-in carries. It must agree with the plug-ins' declarations. */
const PLUGIN_SKILL_OWNERSHIP: ReadonlyMap<string, string[]> = new Map([['browser', ['in-app-browser']]]);

export interface PluginSwitchDeps extends Omit<BuiltinScope, 'userRoot'> {
  dataDir: string;
  /** Without a user only the choice is recorded. The next sync restores what is switched on. */
  userRoot: string | undefined;
  /**
   * Replaces the table above for the ownership check only. The fallback in
   * readDockPluginSkillState still uses that table.
   */
  ownership?: ReadonlyMap<string, string[]>;
}

const FORMAT = {
  initial: (): { disabledSkills: string[] } => ({ disabledSkills: [] }),
  // An object without a list counts as nothing switched off, while JSON that isn't an object gives
  // undefined.
  parse: (json: unknown) => (isFields(json) ? { disabledSkills: slugsOf(json.disabledSkills) } : undefined),
};

/** The skills of switched-off plug-ins, for all users of this computer. */
const openSwitches = (dataDir: string, log: SkillLog) =>
  new StateFile(join(dataDir, 'dock-plugin-skills.json'), FORMAT, {
    log,
    writeFailure: '[skills] 插件禁用状态持久化失败',
  });

export async function setPluginEnabled(
  payload: unknown,
  deps: PluginSwitchDeps,
): Promise<{ ok: true } | { ok: false; error: string }> {
  const { dataDir, userRoot, log, ownership = PLUGIN_SKILL_OWNERSHIP } = deps;
  const request = fieldsOf(payload);
  const id = textOf(request.id);
  if (!id) return { ok: false, error: '缺少插件 id' };
  const slugs = slugsOf(request.skills);
  // An unknown plug-in has no entry, so each slug requested for it is foreign.
  const foreign = slugs.filter((slug) => !ownership.get(id)?.includes(slug));
  if (foreign.length > 0) return { ok: false, error: `技能 ${foreign.join('、')} 不属于插件 ${id} 的搭载清单` };
  // A request without usable slugs succeeds, but records nothing.
  if (slugs.length === 0) return { ok: true };
  try {
    await openSwitches(dataDir, log).change(async ({ disabledSkills }) => {
      // Only a literal true switches on; a missing value switches off.
      const isEnabled = request.enabled === true;
      // A restore that returns false doesn't stop the change, so the choice is recorded even then.
      if (userRoot && isEnabled) for (const slug of slugs) await restoreDockPluginSkill(slug, { ...deps, userRoot });
      if (userRoot && !isEnabled) await removeDockPluginSkills(userRoot, slugs, log);
      // Taking the slugs out first avoids duplicates when a plug-in is switched off twice. From
      // ["a", "b"], switching off a gives ["b", "a"], and switching it on gives ["b"].
      const others = disabledSkills.filter((slug) => !slugs.includes(slug));
      return { disabledSkills: isEnabled ? others : [...others, ...slugs] };
    });
    return { ok: true };
  } catch (error) {
    return { ok: false, error: errorMessage(error) || '插件状态更新失败' };
  }
}

/** Returns the slugs whose folders were removed. A copy that the market has taken over stays. */
async function removeDockPluginSkills(userRoot: string, slugs: string[], log: SkillLog): Promise<string[]> {
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  const removed: string[] = [];
  await withStamp(userRoot, async (stamp) => {
    for (const slug of slugs) {
      // The slug becomes part of a path that gets deleted, so it is checked before any use.
      if (!isValidSkillSlug(slug)) {
        log.warn(`[skills] 拒绝摘除非法 slug: ${slug}`);
        continue;
      }
      const dir = join(skillsDir, slug);
      const origin = await readSkillOrigin(dir);
      if (origin?.source === 'market') {
        log.warn(`[skills] ${slug} 已被市场包接管，跳过插件摘除`);
        continue;
      }
      try {
        // A skill without a marker is the user's own.
        if (origin) {
          await removeSkillDir(skillsDir, slug, log);
          removed.push(slug);
          log.info(`[skills] 已摘除插件搭载 skill: ${slug}`);
        }
        // Also runs for the user's own skill, because the built-in copy is gone from that folder.
        // After a failed removal this line isn't reached, and the entry stays.
        stamp.delete(slug);
      } catch (error) {
        log.warn(`[skills] 摘除 ${slug} 失败: ${errorMessage(error)}`);
      }
    }
  });
  // Only slugs whose folders were really removed leave the registry. Those of market copies and
  // the user's own skills stay.
  await removeSkillsState(skillsDir, removed, log);
  return removed;
}

/** Returns whether the built-in skill is in place afterwards. */
async function restoreDockPluginSkill(slug: string, scope: BuiltinScope): Promise<boolean> {
  const { resourcesDir, userRoot, log } = scope;
  const refuse = (reason: string) => {
    log.warn(`[skills] ${reason}`);
    return false;
  };
  if (!isValidSkillSlug(slug)) return refuse(`拒绝恢复非法 slug: ${slug}`);
  const skill = (await loadSkillsManifest(resourcesDir))?.skills.find((entry) => entry.slug === slug);
  if (!skill) return refuse(`预置清单无 ${slug}，无法恢复（插件搭载技能须在 manifest.json 登记）`);
  // Checked before the copy, so that a listed skill without source files leaves the user's folder
  // as it is.
  if (!(await looksLikeSkillDir(skillSourceDir(resourcesDir, slug))))
    return refuse(`预置包缺 ${slug} 源目录，无法恢复`);
  const dir = skillDir(userRoot, slug);
  const origin = await readSkillOrigin(dir);
  if (origin?.source === 'market') {
    log.info(`[skills] ${slug} 已由市场包接管，跳过插件恢复`);
    return false;
  }
  const { version } = skill;
  try {
    await withStamp(userRoot, async (stamp) => {
      // Both are needed to skip the copy: a matching version alone could belong to a folder that
      // now holds the user's own skill. This leaves only the callback, so the method still returns
      // true.
      if (stamp.get(slug)?.version === version && origin) return;
      await copySkillDir(skill, scope);
      // Hashed from the user's folder after the copy, so the stamp describes what is really there
      // and the next sync finds no change.
      stamp.set(slug, { version, hash: await skillHash(dir, version) });
      await updateSkillsState(resolveDovrinSkillsDir(userRoot), [skill], log);
      log.info(`[skills] 已恢复插件搭载 skill: ${slug} v${version}`);
    });
    return true;
  } catch (error) {
    return refuse(`恢复 ${slug} 失败: ${errorMessage(error)}`);
  }
}

/** While the file can't be read, the skills of all plug-ins count as switched off, so that none comes back. */
export async function readDockPluginSkillState(dataDir: string, log: SkillLog): Promise<Set<string>> {
  const { disabledSkills } = await openSwitches(dataDir, log)
    .read()
    .catch(() => ({ disabledSkills: [...PLUGIN_SKILL_OWNERSHIP.values()].flat() }));
  return new Set(disabledSkills);
}

/**
 * Accepts untrusted input from requests and from the switch file: anything but an array gives an
 * empty list, and entries without usable text are dropped.
 */
function slugsOf(list: unknown): string[] {
  return Array.isArray(list) ? list.flatMap((slug) => textOf(slug) ?? []) : [];
}
