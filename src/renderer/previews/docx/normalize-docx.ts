import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { normalizePageSettings } from './page-settings.ts';
import { labelCharts, unwrapText } from './skipped-content.ts';

const DOCUMENT_PART = 'word/document.xml';

/** Rewrites what the renderer would show badly. Returns the input if there is nothing to change or it can't be read. */
export async function normalizeDocxBuffer(buffer: ArrayBuffer): Promise<ArrayBuffer> {
  try {
    const bytes = new Uint8Array(buffer);
    const part = unzipSync(bytes, { filter: ({ name }) => name === DOCUMENT_PART })[DOCUMENT_PART];
    if (!part) return buffer;
    const xml = new DOMParser().parseFromString(strFromU8(part), 'application/xml');
    if (xml.querySelector('parsererror')) return buffer;
    const changes = [normalizePageSettings(xml), unwrapText(xml), labelCharts(xml)];
    if (!changes.includes(true)) return buffer;
    const parts = { ...unzipSync(bytes), [DOCUMENT_PART]: strToU8(new XMLSerializer().serializeToString(xml)) };
    // The renderer unpacks the archive again at once, so compressing it would only block the window.
    return zipSync(parts, { level: 0 }).buffer as ArrayBuffer;
  } catch {
    return buffer;
  }
}
