import { randomBytes } from 'node:crypto';
import { cp, mkdir, readdir, realpath, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { retryBusy, removePath } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import {
  SKILL_ORIGIN_FILE,
  type SkillLog,
  assertValidSkillSlug,
  exists,
  freeSlug,
  looksLikeSkillDir,
  resolveDovrinSkillsDir,
  rmInBackground,
} from '../folders.ts';
import { readSkillOrigin } from '../packs/origin.ts';

// A ".SLUG.old-" folder is always a complete version that may be put back. Whatever is incomplete or is being deleted
// has a ".SLUG.stage-" name.
const LEFTOVER = /^\.(.+)\.(stage|old)-(\d{10,})/;
const STALE_MS = 10 * 60_000;
const NODE_MODULES = 'node_modules';

/** Changes run one at a time, so a sweep never sees a swap that is still in progress. */
const changes = new SerialQueue();

/** Resolves once the changes that have been requested so far have ended. */
export const whenFoldersAreUnchanged = () => changes.run(async () => {});

/** Runs a change of a skill's folder while no program runs from it. Windows can't move such a folder. */
export type WhileUnused = <T>(slug: string, change: () => Promise<T>) => Promise<T>;

const changeAtOnce: WhileUnused = (_slug, change) => change();

export interface SwapOptions {
  /** "copy" deletes the old version first. It is for disks on which folders can't be renamed. */
  mode?: 'rename' | 'copy';
  /** Changes the new version before it takes its place, so that a kill can't leave it without its origin marker. */
  complete?(folder: string): Promise<void>;
  rename?(from: string, to: string): Promise<void>;
  /**
   * Replaces a skill without an origin marker, which is the user's own or a connector's. Without this, such a skill is
   * kept in another folder: the new one has only the same slug.
   */
  replacesOwn?: boolean;
  whileUnused?: WhileUnused;
  /** The user's signal. Once they have left, their folder may be deleted, and a late install would bring it back. */
  signal?: AbortSignal;
}

export const renameDir = (from: string, to: string) => retryBusy(() => rename(from, to));

/**
 * Replaces a skill's folder by a copy of `skillRoot`, without the origin marker that it may contain. A failure keeps the
 * old version.
 */
export async function installSkillFromDir(
  userRoot: string,
  slug: string,
  skillRoot: string,
  log: SkillLog,
  options: SwapOptions = {},
): Promise<void> {
  const { complete, rename: move = renameDir, whileUnused = changeAtOnce } = options;
  const mode = options.mode ?? process.env.ZARN_SKILL_INSTALL_MODE?.trim().toLowerCase();
  assertValidSkillSlug(slug);
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  const target = join(skillsDir, slug);
  const replace = async () => {
    options.signal?.throwIfAborted();
    await mkdir(skillsDir, { recursive: true });
    if (!options.replacesOwn) await moveOwnAside(skillsDir, slug, log, move);
    await assertNoNamesake(skillsDir, slug);
    let isReused = false;
    if (mode === 'copy') {
      await removePath(join(skillRoot, SKILL_ORIGIN_FILE));
      // Before the old version goes, because the new one may take over some of its files. These are known by their dates.
      await complete?.(skillRoot);
      await removePath(target);
      await cp(skillRoot, target, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
    } else {
      isReused = await swap({ skillsDir, slug, skillRoot, log, move, complete });
    }
    log.info(`[skill-market] ${slug} 已安装到 dovrin: ${target}${isReused ? `（复用 ${NODE_MODULES}）` : ''}`);
  };
  await whileUnused(slug, () => changes.run(replace));
  await sweepStaleSkillDirs(skillsDir, log);
}

interface Swap {
  skillsDir: string;
  slug: string;
  skillRoot: string;
  log: SkillLog;
  move(from: string, to: string): Promise<void>;
  complete?(folder: string): Promise<void>;
}

/** Returns whether the old version's packages were carried over. */
async function swap({ skillsDir, slug, skillRoot, log, move, complete }: Swap): Promise<boolean> {
  const target = join(skillsDir, slug);
  const stage = stagePath(skillsDir, slug);
  const old = join(skillsDir, `.${slug}.old-${uniqueInstallSuffix()}`);
  let isMovedAside = false;
  try {
    await copySkill(skillRoot, stage);
    await complete?.(stage);
    if (await exists(target)) {
      await move(target, old);
      isMovedAside = true;
    }
    await move(stage, target);
  } catch (error) {
    if (isMovedAside) {
      await removePath(target)
        .then(() => move(old, target))
        .catch((cause: unknown) => log.warn(`[skill-market] ${slug} 安装失败后回滚旧目录失败: ${errorMessage(cause)}`));
    }
    await removePath(stage).catch(() => undefined);
    throw error;
  }
  if (!isMovedAside) return false;

  const isReused = await reusePackages({ slug, old, target, log, move });
  await move(old, stage).then(
    () => rmInBackground(stage, log),
    () => rmInBackground(old, log),
  );
  return isReused;
}

interface Reuse extends Pick<Swap, 'slug' | 'log' | 'move'> {
  old: string;
  target: string;
}

/** Moves the old version's packages into a new version that brings none. */
async function reusePackages({ slug, old, target, log, move }: Reuse): Promise<boolean> {
  const [from, to] = [join(old, NODE_MODULES), join(target, NODE_MODULES)];
  try {
    if (!(await exists(from)) || (await exists(to))) return false;
    await move(from, to);
    return true;
  } catch (error) {
    log.warn(`[skill-market] ${slug} 复用旧 ${NODE_MODULES} 失败（将重新安装依赖）: ${errorMessage(error)}`);
    return false;
  }
}

/** Removes a skill's folder in one step, and its earlier versions so that no sweep brings one back. */
export function removeSkillDir(
  skillsDir: string,
  slug: string,
  log: SkillLog,
  whileUnused = changeAtOnce,
): Promise<void> {
  const remove = async () => {
    assertValidSkillSlug(slug);
    const olds = (await leftovers(skillsDir)).filter((leftover) => leftover.slug === slug && leftover.isOld);
    for (const path of [...olds.map((old) => old.path), join(skillsDir, slug)]) {
      const trash = stagePath(skillsDir, slug);
      await renameDir(path, trash);
      rmInBackground(trash, log);
    }
  };
  return whileUnused(slug, () => changes.run(remove));
}

/**
 * Cleans up after interrupted swaps. A skill whose folder is missing gets its newest old version back, and one that was
 * already replaced gets the old version's packages.
 */
export function sweepStaleSkillDirs(skillsDir: string, log: SkillLog): Promise<void> {
  return changes.run(async () => {
    for (const { path, slug, isOld, createdAt } of await leftovers(skillsDir)) {
      const target = join(skillsDir, slug);
      if (isOld && !(await exists(target))) {
        await renameDir(path, target).then(
          () => log.warn(`[skill-market] ${slug} 上次安装未完成，已恢复旧版本`),
          (error: unknown) => log.warn(`[skill-market] ${slug} 恢复旧版本失败: ${errorMessage(error)}`),
        );
        continue;
      }
      if (isOld) await reusePackages({ slug, old: path, target, log, move: renameDir });
      if (Date.now() - createdAt >= STALE_MS) {
        log.warn(`[skill-market] 清理上次未完成的安装残留: ${path}`);
        rmInBackground(path, log);
      }
    }
  });
}

/** Newest first. */
async function leftovers(skillsDir: string) {
  const entries = await readdir(skillsDir, { withFileTypes: true }).catch(() => []);
  return entries
    .flatMap((entry) => {
      const [, slug, kind, time] = (entry.isDirectory() && LEFTOVER.exec(entry.name)) || [];
      return slug ? [{ path: join(skillsDir, entry.name), slug, isOld: kind === 'old', createdAt: Number(time) }] : [];
    })
    .sort((a, b) => b.createdAt - a.createdAt);
}

/** Windows doesn't tell upper and lower case apart. */
async function findFolder(skillsDir: string, slug: string): Promise<string | undefined> {
  const names = await readdir(skillsDir);
  return names.find((name) => name === slug) ?? names.find((name) => name.toLowerCase() === slug.toLowerCase());
}

async function moveOwnAside(skillsDir: string, slug: string, log: SkillLog, move: Swap['move']): Promise<void> {
  const name = await findFolder(skillsDir, slug);
  const own = join(skillsDir, name ?? slug);
  if (!(await looksLikeSkillDir(own)) || (await readSkillOrigin(own))) return;
  const free = await freeSlug(skillsDir, slug);
  await move(own, join(skillsDir, free));
  log.info(`[skill-market] ${name} 是用户自己的技能，已移至 ${free}`);
}

async function assertNoNamesake(skillsDir: string, slug: string): Promise<void> {
  const namesake = await findFolder(skillsDir, slug);
  if (namesake && namesake !== slug)
    throw new ZarnError(`已有仅大小写不同的技能 ${namesake}，请先卸载它或改名后再安装`, 'SKILL_INVALID_SLUG');
}

async function copySkill(from: string, to: string): Promise<void> {
  await cp(await realpath(from), to, { recursive: true, verbatimSymlinks: true });
  await removePath(join(to, SKILL_ORIGIN_FILE));
}

/** Returns a new path for a folder that isn't listed as a skill, and that a sweep removes if a crash leaves it behind. */
export function stagePath(skillsDir: string, slug: string): string {
  return join(skillsDir, `.${slug}.stage-${uniqueInstallSuffix()}`);
}

function uniqueInstallSuffix(): string {
  return `${Date.now()}-${randomBytes(3).toString('hex')}`;
}
