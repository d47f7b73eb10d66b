/*
 * Tells whether a test that needs LibreOffice can run on this machine, and builds small Word files
 * from paragraphs of text.
 */
import { spawnSync } from 'node:child_process';
import { packWordFile } from '../../dev/agent/office-files.ts';

/** Returns the reason to skip a test that needs LibreOffice, if there is one. */
export function whyNoLibreOffice(): string | undefined {
  if (process.platform === 'linux' && spawnSync('sh', ['-c', 'command -v soffice']).status === 0) return undefined;
  const reason = 'needs LibreOffice (soffice) on Linux';
  // Any non-empty value turns the skip into a failure, so a machine that must have the programs
  // can't pass by skipping.
  if (process.env.ZARN_REQUIRE_PROGRAMS) throw new Error(`This test ${reason}`);
  return reason;
}

const OOXML = 'http://schemas.openxmlformats.org';
const RELATIONS = `${OOXML}/officeDocument/2006/relationships`;

/** A Word document with these paragraphs and, optionally, a picture that is linked instead of embedded. */
export function wordDocument(paragraphs: string[], pictureUrl?: string): Uint8Array {
  // The picture carries no image data: `r:link` names the relationship with the id `p` below,
  // whose external target is `pictureUrl`. The two ids must match.
  const picture = `<w:p><w:r><w:drawing><wp:inline xmlns:wp="${OOXML}/drawingml/2006/wordprocessingDrawing">
    <wp:extent cx="914400" cy="914400"/><wp:docPr id="1" name="a"/><a:graphic xmlns:a="${OOXML}/drawingml/2006/main">
    <a:graphicData uri="${OOXML}/drawingml/2006/picture"><pic:pic xmlns:pic="${OOXML}/drawingml/2006/picture">
    <pic:nvPicPr><pic:cNvPr id="1" name="a"/><pic:cNvPicPr/></pic:nvPicPr>
    <pic:blipFill><a:blip xmlns:r="${RELATIONS}" r:link="p"/></pic:blipFill><pic:spPr/>
    </pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`;
  // The text enters the XML as it is, so a paragraph with `&` or `<` must come already escaped.
  const body = paragraphs.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join('');
  return pictureUrl
    ? packWordFile(
        body + picture,
        `<Relationship Id="p" Type="${RELATIONS}/image" Target="${pictureUrl}" TargetMode="External"/>`,
      )
    : packWordFile(body);
}
