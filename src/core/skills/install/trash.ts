import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';
import { freeSlug, isValidSkillSlug, resolveDovrinSkillsDir, skillDir } from '../folders.ts';
import { contentFiles } from '../packs/digests.ts';

/** Moves a folder to the system's trash. */
export type Trash = (path: string) => Promise<void>;

/**
 * Puts a copy of the installed skill into the trash, without the packages that it has installed. Returns false if there is
 * nothing to keep: the user may have linked the skill from another folder, which stays.
 */
export async function trashCopy(
  userRoot: string,
  { slug, givenName }: { slug: string; givenName: string },
  trash: Trash,
  { taken, complete }: { taken: string[]; complete?(copy: string): Promise<unknown> },
): Promise<boolean> {
  const installed = skillDir(userRoot, slug);
  const files = await contentFiles(installed);
  if (files.length === 0) return false;
  // The trash restores a folder to where it was. From here that installs the skill again. In the trash, the user looks for
  // the name that they know. The agent must not take it for a skill that stays installed.
  const skillsDir = resolveDovrinSkillsDir(userRoot);
  const copy = join(skillsDir, await freeSlug(skillsDir, isValidSkillSlug(givenName) ? givenName : slug, taken));
  try {
    for (const file of files) await cp(join(installed, file), join(copy, file));
    await complete?.(copy);
    await trash(copy);
    return true;
  } finally {
    await removePath(copy);
  }
}
