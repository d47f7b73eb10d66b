import { spawnSync } from 'node:child_process';
import { strToU8, zipSync } from 'fflate';

/** Returns the reason to skip a test that needs LibreOffice, if there is one. */
export function whyNoLibreOffice(): string | undefined {
  if (process.platform === 'linux' && spawnSync('sh', ['-c', 'command -v soffice']).status === 0) return undefined;
  const reason = 'needs LibreOffice (soffice) on Linux';
  if (process.env.ZARN_REQUIRE_PROGRAMS) throw new Error(`This test ${reason}`);
  return reason;
}

const OOXML = 'http://schemas.openxmlformats.org';
const RELATIONS = `${OOXML}/officeDocument/2006/relationships`;

/** A Word document with these paragraphs and, optionally, a picture that is linked instead of embedded. */
export function wordDocument(paragraphs: string[], pictureUrl?: string): Uint8Array {
  const relationships = (items: string) =>
    `<Relationships xmlns="${OOXML}/package/2006/relationships">${items}</Relationships>`;
  const picture = `<w:p><w:r><w:drawing><wp:inline xmlns:wp="${OOXML}/drawingml/2006/wordprocessingDrawing">
    <wp:extent cx="914400" cy="914400"/><wp:docPr id="1" name="a"/><a:graphic xmlns:a="${OOXML}/drawingml/2006/main">
    <a:graphicData uri="${OOXML}/drawingml/2006/picture"><pic:pic xmlns:pic="${OOXML}/drawingml/2006/picture">
    <pic:nvPicPr><pic:cNvPr id="1" name="a"/><pic:cNvPicPr/></pic:nvPicPr>
    <pic:blipFill><a:blip xmlns:r="${RELATIONS}" r:link="p"/></pic:blipFill><pic:spPr/>
    </pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`;
  const body = paragraphs.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join('');
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${OOXML}/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Override PartName="/word/document.xml"
        ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': relationships(
      `<Relationship Id="d" Type="${RELATIONS}/officeDocument" Target="word/document.xml"/>`,
    ),
    'word/_rels/document.xml.rels': relationships(
      pictureUrl ? `<Relationship Id="p" Type="${RELATIONS}/image" Target="${pictureUrl}" TargetMode="External"/>` : '',
    ),
    'word/document.xml': `<w:document xmlns:w="${OOXML}/wordprocessingml/2006/main">
      <w:body>${body}${pictureUrl ? picture : ''}</w:body></w:document>`,
  };
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
}
