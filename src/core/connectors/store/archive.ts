/*
 * Reads a connector archive held in memory, either one named file into a buffer or the signed
 * files into a folder. Both ways select entries by name and count the inflated bytes as they
 * stream, so a wrong size in the archive can't exceed the limit. Files are hashed while they are
 * written, without a second read. Those written before a failure stay in the folder.
 */
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { readZip } from '#core/base';
import { refuse } from '../errors.ts';
import type { ReleaseFile } from '../package/release.ts';

type Cancellable = { signal?: AbortSignal };
type ZipEntry = Parameters<Parameters<typeof readZip>[1]>[0];

/** Visits the named entries. Other entries are never inflated. */
async function visitEntries(
  archive: Buffer,
  names: Iterable<string>,
  visit: (entry: ZipEntry) => Promise<void>,
  { signal }: Cancellable,
): Promise<void> {
  signal?.throwIfAborted();
  // `delete` succeeds once per name, so a second entry with the same name is skipped. Names that
  // remain at the end weren't in the archive.
  const missing = new Set(names);
  // After an abort, the throw in `finally` replaces whatever error the read ended with, so the
  // caller sees the abort's reason.
  await readZip(archive, async (entry) => {
    if (missing.delete(entry.name)) await visit(entry);
  }).finally(() => signal?.throwIfAborted());
  if (missing.size > 0) refuse('连接器包缺少签名或载荷文件');
}

async function* bounded(stream: Readable, limit: number, { signal }: Cancellable): AsyncGenerator<Buffer> {
  let size = 0;
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    signal?.throwIfAborted();
    size += chunk.length;
    // Throws before the chunk is passed on, so the consumer never gets more than `limit` bytes.
    if (size > limit) refuse('连接器包实际解压大小超过声明或上限');
    yield chunk;
  }
}

export async function boundedFile(archive: Buffer, name: string, limit: number, options: Cancellable): Promise<Buffer> {
  // Is set by the time it is returned, because `visitEntries` throws if the entry is missing.
  let bytes!: Buffer;
  const read = async (entry: ZipEntry) => {
    bytes = await buffer(bounded(await entry.open(), limit, options));
  };
  await visitEntries(archive, [name], read, options);
  return bytes;
}

/** Unpacks exactly the signed files, and compares each with its signed size and digest. */
export function extractSigned(
  archive: Buffer,
  files: ReleaseFile[],
  folder: string,
  options: Cancellable,
): Promise<void> {
  const signed = new Map(files.map((file) => [file.path, file]));
  const extract = async (entry: ZipEntry) => {
    // The entry is found because only names from `signed` are visited.
    const { path, size, sha256 } = signed.get(entry.name)!;
    const target = join(folder, path);
    await mkdir(dirname(target), { recursive: true });
    const hash = createHash('sha256');
    async function* hashed(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        yield chunk;
      }
    }
    const chunks = hashed(bounded(await entry.open(), size, options));
    // With `wx`, an existing file causes an error instead of being overwritten.
    const output = createWriteStream(target, { flags: 'wx', mode: entry.isExecutable ? 0o755 : 0o644 });
    await pipeline(chunks, output);
    // `bounded` has already stopped a file that is too long, so the size check here finds one that
    // is too short.
    if (output.bytesWritten !== size || hash.digest('hex') !== sha256) refuse('连接器安装文件完整性校验失败');
  };
  return visitEntries(archive, signed.keys(), extract, options);
}
