import { expect, test } from 'vitest';
import { buildNodes, type MarkdownNode } from './markdown-nodes.ts';
import { markdown } from './syntax.ts';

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
  ['[a](javascript:alert)', '<reference:a>(javascript:alert)'],
  ['一\n二', '一<softbreak:>二'],
])('%s', (text, expected) => {
  const [paragraph] = buildNodes(markdown.parse(text, {}));
  expect(outline(paragraph!.children)).toBe(expected);
});
