/*
 * Checks which archives pass the inspection and which error the others raise. Small ZIPs are
 * packed from zero-filled parts, then header fields are overwritten at their fixed offsets to
 * produce ZIP64 sizes, damage or false declarations. The table covers the checks of declared
 * sizes, and the last test those that unpack the data.
 */
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { inspectOoxmlArchive, isOoxmlArchiveLimitError, verifyOoxmlArchive } from './ooxml-archive.ts';

const LIMITS = {
  maxCompressedBytes: 5000,
  maxEntries: 3,
  maxEntryUncompressedBytes: 100_000,
  maxTotalUncompressedBytes: 150_000,
};

const zipOf = (...sizes: number[]) =>
  Buffer.from(zipSync(Object.fromEntries(sizes.map((size, index) => [`part${index}`, new Uint8Array(size)]))));

/** Changes the end record, or the first entry of the central directory. */
function patched(zip: Buffer, patch: (end: Buffer, entry: Buffer) => void): Buffer {
  // The end record has 22 bytes because these ZIPs carry no comment, and its field at 16 is the
  // directory's offset. Both subarrays share memory with `zip`, so a patch changes it in place.
  const end = zip.subarray(-22);
  patch(end, zip.subarray(end.readUInt32LE(16)));
  return zip;
}

function withZip64Size(block: number[]): Buffer {
  const zip = Buffer.from(zipSync({ a: [new Uint8Array(1), { extra: { 2: Uint8Array.from(block) } }] }));
  return patched(zip, (_, entry) => {
    // All ones in the size field refer the reader to the ZIP64 block. The entry's header has 46
    // bytes and the name "a" one, so the block's id is at 47.
    entry.writeUInt32LE(0xffffffff, 24);
    // The library refuses to write a block with the ZIP64 id.
    entry.writeUInt16LE(1, 47);
  });
}

function withZip64End(zip: Buffer, disks = 1): Buffer {
  const end = zip.subarray(-22);
  // Room for the ZIP64 end record of 56 bytes and its locator of 20.
  const records = Buffer.alloc(76);
  records.writeUInt32LE(0x06064b50, 0);
  records.writeUInt32LE(44, 4);
  // The count must be copied before `end` gets 0xffff in its place, which sends the reader to
  // these records.
  for (const at of [24, 32]) records.writeUInt32LE(end.readUInt16LE(10), at);
  records.writeUInt32LE(end.readUInt32LE(12), 40);
  records.writeUInt32LE(end.readUInt32LE(16), 48);
  records.writeUInt32LE(0x07064b50, 56);
  records.writeUInt32LE(zip.length - 22, 64);
  records.writeUInt32LE(disks, 72);
  end.writeUInt16LE(0xffff, 10);
  return Buffer.concat([zip.subarray(0, -22), records, end]);
}

function outcome(bytes: Uint8Array): string {
  try {
    inspectOoxmlArchive(bytes, LIMITS);
    return 'passes';
  } catch (error) {
    return isOoxmlArchiveLimitError(error) ? `limit ${error.kind}` : String(error);
  }
}

// The 5001 zero bytes are no ZIP, yet they report the limit, since the size is checked before
// anything is parsed.
test.each<[string, Uint8Array, string]>([
  ['no entries', zipOf(), 'passes'],
  ['sizes exactly at the limits', zipOf(100_000, 50_000, 0), 'passes'],
  [
    'a window onto a larger buffer',
    Buffer.concat([Buffer.alloc(9), zipOf(5), Buffer.alloc(9)]).subarray(9, -9),
    'passes',
  ],
  ['ZIP64 end records', withZip64End(zipOf(5)), 'passes'],
  ['too many bytes', Buffer.alloc(5001), 'limit compressed-size'],
  ['too many entries', zipOf(1, 1, 1, 1), 'limit entry-count'],
  ['a large entry', zipOf(100_001), 'limit entry-size'],
  ['a ZIP64 entry of 4 GiB', withZip64Size([1, 0, 0, 0, 1, 0, 0, 0]), 'limit entry-size'],
  ['a large total', zipOf(100_000, 50_001), 'limit uncompressed-size'],
  ['too few bytes', Buffer.alloc(21), 'no valid end-of-central-directory'],
  ['trailing bytes', Buffer.concat([zipOf(1), Buffer.alloc(1)]), 'no valid end-of-central-directory'],
  ['a second disk', patched(zipOf(1), (end) => end.writeUInt16LE(1, 4)), 'Multi-disk'],
  ['two ZIP64 disks', withZip64End(zipOf(1), 2), 'Multi-disk'],
  ['no ZIP64 locator', patched(zipOf(1), (end) => end.writeUInt16LE(0xffff, 10)), 'no valid ZIP64 locator'],
  ['a short ZIP64 size', withZip64Size([1, 0, 0, 0]), 'incomplete ZIP64 size field'],
  ['a directory past the end', patched(zipOf(1), (end) => end.writeUInt32LE(100, 12)), 'invalid central directory'],
  ['an overlong name', patched(zipOf(1), (_, entry) => entry.writeUInt16LE(99, 28)), 'truncated central directory'],
  ['an uncounted entry', patched(zipOf(1, 1), (end) => end.writeUInt32LE(0x10001, 8)), 'does not match its entries'],
])('inspects an archive with %s', (_, bytes, expected) => {
  expect(outcome(bytes)).toContain(expected);
});

test('finds the real size of an entry that declares a false one', async () => {
  // Only the first entry claims 10 bytes. Two parts of 90,000 thus declare 90,010, but unpacking
  // counts up to 180,000, above the limit of 150,000.
  const lying = (...sizes: number[]) => patched(zipOf(...sizes), (_, entry) => entry.writeUInt32LE(10, 24));
  expect(outcome(lying(2_000_000))).toBe('passes');
  await expect(verifyOoxmlArchive(lying(2_000_000), LIMITS)).rejects.toMatchObject({ kind: 'entry-size' });
  await expect(verifyOoxmlArchive(lying(90_000, 90_000), LIMITS)).rejects.toMatchObject({ kind: 'uncompressed-size' });
  await expect(verifyOoxmlArchive(zipOf(100_000, 50_000), LIMITS)).resolves.toBeUndefined();
  // Byte 35 is where the packed data starts, after a local header of 30 bytes and the name
  // "part0". Damaged data ends the count without an error.
  await expect(verifyOoxmlArchive(zipOf(100_000).fill(0xff, 35, 60), LIMITS)).resolves.toBeUndefined();
});
