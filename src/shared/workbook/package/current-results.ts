// Other programs shall calculate the sheet editor's files anew, which takes long for a large one. A mark tells that this isn't
// needed here, as long as nobody else has changed the file.
import { EditableArchive } from '../../files/editable-archive.ts';
import { type OfficeArchive, openOfficeArchive, readArchiveText } from '../../files/office-archive.ts';

/** Many programs write this part, and none needs it. */
const PROPERTIES = 'docProps/app.xml';
/** A checksum of all other parts, since scripts may copy the mark along. */
const MARK = /\s*<!-- results: (-?\d+) -->/;

export function hasCurrentResults(archive: OfficeArchive): boolean {
  const [, checksum] = MARK.exec(readArchiveText(archive, PROPERTIES) ?? '') ?? [];
  return checksum !== undefined && Number(checksum) === archive.checksumWithout(PROPERTIES);
}

export function markResults(bytes: Uint8Array): Uint8Array {
  const file = new EditableArchive(bytes);
  let properties: string | undefined;
  try {
    properties = file.read(PROPERTIES);
  } catch {
    // It isn't UTF-8, and a mark is no reason to refuse a save.
  }
  if (!properties) return bytes;
  const checksum = openOfficeArchive(bytes).checksumWithout(PROPERTIES);
  file.write(PROPERTIES, new TextEncoder().encode(`${properties.replace(MARK, '')}\n<!-- results: ${checksum} -->`));
  return file.toBytes();
}
