import { readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { SKILL_FILE, firstFree, skillDir } from '../folders.ts';
import { parseSkillFrontmatter, withReadableFrontmatter } from './front-matter.ts';
import { type FolderInspection, keepSwitch, scanNamedSkills } from './installed.ts';

/**
 * Makes the front matter of the user's own skill readable to the agent, and gives the skill another name if the agent
 * could take it for a different skill: a message to the agent names a skill only by its name or slug. `folder` may hold a
 * version that isn't installed yet. Returns the name.
 */
export async function settleName(userRoot: string, slug: string, folder: string): Promise<string> {
  const file = join(folder, SKILL_FILE);
  const text = decodeRuntimeOutput(await readFile(file));
  const about = parseSkillFrontmatter(text);
  if (!about) return slug;
  const others = (await scanNamedSkills(userRoot)).filter((skill) => skill.slug !== slug);
  const taken = others.flatMap((other) => [other.name, other.slug]);
  const name = firstFree(about.name, (candidate) => taken.includes(candidate));
  // The file may be a link to the user's own.
  await writeFileAtomic(file, withReadableFrontmatter(text, name), { replace: replaceReadOnly });
  return name;
}

/** Windows doesn't rename a file over one that is read-only. */
async function replaceReadOnly(path: string, replacement: string): Promise<void> {
  await rename(replacement, path).catch(async () => {
    await rm(path);
    await rename(replacement, path);
  });
}

/** Renames the user's own skills that the agent could take for the market skill that has just been installed. */
export async function renameNamesakes(
  userRoot: string,
  slug: string,
  connectorOfSkill: FolderInspection['connectorOfSkill'],
): Promise<void> {
  const skills = await scanNamedSkills(userRoot);
  const name = skills.find((skill) => skill.slug === slug)?.name;
  for (const other of skills) {
    const folder = skillDir(userRoot, other.slug);
    const isOwn = other.slug !== slug && !other.origin && !connectorOfSkill(folder);
    if (!isOwn || ![name, slug].includes(other.name)) continue;
    await keepSwitch(userRoot, other.slug, async () => void (await settleName(userRoot, other.slug, folder)));
  }
}
