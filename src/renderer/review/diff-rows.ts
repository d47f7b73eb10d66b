import type { ReviewDiffHunk } from '#shared/files/review';

export interface HunkLine {
  /** "meta" is git's marker for a missing final newline. */
  kind: 'add' | 'del' | 'context' | 'meta';
  oldNo: number | null;
  newNo: number | null;
  text: string;
}

export interface SplitRow {
  left: HunkLine | null;
  right: HunkLine | null;
}

export interface FullFileCell {
  /** 0 if the diff gave no line number. */
  no: number;
  text: string;
  changed: boolean;
}

export interface FullFileRow {
  left: FullFileCell | null;
  right: FullFileCell | null;
}

export const FULL_FILE_MAX_LINES = 6000;

export function parseHunkLines({ oldStart, newStart, lines }: ReviewDiffHunk): HunkLine[] {
  let oldNo = oldStart || 0;
  let newNo = newStart || 0;
  // A last line without an end, which a marker follows, doesn't tell which ones its file has.
  const endedLines = (sign: string) =>
    lines.filter((line, index) => line.startsWith(sign) && !lines[index + 1]?.startsWith('\\'));
  const [removed, added] = [endedLines('-'), endedLines('+')];
  const hasReturn = (side: string[]) => side.some((line) => line.endsWith('\r'));
  // If the line ends have changed, the same text would otherwise stand on both sides without a reason.
  const showsReturns = removed.length > 0 && added.length > 0 && hasReturn(removed) !== hasReturn(added);
  return lines.map((line): HunkLine => {
    const text = showsReturns && !line.startsWith(' ') ? line.slice(1) : withoutReturn(line.slice(1));
    if (line.startsWith('+')) return { kind: 'add', oldNo: null, newNo: newNo++ || null, text };
    if (line.startsWith('-')) return { kind: 'del', oldNo: oldNo++ || null, newNo: null, text };
    if (line.startsWith('\\')) return { kind: 'meta', oldNo: null, newNo: null, text: line };
    return { kind: 'context', oldNo: oldNo++ || null, newNo: newNo++ || null, text };
  });
}

/** Puts the removed and the added lines of each change side by side. */
export function toSplitRows(lines: readonly HunkLine[]): SplitRow[] {
  const rows: SplitRow[] = [];
  const removed: HunkLine[] = [];
  const added: HunkLine[] = [];
  let lastSide: HunkLine[] | undefined;

  function flush(): void {
    for (let index = 0; index < Math.max(removed.length, added.length); index += 1) {
      rows.push({ left: removed[index] ?? null, right: added[index] ?? null });
    }
    removed.length = added.length = 0;
    lastSide = undefined;
  }

  for (const line of lines) {
    if (line.kind === 'context') {
      flush();
      rows.push({ left: line, right: line });
      continue;
    }
    if (line.kind !== 'meta') lastSide = line.kind === 'add' ? added : removed;
    lastSide?.push(line);
  }
  flush();
  return rows;
}

const withoutReturn = (text: string) => text.replace(/\r$/, '');

/** Fills the gaps between the hunks from the file's current text. Returns null if the file is too long. */
export function buildFullFileSplitRows(fileText: string, hunks: readonly ReviewDiffHunk[]): FullFileRow[] | null {
  const texts = fileText.split('\n');
  if (texts.at(-1) === '') texts.pop();
  if (texts.length > FULL_FILE_MAX_LINES) return null;
  const rows: FullFileRow[] = [];
  let oldNo = 1;
  let newNo = 1;

  function addUnchangedUpTo(end: number): void {
    while (newNo < end) {
      const text = withoutReturn(texts[newNo - 1] ?? '');
      rows.push({ left: { no: oldNo++, text, changed: false }, right: { no: newNo++, text, changed: false } });
    }
  }

  for (const hunk of hunks.toSorted((a, b) => a.newStart - b.newStart)) {
    addUnchangedUpTo(hunk.newStart);
    // Markers are dropped before pairing, or one would take the place opposite a real line.
    for (const { left, right } of toSplitRows(parseHunkLines(hunk).filter(({ kind }) => kind !== 'meta'))) {
      const changed = left?.kind === 'del' || right?.kind === 'add';
      rows.push({
        left: left && { no: left.oldNo ?? 0, text: withoutReturn(left.text), changed },
        right: right && { no: right.newNo ?? 0, text: withoutReturn(right.text), changed },
      });
      if (left?.oldNo) oldNo = left.oldNo + 1;
      if (right?.newNo) newNo = right.newNo + 1;
    }
  }
  addUnchangedUpTo(texts.length + 1);
  return rows;
}
