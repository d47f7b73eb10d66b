import { Zip, ZipDeflate, type ZipInputFile, ZipPassThrough, inflateSync, strToU8 } from 'fflate';
import { locateEntryData, readCentralDirectory, readEntries, readEntryName } from './zip-directory.ts';

interface PackedPart {
  data: Uint8Array;
  size: number;
  crc: number;
  compression: number;
}

const DEFLATED = 8;

/**
 * An office file whose parts can be replaced. The others are copied as they are packed, so saving a large file costs
 * little. Check the archive's limits first: a part is unpacked to the size that it declares.
 */
export class EditableArchive {
  readonly #parts = new Map<string, PackedPart | Uint8Array | string>();

  constructor(bytes: Uint8Array) {
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    for (const entry of readEntries(view, readCentralDirectory(view))) {
      const { at } = entry;
      const { start, end } = locateEntryData(view, entry);
      this.#parts.set(readEntryName(view, entry), {
        data: bytes.subarray(start, end),
        size: Number(entry.uncompressedSize),
        crc: view.getUint32(at + 16, true),
        compression: view.getUint16(at + 10, true),
      });
    }
  }

  get names(): string[] {
    return [...this.#parts.keys()];
  }

  has(path: string): boolean {
    return this.#parts.has(path);
  }

  readBytes(path: string): Uint8Array | undefined {
    const part = this.#parts.get(path);
    if (typeof part === 'string') return strToU8(part);
    if (part === undefined || part instanceof Uint8Array) return part;
    return part.compression === DEFLATED ? inflateSync(part.data, { out: new Uint8Array(part.size) }) : part.data;
  }

  /** Throws if the part is not UTF-8, because writing it back would damage it. A byte-order mark stays in the text. */
  read(path: string): string | undefined {
    const part = this.#parts.get(path);
    if (part === undefined || typeof part === 'string') return part;
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(this.readBytes(path));
  }

  /** Text is compressed. Bytes are stored as they are, since they are usually a picture. */
  write(path: string, content: string | Uint8Array): void {
    this.#parts.set(path, content);
  }

  remove(path: string): void {
    this.#parts.delete(path);
  }

  /** Packs the changed texts with the platform's compressor, several times faster than `toBytes` would. */
  async compress(): Promise<void> {
    const texts = [...this.#parts].flatMap(([path, part]) => (typeof part === 'string' ? [{ path, part }] : []));
    await Promise.all(texts.map(async ({ path, part }) => this.#parts.set(path, await deflate(strToU8(part)))));
  }

  /** `level` is the compression of the changed texts. */
  toBytes(level: 0 | 6 = 6): Uint8Array<ArrayBuffer> {
    const chunks: Uint8Array[] = [];
    const zip = new Zip((error, chunk) => {
      if (error) throw error;
      chunks.push(chunk);
    });
    for (const [filename, part] of this.#parts) {
      if (typeof part === 'string' || part instanceof Uint8Array) {
        const file = typeof part === 'string' ? new ZipDeflate(filename, { level }) : new ZipPassThrough(filename);
        zip.add(file);
        file.push(this.readBytes(filename)!, true);
      } else {
        const file: ZipInputFile = { filename, size: part.size, crc: part.crc, compression: part.compression };
        zip.add(file);
        file.ondata!(null, part.data as Uint8Array<ArrayBuffer>, true);
      }
    }
    zip.end();
    const bytes = new Uint8Array(chunks.reduce((total, { length }) => total + length, 0));
    let at = 0;
    for (const chunk of chunks) {
      bytes.set(chunk, at);
      at += chunk.length;
    }
    return bytes;
  }
}

async function deflate(content: Uint8Array<ArrayBuffer>): Promise<PackedPart> {
  const stream = new Blob([content]).stream().pipeThrough(new CompressionStream('gzip'));
  const gzip = await new Response(stream).arrayBuffer();
  // The trailer has the checksum that a ZIP entry needs.
  const [headerSize, trailerSize] = [10, 8];
  return {
    data: new Uint8Array(gzip, headerSize, gzip.byteLength - headerSize - trailerSize),
    size: content.length,
    crc: new DataView(gzip, gzip.byteLength - trailerSize).getUint32(0, true),
    compression: DEFLATED,
  };
}
