/** Some servers append a line break to a download. Office programs ignore it, but the archive check would not. */
export function withoutTrailingLineBreaks(buffer: ArrayBuffer): ArrayBuffer {
  const bytes = new Uint8Array(buffer);
  const end = bytes.findLastIndex((byte) => byte !== 0x0a && byte !== 0x0d) + 1;
  // The end record closes with the length of the archive's comment, in which line breaks would be content.
  const followsEndRecord = new TextDecoder().decode(bytes.subarray(end - 22, end - 18)) === 'PK\u0005\u0006';
  return end < bytes.length && followsEndRecord && bytes[end - 2] === 0 ? buffer.slice(0, end) : buffer;
}
