import { crc32, deflateSync } from 'node:zlib';

const SIZE = 96;
/** Pictures from a camera or a drawing program are larger than what they show. */
const METADATA = Buffer.alloc(100_000);
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/** A PNG of a white figure on the given colour, such as "3566e8". */
export function portrait(colour: string): Buffer {
  const rows = Array.from({ length: SIZE }, (_, y) => {
    const isFigure = (x: number) => Math.hypot(x - 48, y - 38) < 16 || Math.hypot(x - 48, y - 92) < 32;
    // Each row starts with its filter type.
    return `00${Array.from({ length: SIZE }, (_, x) => (isFigure(x) ? 'ffffff' : colour)).join('')}`;
  });
  const eightBitRgb = Buffer.from([8, 2, 0, 0, 0]);
  return Buffer.concat([
    PNG_SIGNATURE,
    chunk('IHDR', Buffer.concat([uint32(SIZE), uint32(SIZE), eightBitRgb])),
    chunk('eXIf', METADATA),
    chunk('IDAT', deflateSync(Buffer.from(rows.join(''), 'hex'))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
