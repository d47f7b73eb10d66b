import type { StructTreeContent, StructTreeNode } from 'pdfjs-dist/types/src/display/api.d.ts';
import type { TextPiece } from './page-text.ts';

/** Their text belongs to the line around them. */
const INLINE =
  /^(?:Span|NonStruct|Link|Lbl|Reference|Quote|Code|Em|Strong|Sub|Formula|Figure|Annot|Form|Ruby|R[BTP]|BibEntry)$/;

interface Cell {
  text: string;
  /** Infinite without text. */
  left: number;
  right: number;
}

/**
 * Joins the pieces of a page as its structure tells: a paragraph is one line, and the cells of a row have tabs between
 * them. Headers and page numbers are left out. Returns undefined if the structure lacks some of the text.
 */
export function structuredText(tree: StructTreeNode, pieces: readonly TextPiece[]): string | undefined {
  const known = new Set(marksIn(tree));
  const texts = pieces.filter(({ text, isDecoration }) => text.trim() && !isDecoration);
  if (texts.length === 0 || texts.some(({ mark }) => !mark || !known.has(mark))) return undefined;

  const piecesOf = (marks: readonly string[]) => pieces.filter(({ mark }) => mark && marks.includes(mark));

  function linesOf({ children }: StructTreeNode): string[] {
    const lines: string[] = [];
    const notes: string[] = [];
    let marks: string[] = [];
    const takeLine = () => joinLines(piecesOf(marks.splice(0)));
    const add = (child: StructTreeNode | StructTreeContent) => {
      if (!('role' in child)) marks.push(child.id);
      else if (child.role === 'Note') notes.push(...linesOf(child));
      else if (INLINE.test(child.role)) child.children.forEach(add);
      else {
        const before = takeLine();
        const inner = child.role === 'Table' ? rowsOf(child) : linesOf(child);
        // The number of a list's item stands before its text.
        if (before && child.role === 'LBody') inner[0] = `${before} ${inner[0] ?? ''}`;
        else if (before) lines.push(before);
        lines.push(...inner);
      }
    };
    children.forEach(add);
    return [...lines, takeLine(), ...notes].filter(Boolean);
  }

  function rowsOf(table: StructTreeNode): string[] {
    const rows = nodesIn(table, 'TR').map((row) =>
      row.children.flatMap((cell) => ('role' in cell ? cellOf(cell) : [])),
    );
    const starts = findColumnStarts(rows);
    const lines = rows.filter((row) => row.some(({ text }) => text)).map((row) => alignCells(row, starts).join('\t'));
    // Blank cells that aren't selected would replace others where they are pasted.
    if (lines.length > 0) lines.push(lines.pop()!.trimEnd());
    return lines.length === 1 ? [lines[0]!.trimStart()] : lines;
  }

  function cellOf(cell: StructTreeNode): Cell {
    const items = piecesOf(marksIn(cell)).flatMap(({ item, text }) => (text.trim() ? item : []));
    return {
      text: linesOf(cell).join(' '),
      left: Math.min(...items.map(({ transform }) => Number(transform[4]))),
      right: Math.max(...items.map(({ transform, width }) => Number(transform[4]) + width)),
    };
  }

  return linesOf(tree).join('\n');
}

function marksIn(node: StructTreeNode): string[] {
  return node.children.flatMap((child) => ('role' in child ? marksIn(child) : child.id));
}

function nodesIn({ children }: StructTreeNode, role: string): StructTreeNode[] {
  return children.flatMap((child) => {
    if (!('role' in child)) return [];
    return child.role === role ? child : nodesIn(child, role);
  });
}

/** Returns where each column begins, by the rows that have all cells. */
function findColumnStarts(rows: readonly Cell[][]): number[] {
  const count = Math.max(...rows.map(({ length }) => length));
  const full = rows.filter(({ length }) => length === count);
  return Array.from({ length: count }, (_, column) => {
    const left = Math.min(...full.map((row) => row[column]!.left));
    const end = Math.max(...full.flatMap((row) => row.slice(0, column).map(({ right }) => right)));
    return column === 0 ? -Infinity : (Math.max(end, -1e6) + left) / 2;
  });
}

/** Cells that reach over several rows or columns are missing in the others, whose texts must stay in their columns. */
function alignCells(row: readonly Cell[], starts: readonly number[]): string[] {
  const aligned: string[] = [];
  for (const { text, left } of row) {
    const column = row.length < starts.length && text ? starts.findLastIndex((start) => start <= left) : 0;
    while (aligned.length < column) aligned.push('');
    aligned.push(text);
  }
  return aligned;
}

const WIDE =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u2014\u2018-\u201d\u2026\u3000-\u303f\uff00-\uffef]/u;

/** Between words, the end of a line is a blank. */
function joinLines(pieces: readonly TextPiece[]): string {
  const text = pieces.map((piece) => piece.text + (piece.isLineEnd ? '\n' : '')).join('');
  return text
    .trim()
    .replace(/(\S)\s*\n\s*(?=(\S))/gu, (_, end: string, start: string) =>
      WIDE.test(end + start) || /[-/]/.test(end) ? end : `${end} `,
    );
}
