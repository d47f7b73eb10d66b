import { mkdir, mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { extractArchive } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import { shouldIgnoreZipEntry } from '#shared/skills/gallery';
import { type SkillLog, looksLikeSkillDir, rmInBackground, visibleFolders } from '../folders.ts';

/** Creates a folder for one install's temporary files. The caller removes it. */
export async function createWorkDir(userRoot: string, name: string): Promise<string> {
  await mkdir(join(userRoot, 'tmp'), { recursive: true });
  return mkdtemp(join(userRoot, 'tmp', `${name}-${Date.now()}-`));
}

/** Removes the work folders of an earlier run that was killed. */
export async function sweepWorkDirs(userRoot: string, log: SkillLog): Promise<void> {
  const startedAt = Date.now() - process.uptime() * 1000;
  for (const name of await visibleFolders(join(userRoot, 'tmp'))) {
    const createdAt = Number(/-(\d+)-\w+$/.exec(name)?.[1]);
    if (createdAt < startedAt) rmInBackground(join(userRoot, 'tmp', name), log);
  }
}

/** Leaves out exactly the entries that a signature doesn't cover. Returns the new folder. */
export async function extractPack(zipFile: string, workDir: string): Promise<string> {
  const folder = join(workDir, 'extracted');
  await extractArchive(zipFile, folder, { ignore: shouldIgnoreZipEntry });
  return folder;
}

/** Returns the unpacked skill's root folder. */
export async function extractSkillZip(zipFile: string, workDir: string): Promise<string> {
  const [root] = await findSkillRoots(await extractPack(zipFile, workDir));
  if (!root) throw new ZarnError('技能安装包内容非法：未找到 SKILL.md', 'SKILL_INVALID_PACK');
  return root;
}

const MAX_ROOT_DEPTH = 3;

/** Returns the folders with a "SKILL.md", the shallowest first. Folders inside them aren't searched. */
export async function findSkillRoots(dir: string): Promise<string[]> {
  const roots: string[] = [];
  let level = [dir];
  for (let depth = 0; depth <= MAX_ROOT_DEPTH; depth += 1) {
    const next: string[] = [];
    for (const folder of level) {
      if (await looksLikeSkillDir(folder)) roots.push(folder);
      else for (const name of await visibleFolders(folder)) next.push(join(folder, name));
    }
    level = next;
  }
  return roots;
}
