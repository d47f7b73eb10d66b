import diff from 'fast-diff';

/** Text in the format of an old piece, or an old line break. Without `from`, it has the format of its paragraph. */
export interface RetypedPiece {
  text: string;
  from?: PieceId;
}

export interface PieceId {
  paragraph: number;
  /** Its position in the paragraph. */
  piece: number;
}

/** An old paragraph that stays as it is, or one with the properties of the old paragraph `template`. */
export type RetypedParagraph = { kept: number } | { template: number; pieces: RetypedPiece[] };

interface OldLine {
  paragraph: number;
  pieces: Required<RetypedPiece>[];
  /** The break that ends it, unless its paragraph ends there. */
  lineBreak?: RetypedPiece;
}

interface NewLine {
  pieces: RetypedPiece[];
  /** The old line that it continues. */
  line?: number;
  isSame?: boolean;
}

const { INSERT, EQUAL } = diff;

/** Plain text drops the blanks around a line, but not the wide spaces that indent Chinese text. */
const EDGES = /^([ \t\u00a0]*)(.*?)([ \t\u00a0]*)$/su;
const pieceText = (pieces: readonly RetypedPiece[]) => pieces.map(({ text }) => text).join('');
const leadOf = (text: string) => EDGES.exec(text)![1]!;
const withBlanks = (text: string) => text.replaceAll('\u00a0', ' ');
const comparable = (text: string) => withBlanks(text.replace(EDGES, '$2')).replaceAll('\t', '    ');

/**
 * Gives paragraphs a new text. Whatever the old and the new text share keeps its format, and new words take that of the
 * text which they replace or follow. `old` has the texts of each paragraph's pieces, with "\n" for a line break.
 */
export function retype(old: readonly (readonly string[])[], text: string): RetypedParagraph[] {
  const words = text.replaceAll('\r', '').split('\n');
  // Plain text has no blank lines at its ends, so blank paragraphs there are no deletions.
  let [first, last] = [0, old.length];
  const isBlank = (index: number) => !comparable(old[index]!.join(''));
  if (old.some((_, index) => !isBlank(index))) {
    while (comparable(words[0]!) && isBlank(first)) first += 1;
    while (comparable(words.at(-1)!) && isBlank(last - 1)) last -= 1;
  }
  const lines = old.slice(first, last).flatMap((pieces, index) => linesOf(pieces, first + index));
  const keep = (from: number, to: number) => Array.from({ length: to - from }, (_, step) => ({ kept: from + step }));
  return [...keep(0, first), ...toParagraphs(lines, matchLines(lines, words)), ...keep(last, old.length)];
}

function linesOf(pieces: readonly string[], paragraph: number): OldLine[] {
  const lines: OldLine[] = [{ paragraph, pieces: [] }];
  for (const [piece, text] of pieces.entries()) {
    const from = { paragraph, piece };
    for (const [index, part] of text.split(/\r\n?|\n/).entries()) {
      if (index > 0) {
        lines.at(-1)!.lineBreak = text === '\n' ? { text, from } : { text: '\n' };
        lines.push({ paragraph, pieces: [] });
      }
      if (text !== '\n') lines.at(-1)!.pieces.push({ text: part, from });
    }
  }
  return lines;
}

/** A new line belongs to a paragraph if the lines around it do. Every other new line becomes a paragraph. */
function toParagraphs(lines: readonly OldLine[], result: readonly NewLine[]): RetypedParagraph[] {
  const following: (number | undefined)[] = [];
  for (const { line } of result.toReversed()) following.unshift(line ?? following[0]);
  const groups: { template: number; lines: NewLine[]; pieces: RetypedPiece[] }[] = [];
  let previous: number | undefined;
  for (const [index, next] of result.entries()) {
    const known = next.line ?? previous ?? following[index];
    const template = known === undefined ? 0 : lines[known]!.paragraph;
    const isWithin =
      previous !== undefined &&
      following[index]! > previous &&
      lines[previous]!.paragraph === lines[following[index]!]!.paragraph;
    if (isWithin) {
      const group = groups.at(-1)!;
      group.lines.push(next);
      group.pieces.push(lines[previous!]!.lineBreak!, ...next.pieces);
    } else groups.push({ template, lines: [next], pieces: [...next.pieces] });
    previous = next.line ?? previous;
  }
  return groups.map(({ template, lines: own, pieces }) => {
    const size = lines.filter(({ paragraph }) => paragraph === template).length;
    const isKept = own.length === size && own.every(({ isSame }) => isSame);
    return isKept ? { kept: template } : { template, pieces: joined(pieces) };
  });
}

/** Joins neighbours of the same origin. */
function joined(pieces: readonly RetypedPiece[]): RetypedPiece[] {
  const result: RetypedPiece[] = [];
  for (const { text, from } of pieces) {
    const last = result.at(-1);
    if (last && last.from === from && last.text !== '\n' && text !== '\n') last.text += text;
    else result.push({ text, ...(from && { from }) });
  }
  return result;
}

