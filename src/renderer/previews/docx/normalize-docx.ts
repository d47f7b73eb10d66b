import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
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
const STYLES_PART = 'word/styles.xml';
const LISTS_PART = 'word/numbering.xml';
/** Programs name the parts with text differently, so these are found by their first element. */
const TEXT_ROOT = /<w:(?:document|hdr|ftr|footnotes|endnotes)\b/;
const ROOT_WITHIN = 2000;
/** Word notes at each paragraph and run when it was edited. That's up to a third of a text, and nothing here needs it. */
const EDIT_MARKS = /(<w:(?:p|r|tr) )(?:(?:w:rsid|w14:(?:para|text)Id)\w*="\w*" ?)+/g;

/**
 * Rewrites what the renderer would show badly. Returns the input if there is nothing to change or it can't be read.
 * Reports each kind of content that can't be shown.
 */
export async function normalizeDocxBuffer(
  buffer: ArrayBuffer,
  onOmitted: (kind: string) => void = () => {},
): Promise<ArrayBuffer> {
  try {
    const bytes = new Uint8Array(buffer);
    const changed: Record<string, Uint8Array> = {};
    const parts = unzipSync(bytes, { filter: ({ name }) => /^word\/[^/]+\.xml$/.test(name) });
    const lists = parts[LISTS_PART] && parseXml(strFromU8(parts[LISTS_PART]));
    const joinedLists = lists ? joinLists(lists) : new Map<string, string>();
    if (lists) changed[LISTS_PART] = strToU8(new XMLSerializer().serializeToString(lists));
    for (const [name, part] of Object.entries(parts)) {
      const hasText = TEXT_ROOT.test(strFromU8(part.subarray(0, ROOT_WITHIN)));
      if (!hasText && name !== STYLES_PART) continue;
      const xml = parseXml(strFromU8(part).replace(EDIT_MARKS, '$1'));
      if (xml.querySelector('parsererror')) continue;
      const changes = hasText ? rewriteText(xml, onOmitted) : [nameStyles(xml), addBorderColors(xml)];
      changes.push(applyJoinedLists(xml, joinedLists));
      if (name === DOCUMENT_PART) {
        changes.push(normalizePageSettings(xml), findCharts(xml).length > 0);
        Object.assign(changed, await replaceCharts(xml, bytes, onOmitted));
      }
      if (changes.includes(true)) changed[name] = strToU8(new XMLSerializer().serializeToString(xml));
    }
    if (Object.keys(changed).length === 0) return buffer;
    const all = { ...unzipSync(bytes), ...changed };
    // The renderer unpacks the archive again at once, so compressing it would only block the window.
    return zipSync(all, { level: 0 }).buffer as ArrayBuffer;
  } catch {
    return buffer;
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
