/*
 * Summarizes a staged skill, which may be a folder or a single file, as a name, a SHA-256 digest,
 * a size and the text of its Markdown description. The digest and the description are read in
 * parallel and fail differently: a missing description becomes an empty string, but an error while
 * hashing contents rejects the whole call.
 */
import { type Hash, createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readFile, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';

/**
 * Counted in string characters after decoding, not in bytes.
 */
const SKILL_MD_READ_CAP = 20_000;

/** Describes a skill package to the content-safety service. */
export interface SkillInstallFile {
  name: string;
  hash?: string;
  size?: number;
  body: string;
}

export async function buildSkillInstallFileEntry(stagedPath: string): Promise<SkillInstallFile> {
  const [digest, body] = await Promise.all([digestStagedContent(stagedPath), readSkillMdBody(stagedPath)]);
  return { name: basename(stagedPath), ...digest, body };
}

/** Returns the skill's description, or an empty string if it has none. */
async function readSkillMdBody(stagedPath: string): Promise<string> {
  try {
    const names = (await readdir(stagedPath)).sort();
    // An exact `SKILL.md` wins; otherwise the first Markdown name in sorted order is used, so the
    // choice doesn't depend on the listing order. For a single file `readdir` throws and the body
    // stays empty.
    const name = names.includes('SKILL.md') ? 'SKILL.md' : names.find((entry) => entry.toLowerCase().endsWith('.md'));
    if (!name) return '';
    return (await readFile(join(stagedPath, name), 'utf8')).slice(0, SKILL_MD_READ_CAP);
  } catch {
    return '';
  }
}

/** Hashes the names and contents of all regular files. Returns undefined unless the path is a file or folder. */
async function digestStagedContent(stagedPath: string): Promise<{ hash: string; size: number } | undefined> {
  // `lstat` doesn't follow links, so a symbolic link as the staged path yields no digest.
  const stat = await lstat(stagedPath).catch(() => undefined);
  if (!stat?.isFile() && !stat?.isDirectory()) return undefined;
  const hash = createHash('sha256');
  const size = stat.isFile()
    ? await addFile(hash, stagedPath, basename(stagedPath))
    : await addFolder(hash, stagedPath, '');
  return { hash: hash.digest('hex'), size };
}

async function addFolder(hash: Hash, folder: string, prefix: string): Promise<number> {
  let size = 0;
  const entries = await readdir(folder, { withFileTypes: true });
  // Sorting makes the digest independent of the order in which the file system lists entries.
  // Links inside the folder are neither files nor directories here and are skipped.
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) size += await addFolder(hash, path, `${prefix}${entry.name}/`);
    else if (entry.isFile()) size += await addFile(hash, path, prefix + entry.name);
  }
  return size;
}

async function addFile(hash: Hash, path: string, name: string): Promise<number> {
  // The name is the path within the package, such as `docs/a.md`, so renaming or moving a file
  // changes the digest even if its contents don't.
  hash.update(name);
  let size = 0;
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
    hash.update(chunk);
    size += chunk.length;
  }
  return size;
}
