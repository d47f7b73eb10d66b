import { EditableArchive } from '#shared/files/editable-archive';
import { toUsualForm } from '#shared/files/strict-office';

const STYLES = /^word\/styles\.xml$/;
const PAGE_PARTS = /^word\/(?:document|header\d*|footer\d*)\.xml$/;
const CONTROL_PARTS = /^word\/(?:document|(?:header|footer)\d*|footnotes|endnotes)\.xml$/;

const HYPERLINK_STYLE =
  '<w:style w:type="character" w:styleId="Hyperlink"><w:name w:val="Hyperlink"/><w:uiPriority w:val="99"/>' +
  '<w:unhideWhenUsed/><w:rPr><w:color w:val="0563C1"/><w:u w:val="single"/></w:rPr></w:style>';

/** The editor draws only fractions, roots, sums, subscripts and exponents, so that |x| reads "x" and a/b "ab". */
const UNDRAWN_FORMULA =
  /<m:(?:acc|bar|borderBox|d|eqArr|func|groupChr|limLow|limUpp|m|sPre)[\s>]|<m:type m:val="(?:lin|noBar|skw)"|<w:instrText[^>]*>\s*eq\s/i;

/** By the name that the user reads. */
const UNDRAWN = {
  部分公式: UNDRAWN_FORMULA,
  修订中删除的文字: /<w:(?:del|moveFrom) /,
  批注: /<w:commentReference /,
  插入的文档: /<w:altChunk /,
};

const TEMPORARY = '<w:temporary/>';
const KEPT_TEMPORARY = '<w:temporary w:val="off"/>';
const PLACEHOLDER_NAME = '<w:placeholder><w:docPart w:val="kept while editing"/></w:placeholder>';

/** Returns the bytes that the editor is mounted over. A repair that fails changes nothing. */
export function prepareDocument(bytes: Uint8Array<ArrayBuffer>): Uint8Array {
  return dropPreserveHints(
    keepControls(namePlaceholders(showReadings(ensurePageFieldSeparates(ensureHyperlinkStyle(inUsualForm(bytes)))))),
  );
}

/** Returns the file to save, without what `prepareDocument` has added only for the editor. */
export function finishDocument(exported: Uint8Array): Uint8Array {
  return repair(
    exported,
    undefined,
    CONTROL_PARTS,
    (xml) => restoreReadings(xml.replaceAll(PLACEHOLDER_NAME, '').replaceAll(KEPT_TEMPORARY, TEMPORARY)),
    6,
  );
}

/** Names what the editor doesn't show, or shows as something else. The file keeps it as it is. */
export function findUndrawn(bytes: Uint8Array): string[] {
  try {
    const archive = new EditableArchive(bytes);
    const texts = archive.names.filter((name) => CONTROL_PARTS.test(name)).map((name) => archive.read(name)!);
    const names = Object.entries(UNDRAWN).flatMap(([name, sign]) => (texts.some((xml) => sign.test(xml)) ? name : []));
    return usesUndrawnNumbers(archive) ? [...names, '部分编号'] : names;
  } catch {
    return [];
  }
}

/** The editor writes 第一条 and ① as 第1条 and 1. */
const UNDRAWN_NUMBERS =
  /<w:numFmt w:val="(?:aiueo|chinese|chosung|decimalEnclosed|ganada|ideograph|iroha|japanese|korean|taiwanese|thai)/;

function usesUndrawnNumbers(archive: EditableArchive): boolean {
  const [lists = '', ...texts] = ['numbering', 'document', 'styles'].map((name) => archive.read(`word/${name}.xml`));
  const undrawn = Array.from(lists.matchAll(/<w:abstractNum\s.*?<\/w:abstractNum>/gs), ([list]) => list)
    .filter((list) => UNDRAWN_NUMBERS.test(list))
    .map((list) => /w:abstractNumId="(\d+)"/.exec(list)?.[1]);
  return Array.from(lists.matchAll(/<w:num\s[^>]*w:numId="(\d+)"[^>]*>\s*<w:abstractNumId w:val="(\d+)"/g)).some(
    ([, use, list]) => undrawn.includes(list) && texts.some((xml) => xml?.includes(`<w:numId w:val="${use}"`)),
  );
}

function inUsualForm(bytes: Uint8Array<ArrayBuffer>): Uint8Array {
  try {
    return toUsualForm(bytes);
  } catch {
    // The editor reports the damage.
    return bytes;
  }
}

