import diff from 'fast-diff';

/** Stands in a paragraph's text for a formula, a picture, a field or the mark of a note. */
export const OBJECT = '\ufffc';

/** Stands in a paragraph's text for each character that a tracked change has deleted. */
export const DELETED = '\u200b';

export interface TextChange {
  start: number;
  end: number;
  text: string;
  /** Whether the new text has the format of what stands behind `start` instead of before it. */
  joinsNext: boolean;
}

/**
 * Returns the changes that turn one text into the other, last first, so that the objects and what tracked changes have
 * deleted stay, and shared words keep their formats. `formats` has the format of each character. Returns undefined if
 * the new text lacks an object.
 */
export function textChanges(before: string, text: string, formats: readonly string[]): TextChange[] | undefined {
  const units = before.split('');
  const places = [...units.keys()].filter((index) => units[index] !== DELETED);
  const visible = places.map((place) => units[place]).join('');
  const visibleFormats = places.map((place) => formats[place]!);
  const changes = visibleChanges(visible, text.replaceAll(DELETED, ''), visibleFormats);
  return changes?.flatMap((change) => {
    const { start, end, joinsNext } = change;
    if (start === end) {
      const at = joinsNext ? places[start]! : (places[start - 1] ?? -1) + 1;
      return { ...change, start: at, end: at };
    }
    const cuts: TextChange[] = [];
    for (const place of places.slice(start, end).reverse()) {
      const last = cuts.at(-1);
      if (last?.start === place + 1) last.start = place;
      else cuts.push({ start: place, end: place + 1, text: '', joinsNext });
    }
    cuts.at(-1)!.text = change.text;
    return cuts;
  });
}

function visibleChanges(before: string, text: string, formats: readonly string[]): TextChange[] | undefined {
  const pieces = before.split(OBJECT);
  const written = text.split(OBJECT);
  if (pieces.length !== written.length) return undefined;
  const changes: TextChange[] = [];
  let at = 0;
  for (const [index, piece] of pieces.entries()) {
    for (const [kind, run] of diff(piece, written[index]!)) {
      const last = changes.at(-1);
      if (kind === diff.INSERT && last && last.start < last.end && last.end === at) last.text = run;
      else if (kind === diff.INSERT) changes.push({ start: at, end: at, text: run, joinsNext: joinsNext(at) });
      else if (kind === diff.DELETE) changes.push({ start: at, end: at + run.length, text: '', joinsNext: true });
      if (kind !== diff.INSERT) at += run.length;
    }
    at += OBJECT.length;
  }
  return changes.reverse();

  /** Added text continues what stands before it, but not the mark of a note, nor a rarer format such as an exponent's. */
  function joinsNext(start: number): boolean {
    const count = (index: number) => formats.filter((format) => format === formats[index]).length;
    if (start === before.length || before[start] === OBJECT) return false;
    return start === 0 || before[start - 1] === OBJECT || count(start - 1) < count(start);
  }
}
