const HEADER = 1;
const COMMENT = 70;
const EMF_PLUS = 0x2b464d45;
const EMF_PLUS_HEADER = 0x4001;

/**
 * Pictures copied from Office hold their drawing twice: as ordinary records, and in comments for newer programs. The
 * converter needs many times longer for the comments, so they are left out if the ordinary records are complete.
 */
export function withoutSecondDrawing(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const kept = new Uint8Array(bytes.length);
  let length = 0;
  let isComplete = false;
  for (let at = 0; at + 8 <= bytes.length;) {
    const [type, size] = [view.getUint32(at, true), view.getUint32(at + 4, true)];
    if (size < 8 || at + size > bytes.length || (at === 0 && type !== HEADER)) return bytes;
    if (type === COMMENT && size >= 20 && view.getUint32(at + 12, true) === EMF_PLUS) {
      if (view.getUint16(at + 16, true) === EMF_PLUS_HEADER) isComplete = (view.getUint16(at + 18, true) & 1) === 1;
    } else {
      kept.set(bytes.subarray(at, at + size), length);
      length += size;
    }
    at += size;
  }
  return isComplete ? kept.slice(0, length) : bytes;
}
