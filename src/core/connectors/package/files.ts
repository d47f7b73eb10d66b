import { createHash } from 'node:crypto';
import { lstat, open, readFile, readdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { errorCode } from '#shared/lib/errors';
import { refuse } from '../errors.ts';
import { CONNECTOR_V2_MAX_FILES, type ReleaseFile } from './release.ts';
import { packageV2Path } from './values.ts';

const INTEGRITY_FILE_COUNT = 3;
const HASH_CHUNK_BYTES = 1024 * 1024;

/** Returns undefined if nothing is at the path. */
export function lstatIfPresent(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  });
}

/** Throws if the folder is reached through a link or a file. */
export async function safeAncestors(path: string): Promise<void> {
  const folders: string[] = [];
  for (let folder = resolve(path); folder !== dirname(folder); folder = dirname(folder)) folders.push(folder);
  const found = await Promise.all(folders.map(lstatIfPresent));
  if (found.some((stats) => stats && !stats.isDirectory())) refuse('连接器存储不能包含符号链接或非目录父路径');
}

async function regularFileSize(path: string): Promise<number> {
  const stats = await lstat(path);
  return stats.isFile() ? stats.size : refuse('连接器文件不是普通文件');
}

/** Throws `tooLarge` instead of reading a file that is larger than `maxBytes`. */
export async function readRegularFile(path: string, maxBytes: number, tooLarge: string): Promise<Buffer> {
  if ((await regularFileSize(path)) > maxBytes) refuse(tooLarge);
  return readFile(path);
}

/** Hashes in chunks, so that a large file blocks nothing. */
export async function matchesEntry(path: string, { size, sha256 }: ReleaseFile): Promise<boolean> {
  if ((await regularFileSize(path)) !== size) return false;
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(size + 1, HASH_CHUNK_BYTES));
  const file = await open(path);
  try {
    for (;;) {
      const { bytesRead } = await file.read(chunk, 0, chunk.length);
      if (bytesRead === 0) return hash.digest('hex') === sha256;
      hash.update(chunk.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
  }
}

/** Returns the relative paths of all files in the folder, with "/". */
export async function listFiles(directory: string): Promise<string[]> {
  const files: string[] = [];
  const seen = new Set<string>();
  const walk = async (prefix: string): Promise<void> => {
    for (const entry of await readdir(join(directory, prefix), { withFileTypes: true })) {
      const path = packageV2Path(prefix + entry.name);
      if (seen.has(path.toLowerCase()) || entry.isSymbolicLink()) refuse('连接器安装路径冲突或含链接');
      seen.add(path.toLowerCase());
      if (entry.isDirectory()) await walk(`${path}/`);
      else if (!entry.isFile()) refuse('连接器安装目录含特殊文件');
      else if (files.push(path) > CONNECTOR_V2_MAX_FILES + INTEGRITY_FILE_COUNT) refuse('连接器安装文件数量超过上限');
    }
  };
  await walk('');
  return files;
}
