import { type FileHandle, lstat, open, readlink } from 'node:fs/promises';
import type { ReviewDiffFile } from '#shared/files/review';
import { type UntrackedContent, buildUntrackedFile } from './diff-file.ts';
import { FILE_LIMIT, decodeStart } from './text-start.ts';

/** Caps the total, since a dependency folder that git doesn't ignore can be huge. */
const TOTAL_LIMIT = 16 * 1024 * 1024;
const CONCURRENCY = 32;
/** Git treats a file as binary if this many leading bytes contain a NUL. */
const SAMPLE_BYTES = 8000;

const UNREAD: UntrackedContent = { text: '', isBinary: false, isCut: true };

/** Once the total limit is reached, files are listed without their content. */
export async function readUntrackedFiles(paths: string[]): Promise<ReviewDiffFile[]> {
  const files: ReviewDiffFile[] = [];
  let left = TOTAL_LIMIT;
  for (let start = 0; start < paths.length; start += CONCURRENCY) {
    const batch = paths.slice(start, start + CONCURRENCY);
    const contents = left > 0 ? await Promise.all(batch.map(readContent)) : batch.map(() => UNREAD);
    for (const [index, content] of contents.entries()) {
      files.push(buildUntrackedFile(batch[index]!, content));
      left -= content?.text.length ?? 0;
    }
  }
  return files;
}

async function readContent(path: string): Promise<UntrackedContent | undefined> {
  try {
    const found = await lstat(path);
    // Git stores a symlink's target path, not the target's content.
    if (found.isSymbolicLink()) return { text: await readlink(path), isBinary: false, isCut: false };
    if (!found.isFile()) return undefined;
    const file = await open(path);
    try {
      return await readStart(file, found.size);
    } finally {
      await file.close();
    }
  } catch {
    return undefined;
  }
}

async function readStart(file: FileHandle, size: number): Promise<UntrackedContent> {
  const buffer = Buffer.alloc(Math.min(size, FILE_LIMIT));
  const sample = await file.read(buffer, 0, Math.min(buffer.length, SAMPLE_BYTES));
  if (buffer.subarray(0, sample.bytesRead).includes(0)) return { text: '', isBinary: true, isCut: false };
  const rest = await file.read(buffer, sample.bytesRead);
  const bytes = buffer.subarray(0, sample.bytesRead + rest.bytesRead);
  return { ...decodeStart(bytes, size > FILE_LIMIT), isBinary: false };
}
