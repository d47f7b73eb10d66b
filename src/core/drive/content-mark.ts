import { type Stats, createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';

const BLOCK_BYTES = 1024 * 1024;

type Bytes = Uint8Array<ArrayBuffer>;
type FileState = Pick<Stats, 'size' | 'mtimeMs'>;

/** Tells later whether a file still has the same content. Its time isn't enough, because programs also save unchanged files. */
export interface ContentMark extends FileState {
  /** Undefined until the file has been read, and if it was changed before. */
  digest?: string;
}

/** Returns undefined if the file has changed since it had the given state. */
export async function digestContent(path: string, { size, mtimeMs }: FileState): Promise<string | undefined> {
  const digest = await blockDigestOf(path);
  const now = await stat(path).catch(() => undefined);
  return now?.size === size && now.mtimeMs === mtimeMs ? digest : undefined;
}

export async function hasContent(path: string, now: FileState, mark: ContentMark): Promise<boolean> {
  if (now.size !== mark.size || now.mtimeMs === mark.mtimeMs) return now.size === mark.size;
  return mark.digest !== undefined && (await blockDigestOf(path)) === mark.digest;
}

/** Returns undefined if the file can't be read. */
async function blockDigestOf(path: string): Promise<string | undefined> {
  const blocks: AsyncIterable<Bytes> = createReadStream(path, { highWaterMark: BLOCK_BYTES });
  const digests: Buffer[] = [];
  try {
    for await (const block of blocks) digests.push(await sha256(block));
    return (await sha256(Buffer.concat(digests))).toString('hex');
  } catch {
    return undefined;
  }
}

/** Runs in the thread pool, unlike a `Hash`. */
async function sha256(data: Bytes): Promise<Buffer> {
  return Buffer.from(await crypto.subtle.digest('SHA-256', data));
}
