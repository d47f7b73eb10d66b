const ORIENTATION = 0x01_12;
const UPRIGHT = 1;
/** Metadata comes first in a file. */
const MAX_HEADER_BYTES = 128 * 1024;

/**
 * Phones store a portrait photo lying on its side, with a note on how to turn it. Browsers follow the note, but office
 * programs don't. Returns where the note's number is, if the photo has to be turned.
 */
function findTurn(picture: Uint8Array): { notes: DataView; at: number; isLittleEndian: boolean } | undefined {
  const header = picture.subarray(0, MAX_HEADER_BYTES);
  const text = new TextDecoder('latin1').decode(header);
  const mark = text.slice(1, 4) === 'PNG' ? 'eXIf' : 'Exif\0\0';
  const start = text.indexOf(mark);
  if (start < 0) return undefined;
  try {
    const notes = new DataView(
      header.buffer,
      header.byteOffset + start + mark.length,
      header.length - start - mark.length,
    );
    const isLittleEndian = notes.getUint8(0) === 'I'.charCodeAt(0);
    const list = notes.getUint32(4, isLittleEndian);
    const entries = Array.from({ length: notes.getUint16(list, isLittleEndian) }, (_, index) => list + 2 + 12 * index);
    const found = entries.find((at) => notes.getUint16(at, isLittleEndian) === ORIENTATION);
    if (found === undefined || notes.getUint16(found + 8, isLittleEndian) === UPRIGHT) return undefined;
    return { notes, at: found + 8, isLittleEndian };
  } catch {
    // Browsers ignore damaged notes too.
    return undefined;
  }
}

/** Whether browsers show the picture turned, and office programs as it is stored. */
export const isStoredTurned = (picture: Uint8Array): boolean => findTurn(picture) !== undefined;

/** Returns the picture in a form that browsers show as office programs do. */
export function asStored(picture: Uint8Array): Uint8Array {
  if (!isStoredTurned(picture)) return picture;
  const copy = new Uint8Array(picture);
  const { notes, at, isLittleEndian } = findTurn(copy)!;
  notes.setUint16(at, UPRIGHT, isLittleEndian);
  return copy;
}
