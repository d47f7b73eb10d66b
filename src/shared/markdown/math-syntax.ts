import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it';

type RuleBlock = ReturnType<MarkdownIt['block']['ruler']['getRules']>[number];

/** Parses math as models write it: inline `$a$`, `\(a\)` and `$$a$$`, and blocks in `$$` … `$$` or `\[` … `\]`. */
export function mathSyntax(markdown: MarkdownIt): void {
  markdown.block.ruler.after('fence', 'math_block', readFormulaBlock, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  });
  markdown.inline.ruler.before('escape', 'math_inline', readFormula);
  const [readTable] = markdown.block.ruler.getRules('');
  markdown.block.ruler.at('table', keepCells(readTable!), { alt: ['paragraph', 'reference'] });
}

/** The `info` of a formula block whose closing delimiter hasn't arrived yet. */
export const UNFINISHED = 'unfinished';

/**
 * In TeX, "%" begins a comment, which models forget: the result of "\times 100% = 20%" would vanish. Only a line that
 * begins with it is a comment.
 */
export function withPercentSigns(tex: string): string {
  return tex.replace(/^[ \t]*%.*\n|\\[^]|%/gm, (part) => (part === '%' ? '\\%' : part));
}

const BLOCK_MARKS: Record<string, string> = { $$: '$$', '\\[': '\\]' };
const BLOCK_START = /^(?:\$\$|\\\[|\\begin\{((?:equation|align|gather)\*?)\})/;

function readFormulaBlock(state: StateBlock, firstLine: number, endLine: number, silent: boolean): boolean {
  const lineText = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]);
  const opening = lineText(firstLine);
  const [mark, environment] = BLOCK_START.exec(opening) ?? [];
  if (!mark || state.sCount[firstLine]! - state.blkIndent >= 4) return false;

  const closingMark = environment ? `\\end{${environment}}` : BLOCK_MARKS[mark]!;
  const formula: string[] = [];
  let info = UNFINISHED;
  let rest = '';
  let line = firstLine;
  for (let text = opening.slice(mark.length); ; text = lineText(line)) {
    const end = text.indexOf(closingMark);
    line += 1;
    if (end >= 0) {
      formula.push(text.slice(0, end));
      info = '';
      rest = text.slice(end + closingMark.length).trim();
      break;
    }
    formula.push(text);
    if (line >= endLine || (!state.isEmpty(line) && state.sCount[line]! < state.blkIndent)) break;
    // A formula may contain blank lines only if its opening delimiter is on a line of its own, like a fence.
    if (state.isEmpty(line) && opening.length > mark.length) return false;
  }
  // Text such as "\[注] …" that is never closed is a paragraph.
  const mayStillClose = state.env.isGrowing && line >= state.lineMax;
  if (info === UNFINISHED && opening.length > mark.length && !mayStillClose) return false;
  // A one-line formula followed by text is inline math in a paragraph.
  if (rest && line === firstLine + 1) return false;
  if (silent) return true;

  const map: [number, number] = [firstLine, line];
  state.line = line;
  const tex = withPercentSigns(formula.join('\n').trim());
  const content = environment ? `${mark}${tex}${closingMark}` : tex;
  Object.assign(state.push('math_block', 'math', 0), { content, info, map, block: true });
  if (rest) {
    Object.assign(state.push('paragraph_open', 'p', 1), { map });
    Object.assign(state.push('inline', '', 0), { content: rest, map, children: [] });
    state.push('paragraph_close', 'p', -1);
  }
  return true;
}

/**
 * To exclude prices, cell references and shell variables: no space inside the two `$`, and no Latin letter or digit
 * outside them, unless the formula can't be anything else, as in "CO$_2$", "37$^\circ$C" and "$10^{-3}$mol".
 */
