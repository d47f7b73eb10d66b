import type { Token } from 'markdown-it';
import { raisedText } from '../lib/raised-text.ts';
import { parseBlocks, parseInline } from './syntax.ts';

/** Without one of these, inline content is read as it is written. Most is, and parsing it takes most of the time. */
const INLINE_MARK = /[\\`*_~[<&$]/;

/** How the page shows the TeX of calculations. Other commands are read as they are written. */
const TEX_SIGNS: Record<string, string> = {
  '\\times': '×',
  '\\div': '÷',
  '\\approx': '≈',
  '\\%': '%',
  '\\,': ' ',
  '{,}': ',',
};

/** Returns a Markdown text as the user reads it: with the numbers of lists, and without marks and addresses. */
export function readableText(source: string): string {
  const { tokens, definitions } = parseBlocks(source);
  const texts = tokens.map(({ type, content, info, markup }) => {
    if (type === 'list_item_open') return info && info + markup;
    if (type === 'math_block') return readableTex(content);
    return type === 'inline' && INLINE_MARK.test(content) ? plainText(parseInline(content, definitions)) : content;
  });
  return texts.filter(Boolean).join('\n');
}

/** Returns inline content without its marks. */
export function plainText(inline: readonly Token[]): string {
  let position: 'sub' | 'sup' | undefined;
  return inline
    .map(({ type, tag, nesting, content, children }) => {
      if (tag === 'sub' || tag === 'sup') position = nesting > 0 ? tag : undefined;
      if (type === 'footnote_mark') return raisedText(content, 'sup');
      if (type === 'softbreak' || type === 'hardbreak') return '\n';
      if (type === 'math_inline') return readableTex(content);
      if (type === 'image') return plainText(children ?? []);
      return position ? raisedText(content, position) : content;
    })
    .join('');
}

function readableTex(tex: string): string {
  return tex.replace(/\\text\{([^{}]*)\}/g, '$1').replace(/\\(?:[a-z]+|.)|\{,\}/gi, (mark) => TEX_SIGNS[mark] ?? mark);
}
