import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { wordDocument } from '../support/office.ts';

const OOXML = 'http://schemas.openxmlformats.org';
const RELATIONS = `${OOXML}/officeDocument/2006/relationships`;
const NAMESPACES = `xmlns:w="${OOXML}/wordprocessingml/2006/main" xmlns:r="${RELATIONS}"`;

export const paragraph = (text: string, properties = '') =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;

/** A paragraph with an exponent, a formula, the mark of a note, and a name that is locked. */
export function research(): string {
  const run = (text: string, properties = '') =>
    `<w:r><w:rPr>${properties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const raised = '<w:vertAlign w:val="superscript"/>';
  return `<w:p>${run('浓度是 10')}${run('-5', raised)}${run(' mol，符合 ')}
    <m:oMath xmlns:m="${OOXML}/officeDocument/2006/math"><m:r><m:t>E=mc</m:t></m:r></m:oMath>${run('，见文献')}
    <w:r><w:rPr>${raised}</w:rPr><w:footnoteReference w:id="2"/></w:r>${run('。作者')}
    <w:sdt><w:sdtPr><w:id w:val="7"/><w:lock w:val="sdtContentLocked"/></w:sdtPr><w:sdtContent>${run('王芳')}</w:sdtContent></w:sdt>
    ${run('撰写')}</w:p>`;
}

export const numbered = (text: string) => paragraph(text, '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>');

export const locked = (text: string) =>
  `<w:sdt><w:sdtPr><w:id w:val="1"/><w:lock w:val="contentLocked"/></w:sdtPr>
  <w:sdtContent>${paragraph(text)}</w:sdtContent></w:sdt>`;

/** A text that says what to write in its place. */
export const example = (...lines: string[]) =>
  `<w:sdt><w:sdtPr><w:id w:val="2"/><w:placeholder><w:docPart w:val="a"/></w:placeholder><w:temporary/>
  <w:showingPlcHdr/></w:sdtPr><w:sdtContent>${lines.map((line) => paragraph(line)).join('')}</w:sdtContent></w:sdt>`;

/** A clause in which the other side has replaced a number. */
export function trackedClause(before: string, deleted: string, inserted: string, after: string): string {
  const run = (text: string, name = 't') => `<w:r><w:${name} xml:space="preserve">${text}</w:${name}></w:r>`;
  return `<w:p>${run(before)}<w:del w:id="1" w:author="a">${run(deleted, 'delText')}</w:del>
    <w:ins w:id="2" w:author="a">${run(inserted)}</w:ins>${run(after)}</w:p>`;
}

export const link = (text: string) =>
  `<w:p><w:hyperlink w:anchor="a"><w:r><w:t>${text}</w:t></w:r></w:hyperlink></w:p>`;

export function table(rows: string[][]): string {
  const columns = rows[0]!.map(() => '<w:gridCol w:w="2400"/>').join('');
  const cells = (row: string[]) => row.map((text) => `<w:tc>${paragraph(text)}</w:tc>`).join('');
  return `<w:tbl><w:tblPr/><w:tblGrid>${columns}</w:tblGrid>${rows.map((row) => `<w:tr>${cells(row)}</w:tr>`).join('')}</w:tbl>`;
}

/** A box that is one line high. */
export function textBox(...lines: string[]): string {
  const shape = 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape';
  const size = 'cx="2000000" cy="300000"';
  return `<w:p><w:r><w:drawing><wp:anchor xmlns:wp="${OOXML}/drawingml/2006/wordprocessingDrawing" simplePos="0"
    relativeHeight="1" behindDoc="0" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/>
    <wp:positionH relativeFrom="column"><wp:posOffset>0</wp:posOffset></wp:positionH>
    <wp:positionV relativeFrom="paragraph"><wp:posOffset>400000</wp:posOffset></wp:positionV>
    <wp:extent ${size}/><wp:wrapNone/><wp:docPr id="1" name="box"/><a:graphic xmlns:a="${OOXML}/drawingml/2006/main">
    <a:graphicData uri="${shape}"><wps:wsp xmlns:wps="${shape}"><wps:cNvSpPr txBox="1"/>
    <wps:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"/></wps:spPr>
    <wps:txbx><w:txbxContent>${lines.map((line) => paragraph(line)).join('')}</w:txbxContent></wps:txbx><wps:bodyPr/>
    </wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r></w:p>`;
}

/** A document with these blocks, a numbered list style, and a header that says "内部资料". */
export function richDocument(...blocks: string[]): Uint8Array {
  const parts = unzipSync(wordDocument([]));
  const extras = { header: 'header1.xml', numbering: 'numbering.xml', settings: 'settings.xml' };
  const each = (write: (kind: string, file: string) => string) =>
    Object.entries(extras)
      .map(([kind, file]) => write(kind, file))
      .join('');
  const append = (name: string, xml: string) => strFromU8(parts[name]!).replace(/<\/\w+>$/, `${xml}$&`);
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml';
  const texts = {
    '[Content_Types].xml': append(
      '[Content_Types].xml',
      each((kind, file) => `<Override PartName="/word/${file}" ContentType="${type}.${kind}+xml"/>`),
    ),
    'word/_rels/document.xml.rels': append(
      'word/_rels/document.xml.rels',
      each((kind, file) => `<Relationship Id="${kind}" Type="${RELATIONS}/${kind}" Target="${file}"/>`),
    ),
    'word/header1.xml': `<w:hdr ${NAMESPACES}>${paragraph('内部资料')}</w:hdr>`,
    'word/numbering.xml': `<w:numbering ${NAMESPACES}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0">
      <w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/>
      <w:pPr><w:ind w:left="420" w:hanging="420"/></w:pPr></w:lvl></w:abstractNum>
      <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    'word/settings.xml': `<w:settings ${NAMESPACES}/>`,
    'word/document.xml': `<w:document ${NAMESPACES}><w:body>${blocks.join('')}
      <w:sectPr><w:headerReference w:type="default" r:id="header"/></w:sectPr></w:body></w:document>`,
  };
  for (const [name, xml] of Object.entries(texts)) parts[name] = strToU8(xml);
  return zipSync(parts);
}

export function withSettings(file: Uint8Array, settings: string): Uint8Array {
  const xml = `<w:settings ${NAMESPACES}>${settings}</w:settings>`;
  return zipSync({ ...unzipSync(file), 'word/settings.xml': strToU8(xml) });
}

export const partOf = (file: Uint8Array, name = 'word/document.xml') => strFromU8(unzipSync(file)[name]!);
export const textOf = (file: Uint8Array, name?: string) => partOf(file, name).replace(/<[^>]*>|\s/g, '');

/** The editor in the front tab. */
export const wordPane = (page: Page) => page.locator('[data-plugin="word-editor"]:not([inert])');
