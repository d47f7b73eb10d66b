import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { prepareDocument } from './repairs.ts';

const zip = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [`word/${name}.xml`, strToU8(xml)])));
function prepared(parts: Record<string, string>): Record<string, string> {
  const entries = Object.entries(unzipSync(prepareDocument(zip(parts))));
  return Object.fromEntries(entries.map(([name, data]) => [name.slice(5, -4), strFromU8(data)]));
}

const link = (run: string) => `<w:hyperlink r:id="1"><w:r>${run}<w:t>a</w:t></w:r></w:hyperlink>`;
const style = (id: string) => `<w:rStyle w:val="${id}"/>`;
const mark = (type: string) => `<w:fldChar w:fldCharType="${type}"/>`;
const field = (code: string, rest = '') => `${mark('begin')}<w:instrText>${code}</w:instrText>${rest}${mark('end')}`;

test.each([
  ['', `<w:rPr>${style('Hyperlink')}</w:rPr>`],
  ['<w:rPr/>', `<w:rPr>${style('Hyperlink')}</w:rPr>`],
  ['<w:rPr><w:b/></w:rPr>', `<w:rPr>${style('Hyperlink')}<w:b/></w:rPr>`],
  [`<w:rPr>${style('Code')}</w:rPr>`, `<w:rPr>${style('Code')}</w:rPr>`],
])('a link run with the properties "%s" has exactly one style', (before, after) => {
  const outside = '<w:hyperlink r:id="2"/><w:r><w:t>b</w:t></w:r>';
  expect(prepared({ document: outside + link(before) }).document).toBe(outside + link(after));
});

test('the link style is added only if no style has its name', () => {
  expect(prepared({ styles: '<w:styles></w:styles>' }).styles).toContain('w:styleId="Hyperlink"');
  const styles =
    '<w:styles><w:style w:type="character" w:styleId="a3"><w:name w:val="Hyperlink"/></w:style></w:styles>';
  expect(prepared({ styles, document: link('') })).toEqual({ styles, document: link(`<w:rPr>${style('a3')}</w:rPr>`) });
});

test('only bare PAGE fields in the body, headers and footers get a separator', () => {
  const [bare, whole] = [field(' PAGE '), field(' PAGE ', mark('separate'))];
  const others = field('PAGEREF a') + field('NUMPAGES') + whole;
  expect(prepared({ header2: bare, footer: field('IF', bare), headerA: bare, document: others })).toEqual({
    header2: whole,
    footer: field('IF', whole),
    headerA: bare,
    document: others,
  });
});

test('a hint that the editor refuses is dropped', () => {
  expect(prepared({ document: '<w:document ve:PreserveAttributes="mv:*"/>' }).document).toBe('<w:document/>');
});

test('a file that needs no repair is passed on as it is', () => {
  const bytes = zip({ document: '<w:document/>', styles: '<w:styles/>' });
  expect(prepareDocument(bytes)).toBe(bytes);
});
