import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';
import { skillDir } from '../folders.ts';
import { contentFiles } from '../packs/digests.ts';
import { createWorkDir } from '../packs/unpack.ts';

/** Moves a folder to the system's trash. */
export type Trash = (path: string) => Promise<void>;

/** Puts a copy of the installed skill into the trash, without the packages that it has installed. */
export async function trashCopy(userRoot: string, slug: string, trash: Trash): Promise<void> {
  const installed = skillDir(userRoot, slug);
  const workDir = await createWorkDir(userRoot, 'skill-old');
  try {
    const copy = join(workDir, slug);
    for (const file of await contentFiles(installed)) await cp(join(installed, file), join(copy, file));
    await trash(copy);
  } finally {
    await removePath(workDir);
  }
}
