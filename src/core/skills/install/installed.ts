import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { StateFile } from '#core/base';
import { AGENT_WORKSPACE_DIR, DISABLED_SKILLS_FILE } from '#shared/agent/agent-files';
import { ZarnError } from '#shared/lib/errors';
import { isFields, textsOf } from '#shared/lib/fields';
import type { SkillRecord } from '#shared/skills/skills';
import { removeSkillsState } from '../builtin/skills-state.ts';
import { missingPythonPackages } from '../deps/missing-packages.ts';
import {
  SKILL_FILE,
  type SkillLog,
  looksLikeSkillDir,
  resolveDovrinSkillsDir,
  skillDir,
  visibleFolders,
} from '../folders.ts';
import { type SkillOrigin, hasOwnContent, readSkillOrigin } from '../packs/origin.ts';
import { type WhileUnused, removeSkillDir } from './swap.ts';
import type { Trash } from './trash.ts';

export interface InstalledSkill {
  slug: string;
  origin: SkillOrigin | null;
}

const SWITCHES = {
  initial: (): { disabled: string[] } => ({ disabled: [] }),
  parse: (json: unknown) => (isFields(json) ? { disabled: textsOf(json.disabled) } : undefined),
};

/** The skills that the user has switched off, by name. The agent reads the file too. */
const openSwitches = (userRoot: string) =>
  new StateFile(join(userRoot, AGENT_WORKSPACE_DIR, DISABLED_SKILLS_FILE), SWITCHES);

/** Sets a damaged list of switches aside, because the agent may not be able to start with it. Never rejects. */
export async function repairSwitches(userRoot: string): Promise<void> {
  await openSwitches(userRoot)
    .read()
    .catch(() => undefined);
}

export async function scanInstalledSkills(userRoot: string): Promise<InstalledSkill[]> {
  const skills = await Promise.all(
    (await visibleFolders(resolveDovrinSkillsDir(userRoot))).map(async (slug) => {
      const dir = skillDir(userRoot, slug);
      if (!(await looksLikeSkillDir(dir))) return [];
      return [{ slug, origin: await readSkillOrigin(dir).catch(() => null) }];
    }),
  );
  return skills.flat();
}

export interface NamedSkill extends InstalledSkill {
  /** The agent knows the skill by this name, which anyone may have written. */
  name: string;
  /** The name by which the user knows it: the agent's may have a number. */
  givenName: string;
}

export async function scanNamedSkills(userRoot: string): Promise<NamedSkill[]> {
  const skills = await scanInstalledSkills(userRoot);
  return Promise.all(skills.map(async (skill) => ({ ...skill, ...(await readNames(userRoot, skill.slug)) })));
}

export interface SkillStatus {
  dir: string;
  isEnabled: boolean;
  /** Whether it came from the market in a pack whose signature was verified. */
  isSigned: boolean;
}

/** Returns undefined if the skill isn't installed. */
export async function readSkillStatus(userRoot: string, slug: string): Promise<SkillStatus | undefined> {
  const dir = skillDir(userRoot, slug);
  if (!(await looksLikeSkillDir(dir))) return undefined;
  const { name } = await readNames(userRoot, slug);
  const { disabled } = await openSwitches(userRoot).read();
  return { dir, isEnabled: !disabled.includes(name), isSigned: (await readSkillOrigin(dir))?.signed === true };
}

export interface UninstallOptions {
  /** Gets a copy of what nothing else has: the user's own skill, or one that they have changed or added to. */
  trash: Trash;
  whileUnused?: WhileUnused;
  /** Called with the name of the deleted folder. */
  onUninstalled?(slug: string): Promise<void>;
}

export async function uninstallSkill(
  userRoot: string,
  id: string,
  builtinSlugs: ReadonlySet<string>,
  log: SkillLog,
  { trash, whileUnused, onUninstalled }: UninstallOptions,
): Promise<void> {
  const skills = await scanNamedSkills(userRoot);
  const skill = findSkill(skills, id);
  const { slug, name, origin } = skill;
  if (isBuiltin(skill, builtinSlugs)) throw new ZarnError('内置技能不可卸载', 'SKILL_BUILTIN');
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  if (!origin || (await hasOwnContent(skillDir(userRoot, slug), origin))) {
    const { trashCopy } = await import('./trash.ts');
    // The market still offers its own version.
    const besides = origin ? skills : skills.filter((other) => other !== skill);
    await trashCopy(userRoot, skill, besides, trash);
  }
  await removeSkillDir(skillsDir, slug, log, whileUnused);
  await onUninstalled?.(slug);
  const isNameUsed = skills.some((other) => other !== skill && [other.slug, other.name].includes(name));
  await removeSkillsState(skillsDir, isNameUsed ? [slug] : [slug, name], log);
  // A later install of the same skill starts switched on.
  if (!isNameUsed) await writeSwitch(userRoot, name, true);
}

