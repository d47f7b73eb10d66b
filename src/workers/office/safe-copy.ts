import { unzipSync, zipSync } from 'fflate';
import { DOCUMENT_ARCHIVE_LIMITS, verifyOoxmlArchive } from '#shared/files/ooxml-archive';

const RELATIONSHIP = /<(?:[\w.-]+:)?Relationship\s(?:[^<>"']|"[^"]*"|'[^']*')*>/g;
const TRACKED_CHANGE = /<(?:[\w.-]+:)?(?:ins|del|moveFrom)\s/;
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

/**
 * Such a document is left to the window's own viewer, which shows the changes as accepted and says so. In a PDF they are
 * either invisible, or a deleted number is copied together with the one that replaces it.
 */
export function hasTrackedChanges(document: Uint8Array): boolean {
  const texts = unzipSync(document, { filter: ({ name }) => /^word\/[^/]+\.xml$/i.test(name) });
  return Object.values(texts).some((xml) => TRACKED_CHANGE.test(Buffer.from(xml).toString('latin1')));
}

/** Deleting the relationship would damage the document. "NULL" is the target that Office writes for a broken link. */
function unlink(tag: string): string {
  const values = new Map(Array.from(tag.matchAll(ATTRIBUTE), ([, name, quoted]) => [name, quoted!.slice(1, -1)]));
  const isInternal = (values.get('TargetMode') ?? 'Internal') === 'Internal';
  if (isInternal || values.get('Type')?.endsWith('/hyperlink')) return tag;
  return tag.replaceAll(ATTRIBUTE, (attribute, name) => (name === 'Target' ? 'Target="NULL"' : attribute));
}
