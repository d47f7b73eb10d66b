import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import type { Entry, ZipFile } from 'yauzl';
import { ZarnError, errorCode } from '#shared/lib/errors';

const MAX_ENTRIES = 20_000;
const MAX_BYTES = 512 * 1024 * 1024;
/** Small archives of repetitive text compress very well, so the ratio is only tested above this size. */
const RATIO_FREE_BYTES = 16 * 1024 * 1024;
const MAX_RATIO = 200;

export interface ZipOptions {
  /** Entries to leave out. They are never decompressed. */
  ignore?(name: string): boolean;
  /** Limit for the size of all files together, unpacked. */
  maxBytes?: number;
  maxEntries?: number;
  /** Stops the reading before the next file. */
  signal?: AbortSignal;
}

export interface ZipFileEntry {
  /** A relative path with "/" that stays inside the folder it is joined to. */
  name: string;
  isExecutable: boolean;
  open(): Promise<Readable>;
}

/**
 * Visits the files of an archive, given as a path or as bytes, one at a time. All names and sizes are checked before
 * the first visit, and an entry's stream fails if it is longer than declared. A link counts as a plain file.
 * Throws with the code "ZIP_UNSAFE_PATH", "ZIP_TOO_LARGE" or "ZIP_INVALID", or with a file system error.
 */
export async function readZip(
  source: string | Buffer,
  visit: (entry: ZipFileEntry) => Promise<void>,
  options: ZipOptions = {},
): Promise<void> {
  let zip: ZipFile | undefined;
  try {
    zip = await openZip(source);
    for (const file of await listFiles(zip, options)) {
      options.signal?.throwIfAborted();
      await visit(file);
    }
  } catch (error) {
    if (error instanceof ZarnError || isDiskFailure(error)) throw error;
    throw new ZarnError('安装包已损坏或不是有效的 ZIP 文件', 'ZIP_INVALID', { cause: error });
  } finally {
    zip?.close();
  }
}

/** Unpacks an archive into an empty or missing folder. Nothing is written outside it. */
export async function extractArchive(source: string | Buffer, folder: string, options?: ZipOptions): Promise<void> {
  await mkdir(folder, { recursive: true });
  const write = async ({ name, isExecutable, open }: ZipFileEntry) => {
    const path = join(folder, name);
    await mkdir(dirname(path), { recursive: true });
    // "wx" refuses a second entry of the same name, which could replace a file that was already checked.
    await pipeline(await open(), createWriteStream(path, { flags: 'wx', mode: isExecutable ? 0o755 : 0o644 }));
  };
  await readZip(source, write, options);
}

async function openZip(source: string | Buffer): Promise<ZipFile> {
  const { default: yauzl } = await import('yauzl');
  const options = { lazyEntries: true, autoClose: false, decodeStrings: false, validateEntrySizes: true };
  return new Promise((resolve, reject) => {
    const done = (error: Error | null, zip: ZipFile) => (error ? reject(error) : resolve(zip));
    if (typeof source === 'string') yauzl.open(source, options, done);
    else yauzl.fromBuffer(source, options, done);
  });
}

async function listFiles(
  zip: ZipFile,
  { ignore, maxBytes = MAX_BYTES, maxEntries = MAX_ENTRIES }: ZipOptions,
): Promise<ZipFileEntry[]> {
  const tooLarge = () => new ZarnError('安装包解压后过大或文件过多，已拒绝', 'ZIP_TOO_LARGE');
  if (zip.entryCount > maxEntries) throw tooLarge();
  const limit = Math.min(maxBytes, Math.max(RATIO_FREE_BYTES, zip.fileSize * MAX_RATIO));
  const openStream = promisify<Entry, Readable>(zip.openReadStream.bind(zip));
  const files: ZipFileEntry[] = [];
  let bytes = 0;
  for (const entry of await readEntries(zip)) {
    const name = decodeName(entry.fileName as unknown as Buffer).replaceAll('\\', '/');
    if (name.endsWith('/') || ignore?.(name)) continue;
    if (!staysInside(name)) throw new ZarnError('安装包含有越出目录的非法路径，已拒绝', 'ZIP_UNSAFE_PATH');
    if (entry.isEncrypted()) throw new ZarnError('ZIP 文件有密码，请先解压', 'ZIP_INVALID');
    bytes += entry.uncompressedSize;
    if (bytes > limit) throw tooLarge();
    files.push({
      name,
      isExecutable: ((entry.externalFileAttributes >>> 16) & 0o100) !== 0,
      open: () => openStream(entry),
    });
  }
  return files;
}

function readEntries(zip: ZipFile): Promise<Entry[]> {
  const entries: Entry[] = [];
  return new Promise((resolve, reject) => {
    zip.on('error', reject);
    zip.on('end', () => resolve(entries));
    zip.on('entry', (entry: Entry) => {
      entries.push(entry);
      zip.readEntry();
    });
    zip.readEntry();
  });
}

/** The archiver of a Chinese Windows writes names in GBK, and other archivers don't always flag UTF-8. */
function decodeName(name: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(name);
  } catch {
    return new TextDecoder('gbk').decode(name);
  }
}

/** On Windows a colon names a drive or a stream, and blanks after ".." are dropped. */
function staysInside(name: string): boolean {
  return !/^\/|[:\p{Cc}]/u.test(name) && !name.split('/').some((part) => /^\.\.[. ]*$/.test(part));
}

/** Entries that collide with each other are the archive's fault, not the disk's. */
function isDiskFailure(error: unknown): boolean {
  const isSystemError = error instanceof Error && 'syscall' in error;
  return isSystemError && !['EEXIST', 'ENOTDIR', 'EISDIR'].includes(errorCode(error) ?? '');
}