export async function setSkillEnabled(userRoot: string, id: string, enabled: boolean): Promise<void> {
  const { name } = findSkill(await scanNamedSkills(userRoot), id);
  await writeSwitch(userRoot, name, enabled);
}

/** Runs a change of an installed skill after which it may have another name. Its switch stays as it is. */
export async function keepSwitch(userRoot: string, slug: string, change: () => Promise<void>): Promise<void> {
  const before = await readNames(userRoot, slug);
  await change();
  const after = await readNames(userRoot, slug);
  if (after.name === before.name) return;
  await openSwitches(userRoot).change(({ disabled }) => ({
    disabled: disabled.map((name) => (name === before.name ? after.name : name)),
  }));
}

export interface FolderInspection {
  /** Returns the id of the connector that brought the skill in this folder. */
  connectorOfSkill(folder: string): string | undefined;
  /** Returns the names of the installed Python packages. */
  pythonPackages(): Promise<ReadonlySet<string>>;
}

/**
 * Identifies each of the agent's skills by its folder, since any two may have the same name, and adds what the agent
 * doesn't know or may leave out.
 */
export async function addFolderDetails(
  userRoot: string,
  skills: SkillRecord[],
  builtinSlugs: ReadonlySet<string>,
  { connectorOfSkill, pythonPackages }: FolderInspection,
): Promise<SkillRecord[]> {
  const folders = findFolders(skills, await scanNamedSkills(userRoot));
  const installedPackages = await pythonPackages();
  const details = skills.map(async (skill): Promise<SkillRecord> => {
    const folder = folders.get(skill);
    if (!folder) return skill;
    const { slug, origin } = folder;
    const offered = skill.source === 'market' ? 'market' : 'local';
    const source = isBuiltin(folder, builtinSlugs) ? 'builtin' : (origin?.source ?? offered);
    const dir = skillDir(userRoot, slug);
    const connectorId = source === 'local' ? connectorOfSkill(dir) : undefined;
    const packages = builtinSlugs.has(slug) ? [] : await missingPythonPackages(dir, installedPackages);
    return {
      ...skill,
      id: slug,
      ...(slug !== skill.name && { slug }),
      source,
      ...(connectorId && { connectorId }),
      // The agent may still use the skill, and the user may have the packages elsewhere.
      ...(packages.length > 0 && { missing: [...(skill.missing ?? []), ...packages] }),
    };
  });
  return Promise.all(details);
}

/** The agent may list a skill without its slug. Then it gets a folder with its name that no other skill has. */
function findFolders(skills: SkillRecord[], installed: NamedSkill[]): Map<SkillRecord, NamedSkill> {
  const found = new Map<SkillRecord, NamedSkill>();
  const free = new Set(installed);
  function match(isSame: (skill: SkillRecord, folder: NamedSkill) => boolean): void {
    for (const skill of skills) {
      const folder = found.has(skill) ? undefined : [...free].find((each) => isSame(skill, each));
      if (folder && free.delete(folder)) found.set(skill, folder);
    }
  }
  match((skill, folder) => skill.slug === folder.slug);
  match((skill, folder) => skill.name === folder.name);
  match((skill, folder) => skill.name === folder.slug);
  return found;
}

/** The market may have taken a built-in skill over. One without a marker is the user's own, whatever its folder. */
function isBuiltin({ slug, origin }: InstalledSkill, builtinSlugs: ReadonlySet<string>): boolean {
  return origin?.source === 'builtin' || (origin !== null && builtinSlugs.has(slug));
}

async function readNames(userRoot: string, slug: string): Promise<Pick<NamedSkill, 'name' | 'givenName'>> {
  const { readFrontmatter } = await import('./front-matter.ts');
  const content = await readFile(join(skillDir(userRoot, slug), SKILL_FILE), 'utf8').catch(() => '');
  const { name = slug, givenName = name } = readFrontmatter(content);
  return { name, givenName };
}

/** The id comes from the window, so it is never joined to a path. */
function findSkill(skills: NamedSkill[], id: string): NamedSkill {
  const skill = skills.find(({ slug }) => slug === id);
  if (!skill) throw new ZarnError(`技能不存在: ${id}`, 'SKILL_NOT_FOUND');
  return skill;
}

async function writeSwitch(userRoot: string, name: string, enabled: boolean): Promise<void> {
  await openSwitches(userRoot).change((switches) => {
    const { disabled } = switches;
    if (disabled.includes(name) !== enabled) return switches;
    return { disabled: enabled ? disabled.filter((other) => other !== name) : [...disabled, name] };
  });
}
