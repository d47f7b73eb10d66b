import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { makeSafeCopy } from './safe-copy.ts';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/** Returns what the copy of a document with this part holds in its place. */
async function copyOf(part: string | Uint8Array): Promise<string> {
  const bytes = typeof part === 'string' ? strToU8(part) : part;
  const copy = unzipSync(await makeSafeCopy(zipSync({ 'word/any.name': bytes })));
  return strFromU8(copy['word/any.name']!).replace(DECLARATION, '');
}

const field = (...pieces: string[]) =>
  `<w:p><w:fldChar w:fldCharType="begin"/>${pieces
    .map((piece) => (piece.startsWith('<') ? piece : `<w:instrText>${piece}</w:instrText>`))
    .join('')}<w:fldChar w:fldCharType="separate"/><w:t>stored</w:t><w:fldChar w:fldCharType="end"/></w:p>`;

const relationship = (type: string, target: string, mode = ' TargetMode="External"') =>
  `<Relationship Type="x/${type}" Target="${target}"${mode}/>`;

test.each([
  ['a link', relationship('hyperlink', 'https://a'), relationship('hyperlink', 'NULL')],
  ['a part', relationship('styles', 'styles.xml', ''), relationship('styles', 'styles.xml', '')],
  ['a template', relationship('attachedTemplate', '\\\\host\\a'), relationship('attachedTemplate', 'NULL')],
  ['a picture', relationship('image', 'http://host'), relationship('image', 'NULL')],
  ['an object', relationship('oleObject', '//host/a', ''), relationship('oleObject', 'NULL', '')],
  ['a hidden mode', relationship('frame', 'a', ' TargetMode="&#69;xternal"'), relationship('frame', 'NULL')],
  ['a page number', field(' PA', 'GE '), field(' PAGE ', '')],
  ['a cross-reference', field(' REF a '), field(' ADDIN ')],
  ['a linked picture', field(' INCLUDE', 'PICTURE "http://host"'), field(' ADDIN ', '')],
  ['a linked file', field('<!--PAGE-->', ' LINK Excel "\\\\host\\a" \\a'), field(' ADDIN ')],
  [
    'a hidden field',
    field('<x:instrText> EQ </x:instrText>', 'DDE cmd'),
    field('<x:instrText> EQ DDE cmd</x:instrText>', ''),
  ],
  ['a field in a field', field(' IF 1 = 1 ', field('DDEAUTO cmd')), field(' IF 1 = 1 ', field(' ADDIN '))],
  ['a simple field', '<w:fldSimple w:instr="INCLUDETEXT a"/>', '<w:fldSimple w:instr=" ADDIN "/>'],
  ['an old picture', '<v:imagedata src="http://host" r:id="rId1"/>', '<v:imagedata src="" r:id="rId1"/>'],
  ['a control', '<w:object><v:shape/><w:control r:id="rId1"/></w:object>', '<w:object><v:shape/></w:object>'],
  ['a form letter', '<w:a><w:mailMerge><w:query w:val="a"/>b</w:mailMerge></w:a>', '<w:a></w:a>'],
  ['a text', '<w:t> src="http://a" &lt;b&gt; <![CDATA[<]]></w:t>', '<w:t> src="http://a" &lt;b&gt; &lt;</w:t>'],
])('an office program gets no address that it would request itself: %s', async (_, xml, expected) => {
  expect(await copyOf(xml)).toBe(expected);
});

test('the copy is checked in every encoding, and in embedded packages', async () => {
  const picture = relationship('image', 'http://host');
  expect(await copyOf(new Uint8Array(Buffer.from(`\ufeff${picture}`, 'utf16le')))).toBe(relationship('image', 'NULL'));
  const embedded = zipSync({ 'a.rels': strToU8(picture) });
  const nested = zipSync({ 'a.pptx': embedded });
  const copy = unzipSync(await makeSafeCopy(zipSync({ 'b.docx': embedded, 'c.pptx': nested })));
  expect(strFromU8(unzipSync(copy['b.docx']!)['a.rels']!)).toContain('Target="NULL"');
  expect(copy['c.pptx']).toEqual(new Uint8Array());
});

test.each([
  ['a picture', [0x89, 0x50]],
  ['a font', [0x3c, 0x45, 0x01, 0x00]],
  ['the settings of a printer', [0x02, 0x00, 0x3c, 0x01]],
])('what is no XML stays as it is: %s', async (_, bytes) => {
  const copy = unzipSync(await makeSafeCopy(zipSync({ a: Uint8Array.from(bytes) })));
  expect([...copy.a!]).toEqual(bytes);
});

test.each([
  ['an inserted document', '<w:altChunk r:id="a"/>'],
  ['an entity', '<!DOCTYPE a [<!ENTITY b "http://host">]><a>&b;</a>'],
  ['another encoding', new Uint8Array(Buffer.from('<a/>', 'utf16le'))],
])('a document that cannot be checked gets no copy: %s', async (_, part) => {
  await expect(copyOf(part)).rejects.toThrow();
});
