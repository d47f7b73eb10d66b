import { type OoxmlArchiveLimits, verifyOoxmlArchive } from '#shared/files/ooxml-archive';
import { toUsualForm } from '#shared/files/strict-office';

/** Returns the file in the form that all readers know. Rejects if it is damaged or would unpack too large. */
export async function openOfficeFile(buffer: ArrayBuffer, limits: OoxmlArchiveLimits): Promise<ArrayBuffer> {
  const file = new Uint8Array(withoutTrailingLineBreaks(buffer));
  await verifyOoxmlArchive(file, limits);
  return toUsualForm(file).buffer;
}

/** Some servers append a line break to a download. Office programs ignore it, but the archive check would not. */
function withoutTrailingLineBreaks(buffer: ArrayBuffer): ArrayBuffer {
  const bytes = new Uint8Array(buffer);
  const end = bytes.findLastIndex((byte) => byte !== 0x0a && byte !== 0x0d) + 1;
  // The end record closes with the length of the archive's comment, in which line breaks would be content.
  const followsEndRecord = new TextDecoder().decode(bytes.subarray(end - 22, end - 18)) === 'PK\u0005\u0006';
  return end < bytes.length && followsEndRecord && bytes[end - 2] === 0 ? buffer.slice(0, end) : buffer;
}
