import { tests as examples } from 'commonmark-spec';
import { expect, test } from 'vitest';
import { buildNodes, type MarkdownNode } from './markdown-nodes.ts';
import { markdown, parseBlocks, parseInline } from './syntax.ts';

/** Serializes nodes as `<type:content>`, and text nodes as plain text. */
function outline(nodes: MarkdownNode[]): string {
  return nodes
    .map(({ type, content, children }) => (type === 'text' ? content : `<${type}:${content}${outline(children)}>`))
    .join('');
}

test.each([
  ['**重点：**后文，**“引”**后', '<strong:重点：>后文，<strong:“引”>后'],
  ['见https://a.example/x?a=1，后面', '见<link:https://a.example/x?a=1>，后面'],
  ['（https://a.example/a_(b)）完', '（<link:https://a.example/a_(b)>）完'],
  ['README.md 和 a@b.com', 'README.md 和 a@b.com'],
  ['从 $5 到 $10，共 $x^2$', '从 $5 到 $10，共 <math_inline:x^2>'],
  ['\\(a+b\\) 与 $$c$$', '<math_inline:a+b> 与 <math_inline:c>'],
  ['<b>x</b>', '<b>x</b>'],
  ['[a](javascript:alert)', '[a](javascript:alert)'],
  ['=SUM($A$1:$B$2)、$A:$A、$HOME/bin:$PATH', '=SUM($A$1:$B$2)、$A:$A、$HOME/bin:$PATH'],
  ['[[1]](https://a.example) [报告 [终稿]](a.md)', '<link:[1]> <link:报告 [终稿]>'],
  ['结论[^1]', '结论<footnote_mark:1>'],
  ['![一张 *图*](a.png)', '<image:一张 图>'],
  ['保存到 C:\\w\\.out\\a.docx 和 D:\\(旧)报告.docx', '保存到 C:\\w\\.out\\a.docx 和 D:\\(旧)报告.docx'],
  ['见 \\\\server\\共享\\.旧\\a.docx', '见 \\\\server\\共享\\.旧\\a.docx'],
  ['\\[注] 未审计', '[注] 未审计'],
  ['一<br>二 `<br>`', '一<hardbreak:>二 <code_inline:<br>>'],
  ['一\n二', '一<softbreak:>二'],
])('%s', (text, expected) => {
  const [, inline] = parseBlocks(text).tokens;
  expect(outline(buildNodes(parseInline(inline!.content, {})))).toBe(expected);
});

const addressOf = (text: string) => {
  const link = parseInline(text, {}).find(({ type }) => type === 'link_open');
  return link && decodeURIComponent(String(link.attrGet('href')));
};

test.each([
  ['[报告](C:\\Users\\wang wu\\报告.docx)', 'C:\\Users\\wang wu\\报告.docx'],
  ['[x](C:\\Users\\w\\.out\\_a (1).docx)，完成', 'C:\\Users\\w\\.out\\_a (1).docx'],
  ['[年度 报告.docx](年度 报告.docx)', '年度 报告.docx'],
  ['[a](x.docx "标题")', 'x.docx'],
  ['[a](第 1 章)', undefined],
])('%s links to %s', (text, href) => {
  expect(addressOf(text)).toBe(href);
});

function toHtml(text: string): string {
  const { tokens, definitions } = parseBlocks(text);
  for (const token of tokens) {
    if (token.type === 'inline') token.children = parseInline(token.content, definitions);
  }
  return markdown.renderer.render(tokens, { ...markdown.options, breaks: false, xhtmlOut: true }, {});
}

test('matches CommonMark, except that bare URLs are links and HTML is text', () => {
  const tabs = (text: string) => text.replaceAll('→', '\t');
  const tight = (html: string) => html.replaceAll('>\n<', '><');
  const knownTag = /<\/?(?:p|h[1-6]|[uo]l|li|blockquote|pre|code|em|strong|a|img|[hb]r)[\s>]/g;
  const hasHtml = ({ markdown: source, html }: (typeof examples)[number]) =>
    html.replace(knownTag, '').includes('<') || source.search(knownTag) >= 0;
  const plain = examples.filter((example) => !hasHtml(example));
  const misses = plain.filter((example) => tight(toHtml(tabs(example.markdown))) !== tight(tabs(example.html)));
  expect(plain.length).toBeGreaterThan(560);
  expect(misses.map((example) => example.markdown.trim())).toEqual([
    '<https://foo.bar/baz bim>',
    '< https://foo.bar >',
    'https://example.com',
  ]);
});
