import { inflateSync } from 'fflate';
import { locateEntryData, readCentralDirectory, readEntries, readEntryName } from '#shared/files/zip-directory';

const SLICE_MS = 20;

/**
 * The build gives this to the slide renderer in place of its ZIP library, which waits for a window message after each
 * chunk of each part, so that long presentations opened slowly. It has only what the renderer uses.
 */
export default {
  async loadAsync(buffer: ArrayBuffer) {
    const view = new DataView(buffer);
    let sliceEnd = performance.now() + SLICE_MS;
    const files = Array.from(readEntries(view, readCentralDirectory(view)), (entry) => {
      const name = readEntryName(view, entry);
      const uncompressedSize = Number(entry.uncompressedSize);
      const read = async (type: 'string' | 'uint8array') => {
        if (performance.now() > sliceEnd) {
          await new Promise((resolve) => setTimeout(resolve));
          sliceEnd = performance.now() + SLICE_MS;
        }
        const { start, end, isDeflated } = locateEntryData(view, entry);
        const packed = new Uint8Array(buffer, start, end - start);
        // The spare byte reveals a part that is larger than it declares.
        const bytes = isDeflated ? inflateSync(packed, { out: new Uint8Array(uncompressedSize + 1) }) : packed;
        if (bytes.length !== uncompressedSize) throw new Error(`The size of ${name} is not what the archive declares`);
        return type === 'string' ? new TextDecoder().decode(bytes) : bytes;
      };
      return [name, { dir: name.endsWith('/'), _data: { uncompressedSize }, async: read }] as const;
    });
    return { files: Object.fromEntries(files) };
  },
};
