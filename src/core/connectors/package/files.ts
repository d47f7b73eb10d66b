import { createHash } from 'node:crypto';
import { close, open, read } from 'node:fs';
import { lstat, readFile, readdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { mapLimited } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import { refuse } from '../errors.ts';
import { CONNECTOR_V2_MAX_FILES, type ReleaseFile } from './release.ts';
import { packageV2Path } from './values.ts';

const INTEGRITY_FILE_COUNT = 3;
const HASH_CHUNK_BYTES = 512 * 1024;
const PARALLEL_READS = 16;

// Plain descriptors cost less than file handles.
const openFile = promisify(open);
const readChunk = promisify(read);
const closeFile = promisify(close);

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

/** Throws `tooLarge` instead of reading a file that is larger than `maxBytes`. */
export async function readRegularFile(path: string, maxBytes: number, tooLarge: string): Promise<Buffer> {
  const stats = await lstat(path);
  if (!stats.isFile()) refuse('连接器文件不是普通文件');
  if (stats.size > maxBytes) refuse(tooLarge);
  return readFile(path);
}

/**
 * Compares files that `listFiles` has found with their signed sizes and digests. This runs before every call, and
 * with many small files the waits for the disk take longer than the hashing, so several are read at a time.
 */
export async function verifyFiles(directory: string, files: ReleaseFile[], signal?: AbortSignal): Promise<void> {
  const queue = files.values();
  let failure: { error: unknown } | undefined;
  const work = async () => {
    const chunk = Buffer.allocUnsafe(HASH_CHUNK_BYTES);
    for (const file of queue) {
      if (failure) return;
      signal?.throwIfAborted();
      if (!(await matchesEntry(join(directory, file.path), file, chunk))) refuse('连接器安装文件完整性校验失败');
    }
  };
  // Every file is closed before this throws, because the caller may delete the folder.
  const readers = Array.from({ length: Math.min(PARALLEL_READS, files.length) }, work);
  await Promise.all(readers.map((reader) => reader.catch((error: unknown) => void (failure ??= { error }))));
  if (failure) throw failure.error;
}

/** Hashes in chunks, so that a large file blocks nothing. */
async function matchesEntry(path: string, { size, sha256 }: ReleaseFile, chunk: Buffer): Promise<boolean> {
  const hash = createHash('sha256');
  const file = await openFile(path, 'r');
  try {
    for (let total = 0; ;) {
      const { bytesRead } = await readChunk(file, chunk, 0, chunk.length, null);
      hash.update(chunk.subarray(0, bytesRead));
      total += bytesRead;
      if (total > size) return false;
      const isAtEnd = bytesRead === 0 || (total === size && bytesRead < chunk.length);
      if (isAtEnd) return total === size && hash.digest('hex') === sha256;
    }
  } finally {
    await closeFile(file);
  }
}

/** Returns the relative paths of all files in the folder, with "/". */
export async function listFiles(directory: string): Promise<string[]> {
  const files: string[] = [];
  const seen = new Set<string>();
  const walk = async (prefix: string): Promise<void> => {
    const folders: string[] = [];
    for (const entry of await readdir(join(directory, prefix), { withFileTypes: true })) {
      const path = packageV2Path(prefix + entry.name);
      if (seen.has(path.toLowerCase()) || entry.isSymbolicLink()) refuse('连接器安装路径冲突或含链接');
      seen.add(path.toLowerCase());
      if (entry.isDirectory()) folders.push(`${path}/`);
      else if (!entry.isFile()) refuse('连接器安装目录含特殊文件');
      else if (files.push(path) > CONNECTOR_V2_MAX_FILES + INTEGRITY_FILE_COUNT) refuse('连接器安装文件数量超过上限');
    }
    await mapLimited(folders, PARALLEL_READS, walk);
  };
  await walk('');
  return files;
}
