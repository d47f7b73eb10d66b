const LIST_START = 8;

/** The notes of a phone that was held upright, turned by 90 degrees, or on its head: orientation 1, 6 or 3. */
export function photoNotes(orientation: number, isLittleEndian: boolean): Buffer {
  const notes = new DataView(new ArrayBuffer(LIST_START + 2 + 12 + 4));
  notes.setUint16(0, isLittleEndian ? 0x49_49 : 0x4d_4d);
  notes.setUint16(2, 42, isLittleEndian);
  notes.setUint32(4, LIST_START, isLittleEndian);
  notes.setUint16(LIST_START, 1, isLittleEndian);
  const [tag, short, count] = [0x01_12, 3, 1];
  notes.setUint16(LIST_START + 2, tag, isLittleEndian);
  notes.setUint16(LIST_START + 4, short, isLittleEndian);
  notes.setUint32(LIST_START + 6, count, isLittleEndian);
  notes.setUint16(LIST_START + 10, orientation, isLittleEndian);
  return Buffer.from(notes.buffer);
}

/** Returns a JPEG picture with such notes. */
export function turnedPhoto(jpeg: Buffer, orientation: number, isLittleEndian = true): Buffer {
  const content = Buffer.concat([Buffer.from('Exif\0\0'), photoNotes(orientation, isLittleEndian)]);
  const segment = Buffer.from([0xff, 0xe1, 0, content.length + 2]);
  return Buffer.concat([jpeg.subarray(0, 2), segment, content, jpeg.subarray(2)]);
}