/** Pasted links get this style. */
export function ensureHyperlinkStyle(bytes: Uint8Array): Uint8Array {
  return repair(bytes, 'Hyperlink 样式', STYLES, (xml) =>
    hasHyperlinkStyle(xml) ? xml : xml.replace('</w:styles>', `${HYPERLINK_STYLE}$&`),
  );
}

export function ensurePageFieldSeparates(bytes: Uint8Array): Uint8Array {
  return repair(bytes, 'PAGE ', PAGE_PARTS, separatePageFields);
}

/**
 * The editor empties a placeholder whose document property is empty, unless the content control names the building
 * block that the placeholder comes from.
 */
function namePlaceholders(bytes: Uint8Array): Uint8Array {
  return repair(bytes, undefined, CONTROL_PARTS, (xml) =>
    xml.replace(/<w:sdtPr>.*?<\/w:sdtPr>/gs, (control) => {
      if (!control.includes('<w:dataBinding ') || control.includes('<w:docPart ')) return control;
      if (!/<w:showingPlcHdr(?: w:val="(?:1|true|on)")? ?\/>/.test(control)) return control;
      return control.replace(/<w:(?:temporary|showingPlcHdr)\b/, `${PLACEHOLDER_NAME}$&`);
    }),
  );
}

const ANNOTATED_RUN =
  /<w:r(?:\s[^>]*)?>(?:<w:rPr>(?:(?!<\/w:rPr>).)*<\/w:rPr>)?<w:ruby>(?:(?!<\/w:ruby>).)*?<w:rubyBase>((?:(?!<\/w:ruby>).)*)<\/w:rubyBase>\s*<\/w:ruby><\/w:r>/gs;
const READING = 'with reading ';
const READING_CONTROL = new RegExp(
  `<w:sdt><w:sdtPr>(?:(?!</w:sdtPr>).)*<w:tag w:val="${READING}([^"]*)"(?:(?!</w:sdtPr>).)*</w:sdtPr>.*?</w:sdt>`,
  'gs',
);

/** The editor would leave out characters with pinyin or furigana. It gets the characters alone, and locked. */
function showReadings(bytes: Uint8Array): Uint8Array {
  return repair(bytes, undefined, CONTROL_PARTS, (xml) =>
    xml.replace(ANNOTATED_RUN, (run, characters: string) => {
      const tag = `<w:tag w:val="${READING}${encodeURIComponent(run)}"/>`;
      return `<w:sdt><w:sdtPr>${tag}<w:lock w:val="contentLocked"/></w:sdtPr><w:sdtContent>${characters}</w:sdtContent></w:sdt>`;
    }),
  );
}

function restoreReadings(xml: string): string {
  return xml.replace(READING_CONTROL, (_, run: string) => decodeURIComponent(run));
}

/** The editor ignores typing over an example text of several paragraphs if the first letter is to remove its control. */
function keepControls(bytes: Uint8Array): Uint8Array {
  return repair(bytes, undefined, CONTROL_PARTS, (xml) => xml.replaceAll(TEMPORARY, KEPT_TEMPORARY));
}

/** The editor refuses a file with this compatibility hint, which only names attributes for old programs to keep. */
function dropPreserveHints(bytes: Uint8Array): Uint8Array {
  return repair(bytes, undefined, /^word\/\w+\.xml$/, (xml) =>
    xml.replace(/<\w[^>]*>/, (root) => root.replace(/\s\w+:PreserveAttributes="[^"]*"/, '')),
  );
}

/** The editor unpacks its copy at once, so compressing that would only block the window. */
function repair(
  bytes: Uint8Array,
  title: string | undefined,
  names: RegExp,
  edit: (xml: string) => string,
  level: 0 | 6 = 0,
): Uint8Array {
  try {
    const archive = new EditableArchive(bytes);
    let isChanged = false;
    for (const name of archive.names.filter((part) => names.test(part))) {
      const xml = archive.read(name)!;
      const edited = edit(xml);
      if (edited === xml) continue;
      archive.write(name, edited);
      isChanged = true;
    }
    return isChanged ? archive.toBytes(level) : bytes;
  } catch (error) {
    if (title) console.warn(`[word-editor] ${title}预处理失败，退回原始字节:`, (error as Error).message);
    return bytes;
  }
}

/** Chinese editions of Word give the style an id such as "a3". A second style of that name would clash with it. */
function hasHyperlinkStyle(styles: string): boolean {
  return /w:styleId="Hyperlink"|<w:style\s[^>]*>\s*<w:name w:val="Hyperlink"/i.test(styles);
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
