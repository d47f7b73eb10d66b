import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';
import { skillDir } from '../folders.ts';
import { contentFiles } from '../packs/digests.ts';
import { createWorkDir } from '../packs/unpack.ts';

/** Moves a folder to the system's trash. */
export type Trash = (path: string) => Promise<void>;

/**
 * Puts a copy of the installed skill into the trash, without the packages that it has installed. Returns false if there is
 * nothing to keep: the user may have linked the skill from another folder, which stays.
 */
export async function trashCopy(userRoot: string, slug: string, trash: Trash): Promise<boolean> {
  const installed = skillDir(userRoot, slug);
  const files = await contentFiles(installed);
  if (files.length === 0) return false;
  const workDir = await createWorkDir(userRoot, 'skill-old');
  try {
    const copy = join(workDir, slug);
    for (const file of files) await cp(join(installed, file), join(copy, file));
    await trash(copy);
    return true;
  } finally {
    await removePath(workDir);
  }
}
