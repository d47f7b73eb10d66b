import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { normalizePageSettings } from './page-settings.ts';
import { showObjectPictures } from './pictures.ts';
import { chooseFallbackPictures, findCharts, labelCharts, showCheckBoxes, unwrapText } from './skipped-content.ts';

const DOCUMENT_PART = 'word/document.xml';
const TEXT_PART = /^word\/(?:document|header\d*|footer\d*)\.xml$/;

/** Rewrites what the renderer would show badly. Returns the input if there is nothing to change or it can't be read. */
export async function normalizeDocxBuffer(buffer: ArrayBuffer): Promise<ArrayBuffer> {
  try {
    const bytes = new Uint8Array(buffer);
    const changed: Record<string, Uint8Array> = {};
    for (const [name, part] of Object.entries(unzipSync(bytes, { filter: (entry) => TEXT_PART.test(entry.name) }))) {
      const xml = new DOMParser().parseFromString(strFromU8(part), 'application/xml');
      if (xml.querySelector('parsererror')) continue;
      const changes = [chooseFallbackPictures(xml), showObjectPictures(xml), showCheckBoxes(xml)];
      if (name === DOCUMENT_PART) {
        changes.push(normalizePageSettings(xml), unwrapText(xml), findCharts(xml).length > 0);
        Object.assign(changed, await replaceCharts(xml, bytes));
      }
      if (changes.includes(true)) changed[name] = strToU8(new XMLSerializer().serializeToString(xml));
    }
    if (Object.keys(changed).length === 0) return buffer;
    const parts = { ...unzipSync(bytes), ...changed };
    // The renderer unpacks the archive again at once, so compressing it would only block the window.
    return zipSync(parts, { level: 0 }).buffer as ArrayBuffer;
  } catch {
    return buffer;
  }
}

/** Returns the parts that the charts' pictures need. */
async function replaceCharts(xml: Document, document: Uint8Array): Promise<Record<string, Uint8Array>> {
  if (findCharts(xml).length === 0) return {};
  const { drawCharts } = await import('./charts.ts');
  try {
    return drawCharts(xml, document);
  } catch {
    return {};
  } finally {
    labelCharts(xml);
  }
}
