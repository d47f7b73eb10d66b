import { ZarnError } from '../lib/errors.ts';
import { locateEntryData, readCentralDirectory, readEntries } from './zip-directory.ts';

export interface OoxmlArchiveLimits {
  maxCompressedBytes: number;
  maxEntries: number;
  maxEntryUncompressedBytes: number;
  maxTotalUncompressedBytes: number;
}

const MIB = 1024 * 1024;
export const DOCUMENT_ARCHIVE_LIMITS: OoxmlArchiveLimits = {
  maxCompressedBytes: 64 * MIB,
  maxEntries: 10_000,
  maxEntryUncompressedBytes: 128 * MIB,
  maxTotalUncompressedBytes: 512 * MIB,
};
export const PRESENTATION_ARCHIVE_LIMITS: OoxmlArchiveLimits = { ...DOCUMENT_ARCHIVE_LIMITS };
export const SPREADSHEET_ARCHIVE_LIMITS: OoxmlArchiveLimits = { ...DOCUMENT_ARCHIVE_LIMITS };

type LimitKind = 'compressed-size' | 'entry-count' | 'entry-size' | 'uncompressed-size';

/** The archive is too large for a preview. Any other error of the checks means that it is damaged. */
export class OoxmlArchiveLimitError extends ZarnError {
  readonly kind: LimitKind;

  constructor(kind: LimitKind) {
    super(`The OOXML archive exceeds the ${kind} limit`, 'ARCHIVE_LIMIT');
    this.kind = kind;
  }
}

export function isOoxmlArchiveLimitError(error: unknown): error is OoxmlArchiveLimitError {
  return error instanceof OoxmlArchiveLimitError;
}

/** Checks the sizes that the archive declares, without unpacking anything. Throws if it is too large or damaged. */
export function inspectOoxmlArchive(bytes: ArrayBuffer | ArrayBufferView, limits: OoxmlArchiveLimits): void {
  if (bytes.byteLength > limits.maxCompressedBytes) throw new OoxmlArchiveLimitError('compressed-size');
  const view = viewOf(bytes);
  const directory = readCentralDirectory(view);
  if (directory.entryCount > limits.maxEntries) throw new OoxmlArchiveLimitError('entry-count');
  let total = 0n;
  for (const { uncompressedSize } of readEntries(view, directory)) {
    total += uncompressedSize;
    checkSizes(uncompressedSize, total, limits);
  }
}

/** Deflated data grows to at most this many times its size. */
const MAX_GROWTH = 1032;

/**
 * Like `inspectOoxmlArchive`, but also unpacks the entries, keeping nothing, because a ZIP bomb can declare false
 * sizes. Call it before handing the archive to a library or program that unpacks without limits.
 */
export async function verifyOoxmlArchive(
  bytes: ArrayBuffer | ArrayBufferView,
  limits: OoxmlArchiveLimits,
): Promise<void> {
  inspectOoxmlArchive(bytes, limits);
  const view = viewOf(bytes);
  const archive = new Uint8Array(view.buffer as ArrayBuffer, view.byteOffset, view.byteLength);
  const entries = [...readEntries(view, readCentralDirectory(view))]
    .map((entry) => locateEntryData(view, entry))
    .map(({ start, end, isDeflated }) => ({ data: archive.subarray(start, end), isDeflated }))
    .sort((a, b) => b.data.length - a.data.length);
  let packed = entries.reduce((sum, { data }) => sum + data.length, 0);
  let total = 0;
  for (const { data, isDeflated } of entries) {
    // The entries from here on are too small to exceed a limit, so most documents need little or no unpacking.
    const canExceed =
      data.length * MAX_GROWTH > limits.maxEntryUncompressedBytes ||
      total + packed * MAX_GROWTH > limits.maxTotalUncompressedBytes;
    if (!canExceed) return;
    packed -= data.length;
    let size = 0;
    for await (const length of isDeflated ? inflatedLengths(data) : [data.length]) {
      size += length;
      total += length;
      checkSizes(size, total, limits);
    }
  }
}

/** Browsers inflate each slice in a single step. */
const SLICE_BYTES = 16 * 1024;

/** Stops at damaged data: a damaged picture must not fail the whole document. */
async function* inflatedLengths(data: Uint8Array<ArrayBuffer>): AsyncGenerator<number> {
  let at = 0;
  const slices = new ReadableStream<Uint8Array<ArrayBuffer>>({
    pull: (stream) => (at < data.length ? stream.enqueue(data.subarray(at, (at += SLICE_BYTES))) : stream.close()),
  });
  const reader = slices.pipeThrough<Uint8Array>(new DecompressionStream('deflate-raw')).getReader();
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) yield chunk.value.length;
  } catch {
    // The reader of this entry reports the damage.
  } finally {
    await reader.cancel().catch(() => undefined);
  }
}

function checkSizes(entry: number | bigint, total: number | bigint, limits: OoxmlArchiveLimits): void {
  if (entry > limits.maxEntryUncompressedBytes) throw new OoxmlArchiveLimitError('entry-size');
  if (total > limits.maxTotalUncompressedBytes) throw new OoxmlArchiveLimitError('uncompressed-size');
}

function viewOf(bytes: ArrayBuffer | ArrayBufferView): DataView {
  return ArrayBuffer.isView(bytes)
    ? new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : new DataView(bytes);
}
