/*
 * Checks the repairs made to a Word file before the editor opens it, their removal on saving, and
 * the list of things the editor doesn't draw. Some tests build tiny archives of bare XML parts and
 * compare the parts before and after. Others send a complete file through the real editor host,
 * from `prepareDocument` over opening and saving to the exported XML, because there the outcome
 * depends on what the editor does with the repaired file.
 */
import { createServerAutomationHost } from '@docx-editor.dev/core/automation';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { strictForm } from '#shared/testing/strict-form';
import { packWordFile } from '../../../../../dev/agent/office-files.ts';
import { findUndrawn, finishDocument, prepareDocument } from './repairs.ts';

/**
 * Keys are bare part names, so "styles" becomes "word/styles.xml". Such an archive has no content
 * types or relationships, which is enough for the repairs but isn't a complete document.
 */
const zip = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [`word/${name}.xml`, strToU8(xml)])));
function prepared(parts: Record<string, string>): Record<string, string> {
  const entries = Object.entries(unzipSync(prepareDocument(zip(parts))));
  // Cuts off "word/" (5 characters) and ".xml" (4), so the result has the same keys as the input
  // and can be compared with it directly.
  return Object.fromEntries(entries.map(([name, data]) => [name.slice(5, -4), strFromU8(data)]));
}

const mark = (type: string) => `<w:fldChar w:fldCharType="${type}"/>`;
/**
 * Without `rest` the field has no separator between its instruction and its end, which is the bare
 * form.
 */
const field = (code: string, rest = '') => `${mark('begin')}<w:instrText>${code}</w:instrText>${rest}${mark('end')}`;

test('the link style is added only if no style has its name, and links keep their own format', () => {
  const document = '<w:hyperlink r:id="1"><w:r><w:t>a</w:t></w:r></w:hyperlink>';
  const added = prepared({ styles: '<w:styles></w:styles>', document });
  // Comparing the whole object also proves that the document part came through unchanged.
  expect(added).toEqual({ styles: expect.stringContaining('w:styleId="Hyperlink"') as string, document });
  const styles =
    '<w:styles><w:style w:type="character" w:styleId="a3"><w:name w:val="Hyperlink"/></w:style></w:styles>';
  // Here the style has the id "a3" and is recognised by its name, so no second one may be added.
  expect(prepared({ styles, document })).toEqual({ styles, document });
});

test('only bare PAGE fields in the body, headers and footers get a separator', () => {
  // `whole` is both an input that must stay as it is and the expected result for `bare`.
  const [bare, whole] = [field(' PAGE '), field(' PAGE ', mark('separate'))];
  const others = field('PAGEREF a') + field('NUMPAGES') + whole;
  // The field nested in IF shows that instructions are tracked per level. "headerA" has no number
  // where the part names have one, so it is left alone. PAGEREF and NUMPAGES lack a separator too,
  // but neither is the word PAGE by itself.
  expect(prepared({ header2: bare, footer: field('IF', bare), headerA: bare, document: others })).toEqual({
    header2: whole,
    footer: field('IF', whole),
    headerA: bare,
    document: others,
  });
});

test('a hint that the editor refuses is dropped', () => {
  // The space before the attribute has to go as well, or the result would be "<w:document />".
  expect(prepared({ document: '<w:document ve:PreserveAttributes="mv:*"/>' }).document).toBe('<w:document/>');
});

test('a file that needs no repair is passed on as it is', () => {
  const bytes = zip({ document: '<w:document/>', styles: '<w:styles/>' });
  // `toBe` demands the same array, not an equal one, so an archive that was unpacked and packed
  // again would fail. The self-closing styles element has no end tag at which the link style could
  // be put in.
  expect(prepareDocument(bytes)).toBe(bytes);
});

test('a document saved as "Strict Open XML" can be edited', () => {
  const opened = createServerAutomationHost(
    prepareDocument(strictForm(packWordFile('<w:p><w:r><w:t>合同</w:t></w:r></w:p>'))),
  );
  if (!opened.ok) throw new Error(opened.reason);
  const saved = opened.host.save();
  expect(saved.ok && strFromU8(unzipSync(saved.bytes)['word/document.xml']!)).toContain('<w:t>合同</w:t>');
});

