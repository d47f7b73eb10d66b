import { unzipSync, zipSync } from 'fflate';
import { DOCUMENT_ARCHIVE_LIMITS, verifyOoxmlArchive } from '#shared/files/ooxml-archive';
import { unlinkedXml } from './unlinked-xml.ts';

const TRACKED_CHANGE = /<(?:[\w.-]+:)?(?:ins|del|moveFrom)\s/;
const MISREAD = /<(?:[\w.-]+:)?(?:isLgl\b|lvlRestart\b|oMath\b|instrText\b[^>]*>\s*eq\s)/i;

/**
 * Returns the document in a form that is safe to give to an office program, or throws. Those programs unpack without
 * limits, and they fetch linked pictures, templates and fields on opening, from the web or from a network share.
 */
export const makeSafeCopy = (document: Uint8Array) => safePackage(document, true);

/** Every part is written anew, so that the office program can't read another text than the one that was checked. */
async function safePackage(document: Uint8Array, mayHoldPackages: boolean): Promise<Uint8Array<ArrayBuffer>> {
  await verifyOoxmlArchive(document, DOCUMENT_ARCHIVE_LIMITS);
  const parts = unzipSync(document);
  for (const [name, bytes] of Object.entries(parts)) {
    // A part's name doesn't tell what it holds.
    if (isXml(bytes)) parts[name] = Buffer.from(unlinkedXml(decodeXml(bytes)));
    else if (bytes[0] === 0x50 && bytes[1] === 0x4b) {
      if (!mayHoldPackages) throw new Error(`${name} is nested too deep to be checked for links`);
      // A picture stands for an embedded document, so the preview doesn't need one that can't be checked.
      parts[name] = await safePackage(bytes, false).catch(() => new Uint8Array());
    }
  }
  return zipSync(parts, { level: 0 });
}

const isUtf16 = (bytes: Uint8Array) =>
  (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);

/** In UTF-16 without a mark, a zero follows the first character. Another zero at the start is that of a font or printer. */
const XML_START = /^(?:\xef\xbb\xbf)?[\s\0]*<(?:\0|[^\0]*$)/;

const isXml = (bytes: Uint8Array) =>
  isUtf16(bytes) || XML_START.test(Buffer.from(bytes.subarray(0, 64)).toString('latin1'));

const decodeXml = (bytes: Uint8Array) =>
  new TextDecoder(!isUtf16(bytes) ? 'utf-8' : bytes[0] === 0xff ? 'utf-16le' : 'utf-16be').decode(bytes);

/**
 * Such a document is left to the window's own viewer, which shows the changes as accepted and says so. In a PDF they are
 * either invisible, or a deleted number is copied together with the one that replaces it.
 */
export const hasTrackedChanges = (document: Uint8Array) => hasText(document, TRACKED_CHANGE);

/**
 * LibreOffice numbers a contract's clause 1.2 as 一.2 where the list asks for plain numbers, begins with 第一条 again in each
 * chapter where the list goes on counting, and leaves out characters in circles, older formulas and, in a smaller
 * installation, all formulas. The window's own viewer shows or names them.
 */
export const isMisreadByLibreOffice = (document: Uint8Array) => hasText(document, MISREAD);

function hasText(document: Uint8Array, text: RegExp): boolean {
  const parts = unzipSync(document, { filter: ({ name }) => /^word\/[^/]+\.xml$/i.test(name) });
  return Object.values(parts).some((xml) => text.test(Buffer.from(xml).toString('latin1')));
}
