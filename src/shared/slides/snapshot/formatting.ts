import { retype } from '../retype.ts';
import { decodeHtmlEntities } from '../text.ts';

/** A paragraph of the editor's rich text. A line break is a piece of its own. */
export interface FormattedParagraph {
  format: string;
  pieces: { format: string; text: string }[];
}

const TOKEN = /<(\/?)([a-z][a-z\d]*)([^<>]*)>|([^<]+)/gi;
const PARAGRAPH = /^(?:p|h[1-6])$/;

export function readFormatting(html = ''): FormattedParagraph[] {
  const paragraphs: FormattedParagraph[] = [];
  const open: string[] = [];
  const begin = () => paragraphs[paragraphs.push({ format: open.join('|'), pieces: [] }) - 1]!;
  const add = (piece: FormattedParagraph['pieces'][number]) => (paragraphs.at(-1) ?? begin()).pieces.push(piece);
  let outside = 0;
  for (const [, isEnd, tag = '', attributes = '', raw] of html.matchAll(TOKEN)) {
    const name = tag.toLowerCase();
    if (raw !== undefined) add({ format: open.slice(outside).toSorted().join('|'), text: decodeHtmlEntities(raw) });
    else if (name === 'br') add({ format: '', text: '\n' });
    else if (isEnd) open.pop();
    else {
      open.push(name + attributes.trim());
      if (!PARAGRAPH.test(name)) continue;
      outside = open.length;
      begin();
    }
  }
  return paragraphs;
}

/** Whether the user formatted something, beyond typing or deleting in the formats that were there. */
export function hasFormatChange(before: FormattedParagraph[], after: FormattedParagraph[]): boolean {
  const textsOf = (paragraphs: FormattedParagraph[]) => paragraphs.map(({ pieces }) => pieces.map(({ text }) => text));
  const text = textsOf(after)
    .map((pieces) => pieces.join(''))
    .join('\n');
  const expected = retype(textsOf(before), text).flatMap((entry) => {
    const paragraph = before['kept' in entry ? entry.kept : entry.template];
    if ('kept' in entry) return formatsOf(paragraph!);
    return entry.pieces.flatMap((piece) => {
      const known = piece.from && before[piece.from.paragraph]!.pieces[piece.from.piece]!;
      return lettersOf(piece.text).map(() => known && `${paragraph!.format} ${known.format}`);
    });
  });
  const actual = after.flatMap(formatsOf);
  // Each added line has the format of the one before it.
  const known = new Set(before.flatMap(formatsOf));
  const added = new Set(actual.filter((format, index) => expected[index] === undefined && !known.has(format)));
  return added.size > 1 || actual.some((format, index) => format !== (expected[index] ?? format));
}

/** Blanks are left out, because plain text drops those around a line. */
const lettersOf = (text: string) => [...text.replace(/\s/g, '')];

/** Returns the format of each letter. */
const formatsOf = ({ format, pieces }: FormattedParagraph) =>
  pieces.flatMap((piece) => lettersOf(piece.text).map(() => `${format} ${piece.format}`));
