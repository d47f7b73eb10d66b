import { gzipSync } from 'node:zlib';
import type { PackFiles } from '../gallery/packs.ts';

const BLOCK = 512;

/** Packs files as npm expects them. Paths must be shorter than 92 bytes. */
export function buildTarball(files: PackFiles): Buffer {
  const blocks = Object.entries(files).flatMap(([path, content]) => {
    const data = Buffer.from(content);
    return [header(`package/${path}`, data.length), data, Buffer.alloc((BLOCK - (data.length % BLOCK)) % BLOCK)];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(2 * BLOCK)]));
}

function header(path: string, size: number): Buffer {
  const block = Buffer.alloc(BLOCK);
  const writeOctal = (value: number, offset: number, digits: number) =>
    block.write(`${value.toString(8).padStart(digits, '0')}\0`, offset);
  block.write(path, 0);
  writeOctal(0o644, 100, 7);
  writeOctal(size, 124, 11);
  // The checksum counts its own field as spaces. The "0" after it marks a regular file.
  block.write(`${' '.repeat(8)}0`, 148);
  writeOctal(
    block.reduce((sum, byte) => sum + byte, 0),
    148,
    6,
  );
  return block;
}
