import { expect, test } from 'vitest';
import { buildNodes, type MarkdownNode } from '#shared/markdown/markdown-nodes';
import { parseBlocks } from '#shared/markdown/syntax';
import { MarkdownReader, type MarkdownText } from './markdown-reader.ts';

function readWhole(text: string): MarkdownText {
  const { tokens, definitions } = parseBlocks(text);
  return { nodes: buildNodes(tokens), definitions };
}

/** Yields the parse result after each chunk. */
function* readInChunks(text: string, length: number): Generator<MarkdownText> {
  const reader = new MarkdownReader();
  for (let end = length; end < text.length + length; end += length)
    yield reader.read(text.slice(0, end), end < text.length);
}

const texts: Record<string, string> = {
  paragraphs: '第一段\n还是第一段\n\n第二段，**粗**和 `码`\n\n\n第三段',
  'headings and rules': '# 一\n正文\n---\n\n***\n标题\n===\n***粗斜***',
  'a fence containing other syntax': '前\n```ts\n- a\n\n# b\n| c |\n\n$$\n```\n后\n\n~~~\n未完',
  'a list with gaps, paragraphs and code':
    '1. 一\n2. 二\n\n   又一段\n\n   ```\n   3. 码\n   ```\n3. 三\n\n10. 十\n\n后文',
  'adjacent lists': '- a\n  - b\n    1. c\n- d\n* e\n\n* f\n* * *\n+ g\n1) h\n1. i',
  tasks: '- [ ] 待办\n- [x] 完成\n  说明\n- [x]不是',
  'a table and what follows it':
    '| 地区 | 额 |\n| --- | ---: |\n| 华东 | 1 |\n| 华南 | 2\n| 西南 |\n> 引\n\n| 无 | 表 |',
  quotes: '> 一\n二\n>\n> - 三\n\n> 四',
  'reference links':
    '见 [季报][1]、[年报] 和 arr[i][j]\n\n- [季报][1]\n\n[1]: https://a.example/q\n  "题"\n[年报]: https://a.example/y\n后文',
  formulas: '设 $x$ 和 \\(y\\)\n$$\na\n+ b\n\n= c\n$$，其中\n\n\\[\nd\n\\]\n$$ e\n- f\n\n$$g$$ 行内',
  footnotes: '结论[^1]\n\n[^1]: 出处\n[^2]: 另一 出处\n\n    - 甲\n    - 乙\n\n        码\n\n后文',
  'CRLF line endings': '一\r\n\r\n- 二\r\n- 三\r\n\r\n四\r\n',
};

test.each(Object.entries(texts))('parses %s the same in chunks as all at once', (_, text) => {
  for (const length of [1, 2, 3, 7]) {
    expect([...readInChunks(text, length)].at(-1)).toEqual(readWhole(text));
  }
});

test('reparses only the tail of the text', () => {
  const text = Object.values(texts).join('\n\n段落\n\n').repeat(3);
  let before: readonly MarkdownNode[] = [];
  for (const { nodes } of readInChunks(text, 5)) {
    // A partial line may still merge with the preceding block, so the last few blocks can change.
    for (const [index, node] of before.slice(0, -8).entries()) expect(nodes[index]).toBe(node);
    before = nodes;
  }
});

test.each([
  ['list', '- 条目\n'.repeat(500), (nodes: readonly MarkdownNode[]) => nodes[0]!.children],
  [
    'table',
    `| 表 |\n| - |\n${'| 行 |\n'.repeat(500)}`,
    (nodes: readonly MarkdownNode[]) => nodes[0]!.children[1]!.children,
  ],
])('keeps the identity of the entries of a long %s', (_, text, entriesOf) => {
  const reader = new MarkdownReader();
  const before = entriesOf(reader.read(text, true).nodes);
  const after = entriesOf(reader.read(`${text}更多`, true).nodes);
  expect(before).toHaveLength(500);
  expect(after.slice(0, 499).every((entry, index) => entry === before[index])).toBe(true);
});

test('starts over when the text is replaced', () => {
  const reader = new MarkdownReader();
  reader.read('- a\n- b\n- c', true);
  expect(reader.read('# 别的', false)).toEqual(readWhole('# 别的'));
});
