import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

const DOCUMENT = 'word/document.xml';
const STYLES = 'word/styles.xml';
const PAGE_PARTS = /^word\/(?:document|header\d*|footer\d*)\.xml$/;

const HYPERLINK_STYLE =
  '<w:style w:type="character" w:styleId="Hyperlink"><w:name w:val="Hyperlink"/><w:uiPriority w:val="99"/>' +
  '<w:unhideWhenUsed/><w:rPr><w:color w:val="0563C1"/><w:u w:val="single"/></w:rPr></w:style>';

type Parts = Record<string, string>;

/** Returns the bytes that the editor is mounted over. A repair that fails changes nothing. */
export function prepareDocument(bytes: Uint8Array): Uint8Array {
  return dropPreserveHints(ensurePageFieldSeparates(ensureHyperlinkStyle(bytes)));
}

export function ensureHyperlinkStyle(bytes: Uint8Array): Uint8Array {
  return repair(bytes, 'Hyperlink 样式', /^word\/(?:document|styles)\.xml$/, (parts) => {
    const { [STYLES]: styles, [DOCUMENT]: body } = parts;
    const existingId = styles && findHyperlinkStyleId(styles);
    return {
      ...(styles && !existingId && { [STYLES]: styles.replace('</w:styles>', `${HYPERLINK_STYLE}$&`) }),
      ...(body && { [DOCUMENT]: styleHyperlinkRuns(body, existingId || 'Hyperlink') }),
    };
  });
}

export function ensurePageFieldSeparates(bytes: Uint8Array): Uint8Array {
  return repair(bytes, 'PAGE ', PAGE_PARTS, (parts) => mapParts(parts, separatePageFields));
}

/** The editor refuses a file with this compatibility hint, which only names attributes for old programs to keep. */
function dropPreserveHints(bytes: Uint8Array): Uint8Array {
  const dropFromRoot = (xml: string) =>
    xml.replace(/<\w[^>]*>/, (root) => root.replace(/\s\w+:PreserveAttributes="[^"]*"/, ''));
  return repair(bytes, undefined, /^word\/\w+\.xml$/, (parts) => mapParts(parts, dropFromRoot));
}

function repair(bytes: Uint8Array, title: string | undefined, names: RegExp, edit: (parts: Parts) => Parts) {
  try {
    const entries = Object.entries(unzipSync(bytes, { filter: ({ name }) => names.test(name) }));
    const parts = Object.fromEntries(entries.map(([name, data]) => [name, strFromU8(data)]));
    const changed = Object.entries(edit(parts)).filter(([name, xml]) => xml !== parts[name]);
    if (changed.length === 0) return bytes;
    const archive = unzipSync(bytes);
    for (const [name, xml] of changed) archive[name] = strToU8(xml);
    // The editor unpacks the archive again at once, so compressing it would only block the window.
    return zipSync(archive, { level: 0 });
  } catch (error) {
    if (title) console.warn(`[word-editor] ${title}预处理失败，退回原始字节:`, (error as Error).message);
    return bytes;
  }
}

function mapParts(parts: Parts, edit: (xml: string) => string): Parts {
  return Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, edit(xml)]));
}

/** Chinese editions of Word give the style an id such as "a3". A second style of that name would clash with it. */
function findHyperlinkStyleId(styles: string): string | undefined {
  if (styles.includes('w:styleId="Hyperlink"')) return 'Hyperlink';
  return /<w:style\s[^>]*w:styleId="([^"]+)"[^>]*>\s*<w:name w:val="Hyperlink"/i.exec(styles)?.[1];
}

/** A run has at most one style, so a run that has its own keeps it. */
function styleHyperlinkRuns(xml: string, styleId: string): string {
  const style = `<w:rStyle w:val="${styleId}"/>`;
  const runStart = /(<w:r(?:\s[^>]*)?(?<!\/)>)(?:\s*<w:rPr\s*\/>|(\s*<w:rPr(?:\s[^>]*)?>)(\s*<w:rStyle\b)?)?/g;
  return xml.replace(/<w:hyperlink(?:\s[^>]*)?(?<!\/)>.*?<\/w:hyperlink>/gs, (link) =>
    link.replace(runStart, (whole, run: string, properties?: string, ownStyle?: string) => {
      if (ownStyle) return whole;
      return properties ? whole + style : `${run}<w:rPr>${style}</w:rPr>`;
    }),
  );
}

function separatePageFields(xml: string): string {
  const open: { instruction: string; isSeparated: boolean }[] = [];
  const marks = /<w:fldChar\s[^>]*w:fldCharType="(\w+)"[^>]*>|<w:instrText(?:\s[^>]*)?>([^<]*)/g;
  return xml.replace(marks, (mark, type?: string, instruction?: string) => {
    const field = type === 'end' ? open.pop() : open.at(-1);
    if (type === 'begin') open.push({ instruction: '', isSeparated: false });
    else if (field && type === 'separate') field.isSeparated = true;
    else if (field && instruction) field.instruction += instruction;
    const isBare = type === 'end' && field?.isSeparated === false && /^\s*PAGE\b/i.test(field.instruction);
    return isBare ? `<w:fldChar w:fldCharType="separate"/>${mark}` : mark;
  });
}
