import type { StructTreeNode } from 'pdfjs-dist/types/src/display/api.d.ts';
import { expect, test } from 'vitest';
import type { TextPiece } from './page-text.ts';
import { structuredText } from './structured-text.ts';

const pieces: TextPiece[] = [];

/** Adds the lines of a text to the page, the first of them at `left`. */
function text(left: number, ...lines: string[]) {
  const id = `mark ${pieces.length}`;
  for (const [index, line] of lines.entries()) {
    const item = {
      str: line,
      transform: [10, 0, 0, 10, left, 0],
      width: line.length * 10,
    } as unknown as TextPiece['item'];
    pieces.push({ item, text: line, mark: id, isLineEnd: index < lines.length - 1, isDecoration: false });
  }
  return { type: 'content', id };
}
const node = (role: string, ...children: (StructTreeNode | ReturnType<typeof text>)[]) => ({ role, children });
const row = (...cells: [left: number, ...lines: string[]][]) =>
  node('TR', ...cells.map((cell) => (cell.length > 1 ? node('TD', node('P', text(...cell))) : node('TD'))));

const header = { text: '内部资料', item: {}, isLineEnd: true, isDecoration: true } as TextPiece;
const page = node(
  'Document',
  node(
    'P',
    text(0, '框架协', '议于 2027 年签订，see the', 'annex'),
    node('Note', text(0, '注：见附件')),
    // So does a printed web page mark each change of the font.
    node('NonStruct', text(90, '。')),
  ),
  node('L', node('LI', node('Lbl', text(0, '7.')), node('LBody', node('P', text(20, '保密'))))),
  node(
    'Table',
    row([0, '类别'], [100, '型号'], [200, '价格']),
    row([0, '检测仪'], [100, 'X-', '200'], [200, '108,000']),
    // The cell at its left reaches over two rows.
    row([100, 'X-300'], [200, '129,500']),
    row([0, '赠品'], [100], [200, '面议']),
  ),
);
const texts = pieces.slice();

test('a page is copied by its paragraphs, lists and tables, without its header', () => {
  expect(structuredText(page, [header, ...texts])?.split('\n')).toEqual([
    '框架协议于 2027 年签订，see the annex。',
    '注：见附件',
    '7. 保密',
    '类别\t型号\t价格',
    '检测仪\tX-200\t108,000',
    '\tX-300\t129,500',
    '赠品\t\t面议',
  ]);
});

test('one cell is copied without tabs', () => {
  expect(
    structuredText(
      page,
      texts.filter((piece) => piece.text === '129,500'),
    ),
  ).toBe('129,500');
});

test('a structure that lacks some of the text, or all that is selected, is not used', () => {
  expect(structuredText(page, [...texts, { ...texts[0]!, mark: undefined }])).toBeUndefined();
  expect(structuredText(page, [header])).toBeUndefined();
});
