// Reads the central directory of a ZIP archive, as laid out in PKWARE's APPNOTE. All fields are little-endian.

const END_SIGNATURE = 0x06054b50;
const ZIP64_LOCATOR_SIGNATURE = 0x07064b50;
const ZIP64_END_SIGNATURE = 0x06064b50;
const ENTRY_SIGNATURE = 0x02014b50;
const END_BYTES = 22;
const ZIP64_LOCATOR_BYTES = 20;
const ZIP64_END_BYTES = 56;
const ENTRY_BYTES = 46;
const LOCAL_HEADER_BYTES = 30;
const MAX_ZIP_COMMENT_BYTES = 0xffff;
/** A field with all bits set has its real value in a ZIP64 record. */
const ALL_16 = 0xffff;
const ALL_32 = 0xffffffff;
const ZIP64_BLOCK_ID = 1;
const MULTI_DISK = 'Multi-disk OOXML archives are not supported';

export interface CentralDirectory {
  entryCount: bigint;
  offset: bigint;
  size: bigint;
}

export interface ZipEntry {
  /** The offset of the entry's record in the central directory. */
  at: number;
  /** The size that the archive declares, which may be false. */
  uncompressedSize: bigint;
}

export function readCentralDirectory(view: DataView): CentralDirectory {
  const end = findEndOfCentralDirectory(view);
  const [disk, directoryDisk, entriesHere, entries] = [4, 6, 8, 10].map((at) => view.getUint16(end + at, true));
  const size = view.getUint32(end + 12, true);
  const offset = view.getUint32(end + 16, true);
  if ([disk, directoryDisk, entriesHere, entries].includes(ALL_16) || size === ALL_32 || offset === ALL_32) {
    return readZip64CentralDirectory(view, end);
  }
  if (disk !== 0 || directoryDisk !== 0 || entriesHere !== entries) throw new Error(MULTI_DISK);
  return { entryCount: BigInt(entries!), offset: BigInt(offset), size: BigInt(size) };
}

function findEndOfCentralDirectory(view: DataView): number {
  const last = view.byteLength - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_ZIP_COMMENT_BYTES); at -= 1) {
    if (view.getUint32(at, true) === END_SIGNATURE && at + view.getUint16(at + 20, true) === last) return at;
  }
  throw new Error('The OOXML archive has no valid end-of-central-directory record');
}

function readZip64CentralDirectory(view: DataView, end: number): CentralDirectory {
  const locator = end - ZIP64_LOCATOR_BYTES;
  requireRange(view, locator, ZIP64_LOCATOR_BYTES);
  if (view.getUint32(locator, true) !== ZIP64_LOCATOR_SIGNATURE) {
    throw new Error('The OOXML archive has no valid ZIP64 locator');
  }
  const record = toOffset(view, view.getBigUint64(locator + 8, true));
  requireRange(view, record, ZIP64_END_BYTES);
  if (view.getUint32(record, true) !== ZIP64_END_SIGNATURE) {
    throw new Error('The OOXML archive has no valid ZIP64 end-of-central-directory record');
  }
  const field = (at: number) => view.getBigUint64(record + at, true);
  if (field(4) < 44n || BigInt(record + 12) + field(4) > locator) {
    throw new Error('The OOXML archive has an invalid ZIP64 end-of-central-directory record');
  }
  const disks = [locator + 4, record + 16, record + 20].map((at) => view.getUint32(at, true));
  if (disks.some(Boolean) || view.getUint32(locator + 16, true) !== 1 || field(24) !== field(32)) {
    throw new Error(MULTI_DISK);
  }
  return { entryCount: field(32), size: field(40), offset: field(48) };
}

export function* readEntries(view: DataView, directory: CentralDirectory): Generator<ZipEntry> {
  let at = toOffset(view, directory.offset);
  const end = at + toOffset(view, directory.size);
  if (end > view.byteLength) throw new Error('The OOXML archive has an invalid central directory');
  for (let index = 0; index < directory.entryCount; index += 1) {
    requireRange(view, at, ENTRY_BYTES);
    if (view.getUint32(at, true) !== ENTRY_SIGNATURE) {
      throw new Error('The OOXML archive has an invalid central directory entry');
    }
    const next = extraField(view, at).end + view.getUint16(at + 32, true);
    if (next > end) throw new Error('The OOXML archive has a truncated central directory entry');
    yield { at, uncompressedSize: readWideField(view, at, 24) };
    at = next;
  }
  if (at !== end) throw new Error('The OOXML archive central directory size does not match its entries');
}

export function readEntryName(view: DataView, { at }: ZipEntry): string {
  const name = new Uint8Array(view.buffer, view.byteOffset + at + ENTRY_BYTES, view.getUint16(at + 28, true));
  return new TextDecoder().decode(name);
}

/** Returns where the entry's packed bytes lie. */
export function locateEntryData(view: DataView, { at }: ZipEntry): { start: number; end: number; isDeflated: boolean } {
  const header = toOffset(view, readWideField(view, at, 42));
  requireRange(view, header, LOCAL_HEADER_BYTES);
  const start = header + LOCAL_HEADER_BYTES + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
  const end = start + toOffset(view, readWideField(view, at, 20));
  return { start, end, isDeflated: view.getUint16(at + 10, true) === 8 };
}

/** The uncompressed size, the compressed size and the header's offset, in the order of the ZIP64 block. */
const WIDE_FIELDS = [24, 20, 42];

function readWideField(view: DataView, entry: number, field: number): bigint {
  const value = view.getUint32(entry + field, true);
  if (value !== ALL_32) return BigInt(value);
  const index = WIDE_FIELDS.filter((other) => view.getUint32(entry + other, true) === ALL_32).indexOf(field);
  const { start, end } = extraField(view, entry);
  for (let block = start; block + 4 <= end; block += 4 + view.getUint16(block + 2, true)) {
    const size = view.getUint16(block + 2, true);
    if (block + 4 + size > end) throw new Error('The OOXML archive has a truncated extra field');
    if (view.getUint16(block, true) !== ZIP64_BLOCK_ID) continue;
    if (size < (index + 1) * 8) throw new Error('The OOXML archive has an incomplete ZIP64 size field');
    return view.getBigUint64(block + 4 + index * 8, true);
  }
  throw new Error('The OOXML archive is missing ZIP64 entry sizes');
}

function extraField(view: DataView, entry: number): { start: number; end: number } {
  const start = entry + ENTRY_BYTES + view.getUint16(entry + 28, true);
  return { start, end: start + view.getUint16(entry + 30, true) };
}

function toOffset(view: DataView, value: bigint): number {
  requireRange(view, Number(value), 0);
  return Number(value);
}

function requireRange(view: DataView, offset: number, length: number): void {
  if (offset < 0 || offset + length > view.byteLength) throw new Error('The OOXML archive points outside itself');
}
