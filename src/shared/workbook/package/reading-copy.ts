// The workbook library reads only files laid out the way it writes them, so it gets a tidied copy.
import { zipSync } from 'fflate';
import { MAX_COLUMNS, columnLabel, decodeCellAddress } from '../address.ts';
import { type WorkbookArchive, readArchiveText } from './archive.ts';
import type { WorkbookOutline } from './outline.ts';

/** Returns a package with only the cells, texts and styles. The nth worksheet has the id n. */
export function stripWorkbookDrawings(archive: WorkbookArchive, outline: WorkbookOutline): Uint8Array {
  const files: Record<string, Uint8Array> = {};
  const add = (path: string, xml: string) => (files[path] = new TextEncoder().encode(xml));
  const copy = (from: string, to: string, tidy = (xml: string) => xml) => {
    const xml = readArchiveText(archive, from);
    if (!xml) return;
    const tidied = tidy(stripRootPrefix(xml));
    const original = archive.read(from)!;
    // A part in plain UTF-8 starts with "<", and need not be encoded again if it is unchanged.
    if (tidied === xml && original[0] === 0x3c) files[to] = original;
    else add(to, tidied);
  };
  const list = (entry: (id: number) => string) => outline.sheets.map((_, index) => entry(index + 1)).join('');

  const sheets = list((id) => `<sheet name="S${id}" sheetId="${id}" r:id="r${id}"/>`);
  add('xl/workbook.xml', `<workbook><sheets>${sheets}</sheets></workbook>`);
  const relationships = list((id) => `<Relationship Id="r${id}" Target="worksheets/sheet${id}.xml"/>`);
  add('xl/_rels/workbook.xml.rels', `<Relationships>${relationships}</Relationships>`);
  add('xl/styles.xml', '<styleSheet><cellXfs/><dxfs/></styleSheet>');
  copy(outline.partPath('styles'), 'xl/styles.xml', tidyStyles);
  copy(outline.partPath('sharedStrings'), 'xl/sharedStrings.xml', dropExtensions);
  for (const [index, { path }] of outline.sheets.entries())
    copy(path, `xl/worksheets/sheet${index + 1}.xml`, (xml) => tidySheet(withSerialDates(xml, outline.date1904)));
  return zipSync(files, { level: 0 });
}

/** Returns the id of a number format from the placeholder that stands for it in the copy. */
export function numberFormatId(placeholder: string | undefined): number {
  return Number(placeholder?.slice(1, -1) ?? 0);
}

function stripRootPrefix(xml: string): string {
  const prefix = /<(?![?!])(?:(\w+):)?/.exec(xml)?.[1];
  return prefix ? xml.replaceAll(`<${prefix}:`, '<').replaceAll(`</${prefix}:`, '</') : xml;
}

/** Removes every element with this name. A lazy regular expression would take quadratic time on unclosed ones. */
function dropElements(xml: string, name: string): string {
  if (!xml.includes(`<${name}`)) return xml;
  const [head = '', ...rest] = xml.split(new RegExp(`<${name}(?=[\\s>/])`));
  const closing = `</${name}>`;
  const after = (piece: string) => {
    const end = piece.lastIndexOf(closing);
    return piece.slice(end < 0 ? piece.indexOf('>') + 1 : end + closing.length);
  };
  return head + rest.map(after).join('');
}

const dropExtensions = (xml: string) => dropElements(xml, 'extLst');

/**
 * Number formats become placeholders, because the library removes their backslashes and turns whatever has a date
 * format into a date, even a text. It also takes `<b val="0"/>` for bold.
 */
function tidyStyles(xml: string): string {
  const ids = new Set(Array.from(xml.matchAll(/numFmtId=["'](\d+)/g), ([, id]) => id));
  const formats = [...ids].map((id) => `<numFmt numFmtId="${id}" formatCode="[${id}]"/>`).join('');
  return dropElements(dropExtensions(xml), 'numFmts')
    .replace(/<styleSheet[^<>]*(?<!\/)>/, `$&<numFmts>${formats}</numFmts>`)
    .replace(/<(?:b|i|strike) val="(?:0|false)" ?\/>| horizontal="general"/g, '');
}

/** Stands for a formula's stored result "" in the copy, which the library would take for a missing result. */
export const EMPTY_RESULT = '\ufdd0';

function markEmptyResults(xml: string): string {
  const empty = /(\st="str"[^<>]*><f(?:[^<>]*\/>|[^<>]*>[^<]*<\/f>))<v(?: ?\/>|><\/v>)/g;
  return xml.replace(empty, `$1<v>${EMPTY_RESULT}</v>`);
}

/** Files in the strict format have dates such as "2024-03-01", of which the library would read only the year. */
function withSerialDates(xml: string, date1904: boolean): string {
  if (!/\st=["']d["']/.test(xml)) return xml;
  return xml.replace(
    /(<c\s[^<>]*?)\st=["']d["']([^<>]*>\s*(?:<f[^<>]*>(?:[^<]*<\/f>)?\s*)?<v>)([^<]+)/g,
    (cell, start: string, end: string, text: string) => {
      const days = Date.parse(text.includes('T') ? text.replace(/Z?$/, 'Z') : text) / 86_400_000;
      return Number.isNaN(days) ? cell : start + end + (days + (date1904 ? 24_107 : 25_569));
    },
  );
}

function tidySheet(xml: string): string {
  // The library decodes these line ends in shared texts only.
  const decoded = xml.replace(/_x000([9AD])_/g, '&#x$1;');
  const clamped = markEmptyResults(dropExtensions(decoded)).replace(/<col\s[^<>]*>/g, (tag) =>
    tag.replace(/\d{5,}(?<=\s(?:min|max)=["']\d+)/g, (index) => String(Math.min(Number(index), MAX_COLUMNS))),
  );
  return withAddresses(clamped);
}

/** A row or cell may leave out its address when it follows the previous one. */
export function withAddresses(xml: string): string {
  if (!/<(?:row|c)(?=[\s>/])(?![^<>]*\sr=)/.test(xml)) return xml;
  let [row, column] = [0, 0];
  return xml.replace(/<(row|c)(?=[\s>/])([^<>]*)>/g, (tag, name: string, attributes: string) => {
    const given = /\sr=["']([^"']*)/.exec(attributes)?.[1];
    if (name === 'row') [row, column] = [given ? Number(given) : row + 1, 0];
    else column = given ? decodeCellAddress(given).column : column + 1;
    return given ? tag : `<${name} r="${name === 'row' ? '' : columnLabel(column)}${row}"${attributes}>`;
  });
}