test('a placeholder stays in the file while the document property that it stands for is empty', () => {
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006';
  const control = (property: string) =>
    `<w:p><w:sdt><w:sdtPr><w:temporary/><w:showingPlcHdr/><w:dataBinding w:prefixMappings="xmlns:p='${office}/extended-properties'"
      w:xpath="/p:Properties[1]/p:${property}[1]" w:storeItemID="{6668398D-A668-4E3E-A5EB-62B293D839F1}"/><w:text/></w:sdtPr>
      <w:sdtContent><w:r><w:t>[${property}]</w:t></w:r></w:sdtContent></w:sdt></w:p>`;
  // The two controls differ only in their property: Company is empty in app.xml, while Manager has
  // a value.
  const parts = unzipSync(packWordFile(control('Company') + control('Manager')));
  // Puts the XML in front of the root's end tag, which has to be the last thing in the part and
  // have no prefix.
  const add = (name: string, xml: string) =>
    (parts[name] = strToU8(strFromU8(parts[name]!).replace(/<\/\w+>$/, `${xml}$&`)));
  add('[Content_Types].xml', '<Default Extension="xml" ContentType="application/xml"/>');
  add('_rels/.rels', `<Relationship Id="p" Type="${office}/relationships/extended-properties" Target="app.xml"/>`);
  parts['app.xml'] = strToU8(
    `<Properties xmlns="${office}/extended-properties"><Company/><Manager>李雷</Manager></Properties>`,
  );

  const opened = createServerAutomationHost(prepareDocument(zipSync(parts)));
  if (!opened.ok) throw new Error(opened.reason);
  const saved = opened.host.save();
  if (!saved.ok) throw new Error(saved.error.message);
  const xml = strFromU8(unzipSync(finishDocument(saved.bytes))['word/document.xml']!);
  // The empty property leaves its placeholder text in place, and the filled one replaces it. Hence
  // just one control is still marked as showing a placeholder.
  expect(xml.match(/(?<=<w:t>)[^<]*/g)).toEqual(['[Company]', '李雷']);
  expect(xml.match(/<w:showingPlcHdr/g)).toHaveLength(1);
  // The building block name that `prepareDocument` adds must not reach the saved file.
  expect(xml).not.toContain('<w:placeholder');
});

test('characters with a reading are text for the editor, and keep it in the saved file', () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  // The bold format and the language belong to the expected text, so the run has to return
  // character for character, not just with its reading.
  const annotated = `<w:r><w:rPr><w:b/></w:rPr><w:ruby><w:rubyPr><w:lid w:val="ja-JP"/></w:rubyPr><w:rt>${run('とうきょう')}</w:rt><w:rubyBase>${run('東京')}</w:rubyBase></w:ruby></w:r>`;
  const opened = createServerAutomationHost(
    prepareDocument(
      Uint8Array.from(
        packWordFile(
          `<w:p>${run('今日は')}<w:sdt><w:sdtPr><w:alias w:val="地名"/></w:sdtPr><w:sdtContent>${annotated}</w:sdtContent></w:sdt>${run('に行きます')}</w:p>`,
        ),
      ),
    ),
  );
  if (!opened.ok) throw new Error(opened.reason);
  const saved = opened.host.save();
  if (!saved.ok) throw new Error('not saved');
  const xmlOf = (bytes: Uint8Array) => strFromU8(unzipSync(bytes)['word/document.xml']!);
  // With the tags stripped, a reading that was still in the text would stand between the words and
  // break the match.
  expect(xmlOf(saved.bytes).replace(/<[^>]*>/g, '')).toContain('今日は東京に行きます');
  expect(xmlOf(finishDocument(saved.bytes))).toContain(annotated);
});

test('what the editor leaves out or numbers otherwise is named, but only if the text uses it', () => {
  // The one list has the number id 1. With `use` set to 2 the text refers to a list that isn't
  // defined, so the Chinese format is there but unused.
  const withList = (format: string, use = 1) => ({
    document: `<w:numId w:val="${use}"/>`,
    numbering: `<w:abstractNum w:abstractNumId="0"><w:numFmt w:val="${format}"/></w:abstractNum>
      <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
  });
  expect(findUndrawn(zip(withList('chineseCounting')))).toEqual(['部分编号']);
  expect(findUndrawn(zip(withList('chineseCounting', 2)))).toEqual([]);
  expect(findUndrawn(zip(withList('decimal')))).toEqual([]);
  expect(findUndrawn(zip({ document: '<w:altChunk r:id="1"/>' }))).toEqual(['插入的文档']);
  // An EQ field holds its formula in the instruction text, so it is recognised without any formula
  // markup.
  expect(findUndrawn(zip({ document: field(' EQ \\o\\ac(○,7)') }))).toEqual(['部分公式']);
});