function matchLines(lines: readonly OldLine[], words: readonly string[]): NewLine[] {
  const codes = new Map<string, string>();
  const codeOf = (line: string) => {
    const key = comparable(line);
    if (!codes.has(key)) codes.set(key, String.fromCharCode(codes.size + 1));
    return codes.get(key)!;
  };
  const result: NewLine[] = [];
  let [line, word] = [0, 0];
  let removed: number[] = [];
  let added: string[] = [];
  const replace = () => {
    result.push(...replaceLines(lines, removed, added));
    [removed, added] = [[], []];
  };
  for (const [kind, run] of diff(
    lines.map(({ pieces }) => codeOf(pieceText(pieces))).join(''),
    words.map(codeOf).join(''),
  )) {
    if (kind === EQUAL) replace();
    for (let step = 0; step < run.length; step += 1) {
      if (kind === EQUAL) result.push({ pieces: lines[line]!.pieces, line, isSame: true });
      else if (kind === INSERT) added.push(words[word]!);
      else removed.push(line);
      if (kind !== INSERT) line += 1;
      if (kind === INSERT || kind === EQUAL) word += 1;
    }
  }
  replace();
  return result;
}

/** Lines that were only retyped match in order. Where some were split or joined, their letters show what became of them. */
function replaceLines(lines: readonly OldLine[], removed: readonly number[], added: readonly string[]): NewLine[] {
  if (removed.length === 0) return added.map((text) => ({ pieces: [{ text }] }));
  const old = removed.flatMap((line) => lines[line]!.pieces);
  // The editor shows a tab as four blanks.
  const words = pieceText(old).includes('\t') ? added.map((text) => text.replaceAll('    ', '\t')) : added;
  const retyped = (line: number, text: string) => ({ line, pieces: retypeLine(lines[line]!.pieces, text) });
  if (removed.length === words.length) return words.map((text, index) => retyped(removed[index]!, text));

  const rest = retypeLine(old, words.join(''));
  const parts = words.map((text, index) => {
    // Blanks that plain text lacks are at the ends.
    const blanks = index === 0 ? leadOf(pieceText(rest)).length - leadOf(text).length : 0;
    const pieces = takeText(rest, index === words.length - 1 ? Infinity : text.length + blanks);
    const shared = new Set(pieces.flatMap(({ isShared, from }) => (isShared && from ? from : [])));
    return { pieces, origins: removed.filter((line) => lines[line]!.pieces.some(({ from }) => shared.has(from))) };
  });
  return parts.map(({ pieces, origins }, index): NewLine => {
    const text = words[index]!;
    // A line that shares nothing with the old ones takes the place of one of which nothing is left, or was added.
    const line = origins.length > 0 ? origins[0] : removed[index];
    const isOnlyHeir = line !== undefined && parts.every((other, at) => at === index || !other.origins.includes(line));
    if (isOnlyHeir && origins.length < 2) return retyped(line, text);
    return origins.length > 0 ? { pieces, line } : { pieces: [{ text }] };
  });
}

type LinePiece = RetypedPiece & { isShared?: boolean };

function retypeLine(old: readonly Required<RetypedPiece>[], text: string): LinePiece[] {
  const [, lead = '', core = '', tail = ''] = EDGES.exec(pieceText(old))!;
  const [, newLead = '', next = '', newTail = ''] = EDGES.exec(text)!;
  const rest = old.map((piece): LinePiece => ({ ...piece, isShared: true }));
  const pieces = takeText(rest, lead.length);
  if (!lead && newLead) pieces.push({ text: newLead, from: rest[0]?.from });
  let replaced: PieceId | undefined;
  let at = 0;
  for (const [kind, run] of diff(withBlanks(core), withBlanks(next), undefined, true)) {
    if (kind === INSERT) {
      const before = pieces.findLast((piece) => piece.text)?.from;
      pieces.push({
        text: next.slice(at, at + run.length),
        from: replaced ?? before ?? rest.find((piece) => piece.text)?.from,
      });
    } else {
      const taken = takeText(rest, run.length);
      const visible = taken.find((piece) => piece.text.trim()) ?? taken[0];
      replaced = kind === EQUAL ? undefined : visible?.from;
      pieces.push(...(kind === EQUAL ? taken : taken.filter((piece) => !piece.text)));
    }
    if (kind === INSERT || kind === EQUAL) at += run.length;
  }
  if (!tail && newTail) pieces.push({ text: newTail, from: pieces.findLast((piece) => piece.text)?.from });
  return [...pieces, ...rest];
}

/** Removes the first `length` characters from the pieces and returns them. */
function takeText(pieces: LinePiece[], length: number): LinePiece[] {
  const taken: LinePiece[] = [];
  for (let left = length; left > 0 && pieces.length > 0;) {
    const piece = pieces.shift()!;
    taken.push({ ...piece, text: piece.text.slice(0, left) });
    if (piece.text.length > left) pieces.unshift({ ...piece, text: piece.text.slice(left) });
    left -= piece.text.length;
  }
  return taken;
}
