import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it';

/** Parses math as models write it: inline `$a$`, `\(a\)` and `$$a$$`, and blocks in `$$` … `$$` or `\[` … `\]`. */
export function mathSyntax(markdown: MarkdownIt): void {
  markdown.block.ruler.after('fence', 'math_block', readFormulaBlock, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  });
  markdown.inline.ruler.before('escape', 'math_inline', readFormula);
}

/** The `info` of a formula block whose closing delimiter hasn't arrived yet. */
export const UNFINISHED = 'unfinished';

const BLOCK_MARKS: Record<string, string> = { $$: '$$', '\\[': '\\]' };

function readFormulaBlock(state: StateBlock, firstLine: number, endLine: number, silent: boolean): boolean {
  const lineText = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]);
  const opening = lineText(firstLine);
  const closingMark = BLOCK_MARKS[opening.slice(0, 2)];
  if (!closingMark || state.sCount[firstLine]! - state.blkIndent >= 4) return false;

  const formula: string[] = [];
  let info = UNFINISHED;
  let rest = '';
  let line = firstLine;
  for (let text = opening.slice(2); ; text = lineText(line)) {
    const end = text.indexOf(closingMark);
    line += 1;
    if (end >= 0) {
      formula.push(text.slice(0, end));
      info = '';
      rest = text.slice(end + 2).trim();
      break;
    }
    formula.push(text);
    if (line >= endLine || (!state.isEmpty(line) && state.sCount[line]! < state.blkIndent)) break;
    // A formula may contain blank lines only if its opening delimiter is on a line of its own, like a fence.
    if (state.isEmpty(line) && opening.length > 2) return false;
  }
  // Text such as "\[注] …" that is never closed is a paragraph.
  const mayStillClose = state.env.isGrowing && line >= state.lineMax;
  if (info === UNFINISHED && opening.length > 2 && !mayStillClose) return false;
  // A one-line formula followed by text is inline math in a paragraph.
  if (rest && line === firstLine + 1) return false;
  if (silent) return true;

  const map: [number, number] = [firstLine, line];
  state.line = line;
  Object.assign(state.push('math_block', 'math', 0), { content: formula.join('\n').trim(), info, map, block: true });
  if (rest) {
    Object.assign(state.push('paragraph_open', 'p', 1), { map });
    Object.assign(state.push('inline', '', 0), { content: rest, map, children: [] });
    state.push('paragraph_close', 'p', -1);
  }
  return true;
}

/**
 * To exclude prices, cell references and shell variables: no space inside the two `$`, and no Latin letter or digit
 * outside them.
 */
const FORMULA = /\$\$([^$]+)\$\$|\\\((.+?)\\\)|(?<![a-z\d])\$(?!\s)((?:[^$\\，。；、]|\\.)+)(?<!\s)\$(?![a-z\d])/isy;

function readFormula(state: StateInline, silent: boolean): boolean {
  FORMULA.lastIndex = state.pos;
  const match = FORMULA.exec(state.src);
  if (!match || FORMULA.lastIndex > state.posMax) return false;
  if (!silent) state.push('math_inline', 'math', 0).content = (match[1] ?? match[2] ?? match[3])!.trim();
  state.pos = FORMULA.lastIndex;
  return true;
}
