import { cp, link, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { SKILL_FILE, freeSlug, isValidSkillSlug, resolveDovrinSkillsDir, skillDir } from '../folders.ts';
import { contentFiles } from '../packs/digests.ts';
import { withReadableFrontmatter } from './front-matter.ts';
import type { NamedSkill } from './installed.ts';
import { renameDir, stagePath } from './swap.ts';

/** Moves a folder to the system's trash. */
export type Trash = (path: string) => Promise<void>;

/**
 * Puts a copy of the installed skill into the trash, without the packages that it has installed. Returns false if there is
 * nothing to keep: the user may have linked the skill from another folder, which stays.
 *
 * `besides` are the skills that may be installed when the user restores the copy. The agent must tell it apart from them.
 */
export async function trashCopy(
  userRoot: string,
  skill: NamedSkill,
  besides: readonly NamedSkill[],
  trash: Trash,
): Promise<boolean> {
  const { slug, givenName } = skill;
  const installed = skillDir(userRoot, slug);
  const files = await contentFiles(installed);
  if (files.length === 0) return false;
  // The trash restores a folder to where it was. From here that installs the skill again. In the trash, the user looks for
  // the name that they know.
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  const names = besides.map(({ name }) => name);
  const folder = await freeSlug(skillsDir, isValidSkillSlug(givenName) ? givenName : slug, names);
  const copy = join(skillsDir, folder);
  const stage = stagePath(skillsDir, folder);
  await mkdir(stage);
  try {
    for (const file of files) {
      const [from, to] = [join(installed, file), join(stage, file)];
      // A link takes no room, and the user may uninstall the skill to make some. Not every disk has links.
      if (file !== SKILL_FILE || !besides.includes(skill)) await link(from, to).catch(() => cp(from, to));
      else await writeFile(to, withReadableFrontmatter(decodeRuntimeOutput(await readFile(from)), folder));
    }
    // Fails if another uninstall has just taken the folder, which then isn't this one's to remove.
    await renameDir(stage, copy);
  } finally {
    await removePath(stage);
  }
  await trash(copy).finally(() => removePath(copy));
  return true;
}
