import { mkdir, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const HEADER_BYTES = 22;

export const brandIcoPath = (dataDir: string) => join(dataDir, 'pelvo-devu-notify.ico');

/** Creates an ICO copy of the image in the data directory. Returns its path, or undefined on failure. */
export async function ensureBrandIco(pngPath: string, dataDir: string): Promise<string | undefined> {
  const target = brandIcoPath(dataDir);
  try {
    const [picture, icon] = await Promise.all([stat(pngPath), stat(target).catch(() => undefined)]);
    if (icon && icon.mtimeMs >= picture.mtimeMs) return target;
    const bytes = await readFile(pngPath);
    await mkdir(dirname(target), { recursive: true });
    // A source that is not a PNG is assumed to be an ICO already.
    await writeFile(`${target}.new`, bytes.subarray(0, 8).equals(PNG_SIGNATURE) ? pngBufferToIco(bytes) : bytes);
    await rename(`${target}.new`, target);
    return target;
  } catch {
    return undefined;
  }
}

/** An ICO file can embed an unmodified PNG after its header. */
function pngBufferToIco(png: Buffer): Buffer {
  // Width and height are one byte each; 0 means 256 or more.
  const size = (offset: number) => (png.length < 24 || png.readUInt32BE(offset) >= 256 ? 0 : png.readUInt32BE(offset));
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(1, 4);
  header.writeUInt8(size(16), 6);
  header.writeUInt8(size(20), 7);
  header.writeUInt16LE(1, 10);
  header.writeUInt16LE(32, 12);
  header.writeUInt32LE(png.length, 14);
  header.writeUInt32LE(HEADER_BYTES, 18);
  return Buffer.concat([header, png]);
}
