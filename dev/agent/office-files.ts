/*
 * Reads text out of Excel workbooks and writes text into Word documents, in both cases by handling
 * the XML parts in the zip archive directly. Reading streams the shared strings first, because
 * cells refer to them by position, and then the first sheet. Writing turns lines into paragraphs
 * and tables, joins their XML and packs it with the few parts that a Word file needs.
 */
import { strToU8, zipSync } from 'fflate';
import { openOfficeArchive, readArchiveText } from '#shared/files/office-archive';
import { streamXml } from '#shared/files/xml-stream';
import { resolveWorkbookSheets } from '#shared/workbook/package/outline';

const OOXML = 'http://schemas.openxmlformats.org';
const RELATIONS = `${OOXML}/officeDocument/2006/relationships`;

/** Returns the filled cells of a workbook's first sheet: a line for each row, with tabs between the values. */
export function readWorkbookText(bytes: Uint8Array): string {
  const archive = openOfficeArchive(bytes);
  const { sheets, partPath } = resolveWorkbookSheets(archive);
  const shared: string[] = [];
  // An entry can consist of several formatted runs, so each `si` starts an empty string and each
  // `t` inside adds to it.
  streamXml(readArchiveText(archive, partPath('sharedStrings')) ?? '<sst/>', {
    open: (name) => void (name === 'si' && shared.push('')),
    close: (name, text) => void (name === 't' && (shared[shared.length - 1] += text)),
  });
  const rows: string[][] = [];
  let isShared = false;
  // A workbook without a readable first sheet gives an empty text.
  streamXml((sheets[0] && readArchiveText(archive, sheets[0].path)) ?? '<worksheet/>', {
    open(name, { t: type }) {
      if (name === 'row') rows.push([]);
      else if (name === 'c') isShared = type === 's';
    },
    close(name, text, parents) {
      // For a cell of type "s", the value is an index: 2 stands for the third shared string. Other
      // values are taken as they are stored, which for a formula is its last result.
      if (name === 'v') rows.at(-1)!.push(isShared ? shared[Number(text)]! : text);
      else if (name === 't' && parents.includes('is')) rows.at(-1)!.push(text);
    },
  });
  return rows.map((row) => row.join('\t')).join('\n');
}

/**
 * "&" has to be replaced first, or the "&" of "&lt;" would be escaped again.
 */
const escape = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

function paragraph(text: string): string {
  const isHeading = text.startsWith('# ');
  // Sizes are in half points, so 36 means 18 points.
  const format = isHeading ? '<w:rPr><w:b/><w:sz w:val="36"/></w:rPr>' : '';
  // Without `xml:space`, Word would drop spaces at the start and end of the text.
  return `<w:p><w:r>${format}<w:t xml:space="preserve">${escape(text.slice(isHeading ? 2 : 0))}</w:t></w:r></w:p>`;
}

function table(rows: string[][]): string {
  const line = (side: string) => `<w:${side} w:val="single" w:sz="4" w:color="BFBFBF"/>`;
  const borders = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map(line).join('');
  // The first row sets the number of grid columns, so `rows` must not be empty.
  const grid = rows[0]!.map(() => '<w:gridCol w:w="2400"/>').join('');
  const cell = (text: string) => `<w:tc><w:tcPr><w:tcW w:w="2400" w:type="dxa"/></w:tcPr>${paragraph(text)}</w:tc>`;
  const body = rows.map((row) => `<w:tr>${row.map(cell).join('')}</w:tr>`).join('');
  return `<w:tbl><w:tblPr><w:tblBorders>${borders}</w:tblBorders></w:tblPr><w:tblGrid>${grid}</w:tblGrid>${body}</w:tbl>`;
}

/**
 * Lengths are in twentieths of a point: 11906 by 16838 is 210 by 297 mm, and 1440 is one inch.
 * This element has to be the last one in the body.
 */
const A4_PAGE = `<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>
  <w:pgMar w:top="1440" w:right="1800" w:bottom="1440" w:left="1800"/></w:sectPr>`;

/** Makes a Word document of these lines. "# " starts a heading, and lines with tabs become a table. */
export function createWordFile(text: string): Uint8Array {
  const blocks: string[] = [];
  let rows: string[][] = [];
  // The added empty line ends a table in the last lines, which would otherwise never be written.
  // It also puts an empty paragraph at the end of the document.
  for (const line of [...text.trimEnd().split('\n'), '']) {
    if (line.includes('\t')) {
      rows.push(line.split('\t'));
      continue;
    }
    if (rows.length > 0) blocks.push(table(rows));
    rows = [];
    blocks.push(paragraph(line));
  }
  return packWordFile(blocks.join('') + A4_PAGE);
}

/**
 * Both arguments are inserted as XML without escaping, so callers escape their text beforehand.
 */
export function packWordFile(body: string, relationship = ''): Uint8Array {
  const relationships = (items: string) =>
    `<Relationships xmlns="${OOXML}/package/2006/relationships">${items}</Relationships>`;
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${OOXML}/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Override PartName="/word/document.xml"
        ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': relationships(
      `<Relationship Id="d" Type="${RELATIONS}/officeDocument" Target="word/document.xml"/>`,
    ),
    'word/_rels/document.xml.rels': relationships(relationship),
    'word/document.xml': `<w:document xmlns:w="${OOXML}/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
}
