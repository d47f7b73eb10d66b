import { strFromU8, unzipSync } from 'fflate';
import { EditableArchive } from '#shared/files/editable-archive';
import { delay } from '#shared/lib/async';
import { convertDrawings } from './drawings.ts';
import { joinLists, applyJoinedLists } from './lists.ts';
import { normalizePageBreaks, numberFootnotes } from './page-breaks.ts';
import { normalizePageSettings } from './page-settings.ts';
import { parseXml, showObjectPictures } from './pictures.ts';
import { showShapes } from './shapes.ts';
import {
  addBorderColors,
  findCharts,
  labelCharts,
  markPageNumbers,
  nameStyles,
  replaceFormats,
  showFormFields,
  unwrapText,
} from './skipped-content.ts';
import { markTableParts } from './table-parts.ts';

const DOCUMENT_PART = 'word/document.xml';
const EMPTY_TEXT = '<document><body/></document>';
const STYLES_PART = 'word/styles.xml';
const LISTS_PART = 'word/numbering.xml';
/** Programs name the parts with text differently, so these are found by their first element. */
const TEXT_ROOT = /<w:(?:document|hdr|ftr|footnotes|endnotes)\b/;
const ROOT_WITHIN = 2000;
/** Word notes at each paragraph and run when it was edited. That's up to a third of a text, and nothing here needs it. */
const EDIT_MARKS = /(<w:(?:p|r|tr) )(?:(?:w:rsid|w14:(?:para|text)Id)\w*="\w*" ?)+/g;

export interface ReadableDocx {
  archive: ArrayBuffer;
  /** The text, which the archive then lacks. To write a long one and parse it again would take most of the time. */
  text?: Document;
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
    const parts = unzipSync(bytes, { filter: ({ name }) => /^word\/[^/]+\.xml$/.test(name) });
    // With a long text, to unpack, parse and rewrite it in one go would block the window for too long.
    await delay(0);
    const lists = parts[LISTS_PART] && parseXml(strFromU8(parts[LISTS_PART]));
    const joinedLists = lists ? joinLists(lists) : new Map<string, string>();
    if (lists) archive.write(LISTS_PART, new XMLSerializer().serializeToString(lists));
    for (const [name, part] of Object.entries(parts)) {
      const hasText = TEXT_ROOT.test(strFromU8(part.subarray(0, ROOT_WITHIN)));
      if (!hasText && name !== STYLES_PART) continue;
      const xml = parseXml(strFromU8(part).replace(EDIT_MARKS, '$1'));
      if (xml.querySelector('parsererror')) continue;
      if (name === DOCUMENT_PART) await delay(0);
      const changes = hasText ? rewriteText(xml, onOmitted) : [nameStyles(xml), addBorderColors(xml)];
      changes.push(applyJoinedLists(xml, joinedLists));
      if (name === DOCUMENT_PART) {
        normalizePageSettings(xml);
        for (const [path, added] of Object.entries(await replaceCharts(xml, bytes, onOmitted))) {
          archive.write(path, added);
        }
        text = xml;
        archive.write(DOCUMENT_PART, EMPTY_TEXT);
      } else if (changes.includes(true)) {
        archive.write(name, new XMLSerializer().serializeToString(xml));
      }
    }
    // The renderer unpacks the archive again at once, so compressing it would only block the window.
    return { archive: archive.toBytes(0).buffer, text };
  } catch {
    return { archive: buffer };
  }
}

function rewriteText(xml: Document, onOmitted: (kind: string) => void): boolean[] {
  return [
    showObjectPictures(xml),
    showFormFields(xml),
    markPageNumbers(xml),
    unwrapText(xml),
    replaceFormats(xml),
    markTableParts(xml),
    normalizePageBreaks(xml),
    numberFootnotes(xml),
    convertDrawings(xml),
    showShapes(xml, () => onOmitted('部分图形')),
  ];
}

/** Returns the parts that the charts' pictures need. */
async function replaceCharts(
  xml: Document,
  document: Uint8Array,
  onOmitted: (kind: string) => void,
): Promise<Record<string, Uint8Array>> {
  if (findCharts(xml).length === 0) return {};
  const { drawCharts } = await import('./charts.ts');
  try {
    return drawCharts(xml, document, onOmitted);
  } catch {
    return {};
  } finally {
    labelCharts(xml);
  }
}
