import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { digestOf, readZip, sha256OfFile } from '#core/base';
import { errorCode } from '#shared/lib/errors';
import { shouldIgnoreZipEntry } from '#shared/skills/gallery';
import { SKILL_ORIGIN_FILE } from '../folders.ts';

/** These appear or disappear after a skill is installed, so they aren't part of its content. */
const NOT_CONTENT = [SKILL_ORIGIN_FILE, '__pycache__', 'node_modules', '.npmrc'];

export function sha256(data: string | Buffer): string {
  return createHash('sha256').update(data).digest('hex');
}

export function md5File(path: string): Promise<string> {
  return digestOf('md5', createReadStream(path));
}

/** A digest of the names and contents of a folder's files, apart from the given ones. */
export async function hashDirectory(dir: string, without: string[] = []): Promise<string> {
  const hash = createHash('sha256');
  const paths = (await contentFiles(dir)).filter((path) => !without.includes(path));
  for (const path of paths.sort()) {
    hash.update(`${path}\0${await sha256OfFile(join(dir, path))}\0`);
  }
  return hash.digest('hex');
}

/** The digest that packs are signed over: the files' contents without their names. Empty if there is no file. */
export async function computeZipContentHash(zip: string | Buffer): Promise<string> {
  const digests: string[] = [];
  await readZip(zip, async ({ open }) => void digests.push(await digestOf('sha256', await open())), {
    ignore: shouldIgnoreZipEntry,
  });
  return digests.length > 0 ? sha256(digests.sort().join('\n')) : '';
}

/** Returns their paths relative to `root`. A folder that doesn't exist has none. */
export async function contentFiles(root: string, prefix = ''): Promise<string[]> {
  const entries = await readdir(join(root, prefix), { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const paths: string[] = [];
  for (const entry of entries.filter(({ name }) => !NOT_CONTENT.includes(name))) {
    if (entry.isDirectory()) paths.push(...(await contentFiles(root, `${prefix}${entry.name}/`)));
    else if (entry.isFile()) paths.push(prefix + entry.name);
  }
  return paths;
}