const FORMULA = new RegExp(
  [
    /\$\$([^$]+)\$\$/,
    /\\\((.+?)\\\)/,
    /(?<![a-z\d])\$(?!\s|[\d.,]+;)((?:[^$\\，。；、]|\\.)+)(?<!\s)\$(?![a-z\d])/,
    /\$(?=(?:[a-z] ?= ?)?-?[\d.]*(?:\^|\\[a-z])|_(?:\{|\w[$^])|[a-z]\$th\b)((?:[^$\\，。；、\u3400-\u9fff]|\\[^\\])+)(?<!\s)\$/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'isy',
);

function readFormula(state: StateInline, silent: boolean): boolean {
  FORMULA.lastIndex = state.pos;
  const match = FORMULA.exec(state.src);
  if (!match || FORMULA.lastIndex > state.posMax) return false;
  if (!silent) state.push('math_inline', 'math', 0).content = withPercentSigns(match.slice(1).find(Boolean)!.trim());
  state.pos = FORMULA.lastIndex;
  return true;
}

/** What may contain a "|", and the less a bar looks like the end of a cell, the earlier: code, "P(A|B)", "男|女", "|r|". */
const WITH_BAR = [
  new RegExp(`(?<!\`)(\`+)(?!\`).+?(?<!\`)\\1(?!\`)|${FORMULA.source}`, 'gi'),
  /\([^()|]+\|[^()|]+\)/g,
  /\|(?=\S)(?<=\|\s.*\S\|)/g,
  /\|(?:(?!\s)|(?<=\S\|))(?<=\|\s.*\|)(?=.*\s\|)/g,
];

/**
 * The standard ends a table's cell at each "|", also within `$P(A|B)$` and code, and drops what a row has beyond the
 * table's columns. So the rule reads the table with another character in place of such bars, which no text contains.
 */
function keepCells(readTable: RuleBlock): RuleBlock {
  return (state, line, endLine, silent) => {
    const { src, tokens } = state;
    const start = state.bMarks[line]!;
    const underHead =
      line + 1 < endLine && src.slice(state.bMarks[line + 1]! + state.tShift[line + 1]!, state.eMarks[line + 1]);
    if (!underHead || !/^[|:\s-]+$/.test(underHead)) return false;
    // Most lines over a "---" are no table, and reading on for each of them would take minutes in a long text.
    if (!src.slice(start, state.eMarks[line]).includes('|')) return false;
    const end = /\n\s*\n|$/.exec(src.slice(start))!.index + start;
    const columnCount = countCells(underHead);
    const rows = src.slice(start, end).split('\n');
    state.src =
      src.slice(0, start) +
      rows.map((row, index) => keepBars(row, columnCount, index === 0)).join('\n') +
      src.slice(end);
    const firstToken = tokens.length;
    const isTable = readTable(state, line, endLine, silent);
    state.src = src;
    for (const token of tokens.slice(firstToken)) token.content = token.content.replaceAll('\0', '|');
    return isTable;
  };
}

const BAR = /(?<!\\)\|/g;
/** Nobody writes longer ones, and looking for pairs of bars in them would take seconds. */
const LONGEST_ROW = 5000;

function countCells(row: string): number {
  return row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(BAR).length;
}

/** In "收入($) | 成本($)", the bar ends a cell, as the row has no more of them than the table has columns. */
function keepBars(row: string, columnCount: number, isHead: boolean): string {
  let surplus = countCells(row) - columnCount;
  if (surplus <= 0) return row;
  const keep = (part: string) => (surplus > 0 ? part.replace(BAR, () => (surplus--, '\0')) : part);
  const kept = row.length > LONGEST_ROW ? row : WITH_BAR.reduce((text, part) => text.replace(part, keep), row);
  if (isHead) return kept;
  // The last cell gets what is left over.
  let cell = /^\s*\|/.test(kept) ? 0 : 1;
  const end = kept.lastIndexOf(kept.match(/[^\s|]/g)?.at(-1) ?? '|');
  return kept.replace(BAR, (bar, at: number) => (at > end || cell++ < columnCount ? bar : '\0'));
}
