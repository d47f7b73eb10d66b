import { unzipSync } from 'fflate';
import { streamXml } from './xml-stream.ts';
import { readCentralDirectory, readEntries, readEntryName } from './zip-directory.ts';

export interface OfficeArchive {
  names: string[];
  /** Unpacks the entry on first use. Names match regardless of case. */
  read(path: string): Uint8Array | undefined;
  /** Decoded parts by path, since several readers use the same part. */
  texts: Map<string, string>;
  /** Returns a number that differs once any part but this one has changed. */
  checksumWithout(path: string): number;
}

export interface Relationship {
  id: string;
  /** A path in the package, or the address of an external target. */
  target: string;
  type: string;
}

/** No entry is unpacked beyond the size that the directory declares, so limits checked against it hold. */
export function openOfficeArchive(bytes: Uint8Array): OfficeArchive {
  const normalize = (name: string) => name.replaceAll('\\', '/').replace(/^\//, '').toLowerCase();
  const storedNames = new Map<string, string>();
  unzipSync(bytes, {
    filter({ name }) {
      storedNames.set(normalize(name), name);
      return false;
    },
  });
  const unpacked = new Map<string, Uint8Array | undefined>();
  return {
    names: [...storedNames.keys()],
    texts: new Map(),
    read(path) {
      const stored = storedNames.get(normalize(path));
      if (stored === undefined) return undefined;
      if (!unpacked.has(stored))
        unpacked.set(stored, unzipSync(bytes, { filter: ({ name }) => name === stored })[stored]);
      return unpacked.get(stored);
    },
    checksumWithout(path) {
      const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
      let sum = 0;
      for (const entry of readEntries(view, readCentralDirectory(view))) {
        if (readEntryName(view, entry) !== path) sum = (Math.imul(sum, 31) + view.getUint32(entry.at + 16, true)) | 0;
      }
      return sum;
    },
  };
}

export function readArchiveText(archive: OfficeArchive, path: string): string | undefined {
  const bytes = archive.read(path);
  if (bytes && !archive.texts.has(path)) {
    const encoding = bytes[0] === 0xff ? 'utf-16le' : bytes[0] === 0xfe ? 'utf-16be' : 'utf-8';
    archive.texts.set(path, new TextDecoder(encoding).decode(bytes));
  }
  return archive.texts.get(path);
}

export function resolveArchivePath(partPath: string, target: string): string {
  if (target.startsWith('/')) return target.slice(1);
  const segments = partPath.split('/').slice(0, -1);
  for (const segment of target.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment && segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}

export function readRelationships(archive: OfficeArchive, partPath: string): Relationship[] {
  const xml = readArchiveText(archive, partPath.replace(/[^/]*$/, '_rels/$&.rels'));
  const relationships: Relationship[] = [];
  if (!xml) return relationships;
  streamXml(xml, {
    open(name, { Id: id, Target: target, Type: type, TargetMode: mode }) {
      if (name !== 'Relationship' || !id || !target || !type) return;
      relationships.push({
        id,
        type,
        target: mode === 'External' ? target : resolveArchivePath(partPath, target.trim()),
      });
    },
  });
  return relationships;
}

/** `kind` is the last segment of the relationship's type, such as "drawing". */
export const isRelationship = (relationship: Relationship, kind: string) => relationship.type.endsWith(`/${kind}`);

/** Returns the part that holds the workbook or the text. Some programs give it another name or folder than usual. */
export const findMainPart = (archive: OfficeArchive) =>
  readRelationships(archive, '').find((part) => isRelationship(part, 'officeDocument'))?.target;
