/*
 * Checks the conversion of Strict Open XML on small archives built in memory, each with a
 * relationships part and one XML part. The first test covers names and files that need no change,
 * the second covers measures.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { toUsualForm } from './strict-office.ts';

const STRICT = 'http://purl.oclc.org/ooxml/officeDocument/relationships';
const LINKS = `<Relationship Type="${STRICT}/extendedProperties" Target="docProps/app.xml"/>`;

const partOf = (file: Uint8Array, name = 'part.xml') => strFromU8(unzipSync(file)[name]!);
const fileOf = (xml: string, links = LINKS) =>
  new Uint8Array(zipSync({ '_rels/.rels': strToU8(links), 'part.xml': strToU8(xml) }));

test('a Strict file gets the usual names', () => {
  const usual = toUsualForm(
    fileOf('<w:document xmlns:w="http://purl.oclc.org/ooxml/wordprocessingml/main" w:conformance="strict"/>'),
  );
  expect(partOf(usual)).toBe('<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"/>');
  expect(partOf(usual, '_rels/.rels')).toContain(
    'Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/extended-properties"',
  );
  // toBe compares identity: a file whose relationships aren't Strict comes back as the same
  // object, even with a percentage in it.
  const ordinary = fileOf('<a:lumMod val="50%"/>', '<Relationships/>');
  expect(toUsualForm(ordinary)).toBe(ordinary);
});

// Factors depend on the place: 12.95pt * 20 = 259 twips, but a font size of 10.5pt * 2 = 21 half
// points. Texts that look like measures stay.
test.each([
  ['<w:spacing w:before="12.95pt" w:line="1in"/>', '<w:spacing w:before="259" w:line="1440"/>'],
  ['<w:sz w:val="10.5pt"/>', '<w:sz w:val="21"/>'],
  ['<w:tblW w:w="50%" w:type="pct"/>', '<w:tblW w:w="2500" w:type="pct"/>'],
  ['<w:zoom w:percent="120%"/>', '<w:zoom w:percent="120"/>'],
  ['<a:lumMod val="102.5%"/>', '<a:lumMod val="102500"/>'],
  ['<c:gapWidth val="150%"/>', '<c:gapWidth val="150"/>'],
  ['<c:numFmt formatCode="0%"/>', '<c:numFmt formatCode="0%"/>'],
  ['<w:listItem w:displayText="5%" w:value="5%"/>', '<w:listItem w:displayText="5%" w:value="5%"/>'],
  ['<w:t>="5%"</w:t>', '<w:t>="5%"</w:t>'],
])('%s is %s in the usual form', (strict, usual) => {
  // The wrapper declares a Strict namespace because parts without one are skipped.
  expect(partOf(toUsualForm(fileOf(`<x xmlns:r="${STRICT}">${strict}</x>`)))).toContain(`>${usual}<`);
});
