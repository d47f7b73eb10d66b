import { strFromU8, unzipSync } from 'fflate';
import { EditableArchive } from '#shared/files/editable-archive';
import { findMainPart, openOfficeArchive, readRelationships } from '#shared/files/office-archive';
import { delay } from '#shared/lib/async';
import { convertDrawings } from './drawings.ts';
import { completeFormulas } from './formulas.ts';
import { readHeadingLevels } from './headings.ts';
import { readLists } from './lists.ts';
import { normalizePageBreaks, numberFootnotes } from './page-breaks.ts';
import { normalizePageSettings } from './page-settings.ts';
import { parseXml, showObjectPictures } from './pictures.ts';
import { showShapes } from './shapes.ts';
import {
  findCharts,
  labelCharts,
  markPageNumbers,
  nameStyles,
  removeDeletedBlocks,
  repairLooks,
  replaceFormats,
  showEquationFields,
  showFormFields,
  unwrapText,
} from './skipped-content.ts';
import { markTableParts } from './table-parts.ts';

const EMPTY_TEXT = '<document><body/></document>';
const TEXT_ROOTS = ['document', 'hdr', 'ftr', 'footnotes', 'endnotes'];
const ROOT_WITHIN = 2000;
/** Word notes at each paragraph and run when it was edited. That's up to a third of a text, and nothing here needs it. */
const EDIT_MARKS = /(<w:(?:p|r|tr) )(?:(?:w:rsid|w14:(?:para|text)Id)\w*="\w*" ?)+/g;

export interface ReadableDocx {
  archive: ArrayBuffer;
  /** The text, which the archive then lacks. To write a long one and parse it again would take most of the time. */
  text?: Document;
  /** See `readHeadingLevels`. */
  headings: Map<string, string>;
  lists: ReturnType<typeof readLists>;
}

/**
 * Rewrites what the renderer would show badly. Returns the archive as it is if it can't be read. Reports each kind of
 * content that can't be shown.
 */
export async function normalizeDocx(buffer: ArrayBuffer, onOmitted: (kind: string) => void): Promise<ReadableDocx> {
  try {
    const bytes = new Uint8Array(buffer);
    const archive = new EditableArchive(bytes);
    let text: Document | undefined;
    let headings = new Map<string, string>();
    const parts = unzipSync(bytes, { filter: isTextPart(bytes) });
    // With a long text, to unpack, parse and rewrite it in one go would block the window for too long.
    await delay(0);
    let lists: ReadableDocx['lists'] = new Map();
    const listsPart = Object.keys(parts).find((name) => rootOf(parts[name]!) === 'numbering');
    if (listsPart) {
      const xml = parseXml(strFromU8(parts[listsPart]!));
      lists = readLists(xml);
      archive.write(listsPart, new XMLSerializer().serializeToString(xml));
    }
    for (const [name, part] of Object.entries(parts)) {
      const root = rootOf(part);
      const hasText = TEXT_ROOTS.includes(root);
      if (!hasText && root !== 'styles') continue;
      const xml = parseXml(strFromU8(part).replace(EDIT_MARKS, '$1'));
      if (xml.querySelector('parsererror')) continue;
      if (root === 'document') await delay(0);
      if (hasText) rewriteText(xml, onOmitted);
      else {
        nameStyles(xml);
        repairLooks(xml);
        headings = readHeadingLevels(xml);
      }
      if (root === 'document') {
        normalizePageSettings(xml);
        for (const [path, added] of Object.entries(await replaceCharts(xml, name, bytes, onOmitted))) {
          archive.write(path, added);
        }
        text = xml;
        archive.write(name, EMPTY_TEXT);
      } else archive.write(name, new XMLSerializer().serializeToString(xml));
    }
    // The renderer unpacks the archive again at once, so compressing it would only block the window.
    return { archive: archive.toBytes(0).buffer, text, headings, lists };
  } catch {
    return { archive: buffer, headings: new Map(), lists: new Map() };
  }
}

/** The text names the parts that belong to it. They can be in any folder. */
function isTextPart(document: Uint8Array): (file: { name: string }) => boolean {
  const archive = openOfficeArchive(document);
  const text = findMainPart(archive) ?? 'word/document.xml';
  const names = new Set([text, ...readRelationships(archive, text).map(({ target }) => target)]);
  return ({ name }) => name.endsWith('.xml') && names.has(name);
}

/** Some programs name the parts "document2.xml" and the like, so they are told apart by their first element. */
function rootOf(part: Uint8Array): string {
  return /<w:(\w+)/.exec(strFromU8(part.subarray(0, ROOT_WITHIN)))?.[1] ?? '';
}

function rewriteText(xml: Document, onOmitted: (kind: string) => void): void {
  if (xml.querySelector('ins, del, moveFrom')) onOmitted('修订标记');
  if (xml.querySelector('commentReference')) onOmitted('批注');
  if (xml.querySelector('altChunk')) onOmitted('插入的文档');
  removeDeletedBlocks(xml);
  showObjectPictures(xml);
  showFormFields(xml);
  markPageNumbers(xml);
  showEquationFields(xml, () => onOmitted('部分公式'));
  unwrapText(xml);
  replaceFormats(xml);
  completeFormulas(xml);
  markTableParts(xml);
  normalizePageBreaks(xml);
  numberFootnotes(xml);
  convertDrawings(xml);
  showShapes(xml, () => onOmitted('部分图形'));
}

/** Returns the parts that the charts' pictures need. */
async function replaceCharts(
  xml: Document,
  path: string,
  document: Uint8Array,
  onOmitted: (kind: string) => void,
): Promise<Record<string, Uint8Array>> {
  if (findCharts(xml).length === 0) return {};
  const { drawCharts } = await import('./charts.ts');
  try {
    return drawCharts(xml, path, document, onOmitted);
  } catch {
    return {};
  } finally {
    labelCharts(xml);
  }
}
