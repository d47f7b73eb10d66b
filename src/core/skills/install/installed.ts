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
import { type SkillOrigin, readSkillOrigin } from '../packs/origin.ts';
import { type WhileUnused, removeSkillDir } from './swap.ts';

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
  const id = await readName(userRoot, slug);
  const { disabled } = await openSwitches(userRoot).read();
  return { dir, isEnabled: !disabled.includes(id), isSigned: (await readSkillOrigin(dir))?.signed === true };
}

export interface UninstallOptions {
  whileUnused?: WhileUnused;
  /** Called with the name of the deleted folder. */
  onUninstalled?(slug: string): Promise<void>;
}

export async function uninstallSkill(
  userRoot: string,
  id: string,
  builtinSlugs: ReadonlySet<string>,
  log: SkillLog,
  { whileUnused, onUninstalled }: UninstallOptions = {},
): Promise<void> {
  const skills = await findSkills(userRoot, id);
  const skill = skills.find(({ slug, origin }) => !builtinSlugs.has(slug) && origin?.source !== 'builtin');
  if (!skill) throw new ZarnError('内置技能不可卸载', 'SKILL_BUILTIN');
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  await removeSkillDir(skillsDir, skill.slug, log, whileUnused);
  await onUninstalled?.(skill.slug);
  if (skills.length > 1) return removeSkillsState(skillsDir, [skill.slug], log);
  await removeSkillsState(skillsDir, [skill.slug, id], log);
  // A later install of the same skill starts switched on.
  await writeSwitch(userRoot, id, true);
}

export async function setSkillEnabled(userRoot: string, id: string, enabled: boolean): Promise<void> {
  await findSkills(userRoot, id);
  await writeSwitch(userRoot, id, enabled);
}

export interface FolderInspection {
  /** Returns the id of the connector that brought the skill in this folder. */
  connectorOfSkill(folder: string): string | undefined;
  /** Returns the names of the installed Python packages. */
  pythonPackages(): Promise<ReadonlySet<string>>;
}

/**
 * Adds what the agent doesn't know or may leave out: who owns a skill's folder, and the folder's name if it differs from
 * the skill's own.
 */
export async function addFolderDetails(
  userRoot: string,
  skills: SkillRecord[],
  builtinSlugs: ReadonlySet<string>,
  { connectorOfSkill, pythonPackages }: FolderInspection,
): Promise<SkillRecord[]> {
  const folders = await findFolders(userRoot, skills);
  const installedPackages = await pythonPackages();
  const details = skills.map(async (skill): Promise<SkillRecord> => {
    const folder = folders.get(skill.slug ?? skill.id);
    if (!folder) return skill;
    // Any skill may call itself like a built-in one, but not its folder.
    const isNamesake = builtinSlugs.has(skill.name) && !builtinSlugs.has(folder.slug);
    const source = skill.source === 'local' || isNamesake ? (folder.origin?.source ?? 'local') : skill.source;
    const dir = skillDir(userRoot, folder.slug);
    const connectorId = source === 'local' ? connectorOfSkill(dir) : undefined;
    const packages = builtinSlugs.has(folder.slug) ? [] : await missingPythonPackages(dir, installedPackages);
    return {
      ...skill,
      ...(folder.slug !== skill.name && { slug: folder.slug }),
      source,
      ...(connectorId && { connectorId }),
      ...(packages.length > 0 && { ready: false, missing: [...(skill.missing ?? []), ...packages] }),
    };
  });
  return Promise.all(details);
}

/**
 * Returns the installed skills by folder name. The agent may list a skill without that name, and then all are also found
 * by their own.
 */
async function findFolders(userRoot: string, skills: SkillRecord[]): Promise<Map<string, InstalledSkill>> {
  const installed = await scanInstalledSkills(userRoot);
  const folders = new Map(installed.map((skill) => [skill.slug, skill]));
  if (skills.every(({ id, slug = id }) => folders.has(slug))) return folders;
  for (const skill of installed) {
    const name = await readName(userRoot, skill.slug);
    if (!folders.has(name)) folders.set(name, skill);
  }
  return folders;
}

async function readName(userRoot: string, slug: string): Promise<string> {
  const { readFrontmatter } = await import('./front-matter.ts');
  const content = await readFile(join(skillDir(userRoot, slug), SKILL_FILE), 'utf8').catch(() => '');
  return readFrontmatter(content).name ?? slug;
}

/** An id is the name in "SKILL.md", which anyone may have written, so it is never joined to a path. */
async function findSkills(userRoot: string, id: string): Promise<InstalledSkill[]> {
  const installed = await scanInstalledSkills(userRoot);
  const named: InstalledSkill[] = [];
  for (const skill of installed) if ((await readName(userRoot, skill.slug)) === id) named.push(skill);
  const found = named.length > 0 ? named : installed.filter(({ slug }) => slug === id);
  if (found.length === 0) throw new ZarnError(`技能不存在: ${id}`, 'SKILL_NOT_FOUND');
  return found;
}

async function writeSwitch(userRoot: string, id: string, enabled: boolean): Promise<void> {
  await openSwitches(userRoot).change(({ disabled }) => {
    const others = disabled.filter((name) => name !== id);
    return { disabled: enabled ? others : [...others, id] };
  });
}
