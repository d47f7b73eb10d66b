import { unzipSync, zipSync } from 'fflate';
import { DOCUMENT_ARCHIVE_LIMITS, verifyOoxmlArchive } from '#shared/files/ooxml-archive';

const RELATIONSHIP = /<(?:[\w.-]+:)?Relationship\s(?:[^<>"']|"[^"]*"|'[^']*')*>/g;
const ATTRIBUTE = /([\w:.-]+)\s*=\s*("[^"]*"|'[^']*')/g;

/**
 * Returns the document in a form that is safe to give to an office program, or throws. Those programs unpack without
 * limits, and they fetch linked pictures and templates on opening, from the web or from a network share.
 */
export async function makeSafeCopy(document: Uint8Array): Promise<Uint8Array> {
  await verifyOoxmlArchive(document, DOCUMENT_ARCHIVE_LIMITS);
  const lists = unzipSync(document, { filter: ({ name }) => /\.rels$/i.test(name) });
  const changed: Record<string, Uint8Array> = {};
  for (const [name, bytes] of Object.entries(lists)) {
    const xml = Buffer.from(bytes).toString('utf8');
    // UTF-16 or an entity could hide a link from the search below.
    if (xml.includes('\0') || xml.includes('<!DOCTYPE')) throw new Error(`${name} can't be checked for links`);
    const unlinked = xml.replaceAll(RELATIONSHIP, unlink);
    if (unlinked !== xml) changed[name] = Buffer.from(unlinked);
  }
  if (Object.keys(changed).length === 0) return document;
  return zipSync({ ...unzipSync(document), ...changed }, { level: 0 });
}

/** Deleting the relationship would damage the document. "NULL" is the target that Office writes for a broken link. */
function unlink(tag: string): string {
  const values = new Map(Array.from(tag.matchAll(ATTRIBUTE), ([, name, quoted]) => [name, quoted!.slice(1, -1)]));
  const isInternal = (values.get('TargetMode') ?? 'Internal') === 'Internal';
  if (isInternal || values.get('Type')?.endsWith('/hyperlink')) return tag;
  return tag.replaceAll(ATTRIBUTE, (attribute, name) => (name === 'Target' ? 'Target="NULL"' : attribute));
}
