import type { PDFPageProxy } from 'pdfjs-dist';
import { expect, test } from 'vitest';
import { joinPieces, readPageText } from './page-text.ts';

/** A page without tags. Each piece of its text has a place, a width and a font. */
function pageOf(pieces: [str: string, left: number, width: number, font?: string][]): PDFPageProxy {
  const fonts: Record<string, string> = { bullets: 'ABCDEF+SymbolMT', ticks: 'ABCDEF+Wingdings-Regular' };
  const page = {
    getTextContent: async () => ({
      items: pieces.map(([str, left, width, fontName = 'text']) => ({
        str,
        width,
        fontName,
        dir: 'ltr',
        hasEOL: false,
        transform: [10, 0, 0, 10, left, 0],
      })),
    }),
    getOperatorList: async () => ({}),
    commonObjs: { has: (name: string) => name in fonts, get: (name: string) => ({ name: fonts[name] }) },
  };
  return page as unknown as PDFPageProxy;
}

const copied = async (page: PDFPageProxy) => joinPieces(page, await readPageText(page));

test('a sign that comes from another font stays in its place', async () => {
  const page = pageOf([
    ['−', 30, 5],
    ['用于', 0, 20],
    [' ', 20, 10],
    ['20', 35, 10],
  ]);
  expect(await copied(page)).toBe('用于 −20');
});

test('the space that is only set between Chinese letters and digits is not copied, and a blank is', async () => {
  const page = pageOf([
    ['截至', 0, 20],
    [' ', 20, 2.1],
    ['2026', 22, 20],
    [' ', 42, 2.5],
    ['年', 45, 10],
  ]);
  expect(await copied(page)).toBe('截至2026 年');
});

test('bullets and ticks are copied as signs that other fonts have', async () => {
  const page = pageOf([
    ['\uf0b7', 0, 5, 'bullets'],
    ['含税', 5, 20],
    ['\uf0fe', 25, 10, 'ticks'],
    ['\uf0fe', 35, 10],
  ]);
  expect(await copied(page)).toBe('•含税☑\uf0fe');
});

test('letters that a printed web page has as radicals are copied as letters', async () => {
  expect(await copied(pageOf([['\u2f29\u2f5f: \u2ec5\u2ecb见\u2e85', 0, 50]]))).toBe('小玉: 见车见\u2e85');
});
