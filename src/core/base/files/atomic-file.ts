import { randomBytes } from 'node:crypto';
import { mkdir, open, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { SerialQueue } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import { OPEN_WAITS_MS, retryBusy } from './busy.ts';
import { discardPath } from './remove-path.ts';

const PIECE_LENGTH = 256 * 1024;
/** What file systems allow for a name. */
const MAX_NAME_BYTES = 255;

// Serializes writes per path, so that overlapping writes finish in call order.
const writers = new Map<string, { queue: SerialQueue; waiting: number }>();

/** An iterable is read piece by piece between the writes, so a large file doesn't block the event loop. */
export type FileContent = string | Uint8Array | Iterable<string>;

interface WriteOptions {
  mode?: number;
  /** What the name of the temporary file adds to that of the file. */
  temporarySuffix?: string;
  /** Called just before the file is replaced. If it rejects, the file stays as it is. */
  confirm?(): Promise<void>;
  /** Keeps more of the old file than a rename does. May fail, as for a new file, and even take the old file away then. */
  replace?(path: string, replacement: string): Promise<void>;
}

/** Replaces a file atomically: readers see the complete old or new content, even after a crash. */
export async function writeFileAtomic(path: string, data: FileContent, options: WriteOptions = {}): Promise<void> {
  const writer = writers.get(path) ?? { queue: new SerialQueue(), waiting: 0 };
  writers.set(path, writer);
  writer.waiting += 1;
  try {
    await writer.queue.run(() => replaceFile(path, data, options));
  } finally {
    writer.waiting -= 1;
    if (writer.waiting === 0) writers.delete(path);
  }
}

async function replaceFile(path: string, data: FileContent, options: WriteOptions): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const { mode, confirm, replace, temporarySuffix = `.${randomBytes(6).toString('hex')}.tmp` } = options;
  const temporary = temporaryPath(path, temporarySuffix);
  let isOldAway = false;
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      await writeFile(file, typeof data === 'string' || data instanceof Uint8Array ? data : inPieces(data));
      await file.sync();
    } finally {
      await file.close();
    }
    await retryBusy(async () => {
      if (!isOldAway) await confirm?.();
      try {
        if (replace) return await replace(path, temporary);
      } catch {
        isOldAway = !(await stat(path).catch(() => undefined));
      }
      await rename(temporary, path);
    });
  } catch (error) {
    // Otherwise it may be the only copy.
    if (!isOldAway) await discardPath(temporary);
    throw error;
  }
}

/** Joins short texts, since each would be written by itself. */
function* inPieces(texts: Iterable<string>): Iterable<string> {
  let piece = '';
  for (const text of texts) {
    piece += text;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}

/** A long name loses its end, so that there is room for the suffix. */
function temporaryPath(path: string, suffix: string): string {
  const name = Array.from(basename(path));
  while (Buffer.byteLength(name.join('') + suffix) > MAX_NAME_BYTES) name.pop();
  return join(dirname(path), name.join('') + suffix);
}

/** Returns undefined only if the file doesn't exist. */
export async function readBytes(path: string): Promise<Buffer | undefined> {
  try {
    return await retryBusy(() => readFile(path), OPEN_WAITS_MS);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Returns undefined only if the file doesn't exist. */
export async function readTextFile(path: string): Promise<string | undefined> {
  return (await readBytes(path))?.toString();
}

/** Renames a damaged file so that it isn't overwritten and can still be recovered by hand. */
export async function setAside(path: string): Promise<string> {
  const aside = `${path}.damaged-${Date.now()}`;
  await retryBusy(() => rename(path, aside));
  return aside;
}
