/*
 * Finds the selected text within one paragraph and describes where it stands. The first choice is
 * the editor's own positions, checked against the stored paragraph. If they give no text, the
 * selected text is searched for in the paragraph and accepted only if it occurs once. Offsets
 * count the paragraph with its deleted characters still in place, so they must not be applied to
 * text that went through `withoutDeleted`.
 */
import { textMatches } from '../../references/text-match.ts';
import { withoutDeleted } from './deleted-text.ts';
import {
  attempt,
  currentParagraphText,
  nodeIdOf,
  type ParagraphReader,
  readParagraphSummaries,
  sameParaId,
  type WordEngine,
} from './engine.ts';

const CONTEXT_LENGTH = 24;

/**
 * `start` is included and `end` is not, as in `slice`.
 */
interface WordRange {
  paraId: string;
  nodeId: string;
  start: number;
  end: number;
}

export type WordCandidate = WordRange & { text: string };

/** Numbers count from 1. */
export interface WordLocation {
  page?: number;
  section?: number;
  region?: '文本框' | '页眉' | '页脚' | '正文';
  paragraphIndex?: number;
  paragraphTotal?: number;
  paragraphStyle?: string;
  paragraphLength?: number;
  before?: string;
  after?: string;
  table?: { row: number; column: number; rows: number; columns: number };
}

interface SelectionOptions {
  readParagraphText: ParagraphReader;
}

/** Returns the selection if it lies inside one paragraph. */
function readSemanticRange({ surface }: WordEngine): WordRange | undefined {
  if (!surface) return undefined;
  const { anchor, head } = surface.state().selection;
  // A bare cursor and a selection across paragraphs both count as no range.
  if (anchor.paragraphId !== head.paragraphId || anchor.offset === head.offset) return undefined;
  const nodeId = anchor.paragraphId;
  const paraId = surface.session.paraIdOf(nodeId);
  if (!paraId) return undefined;
  // A selection drawn backwards has its anchor behind its head: anchor 9 and head 4 give 4 to 9.
  return { paraId, nodeId, start: Math.min(anchor.offset, head.offset), end: Math.max(anchor.offset, head.offset) };
}

function readSnapshotParaId(engine: WordEngine): string | undefined {
  const { selection } = engine.snapshot();
  const [from, to] = [selection?.from, selection?.to].map((end) => (end && 'paraId' in end ? end.paraId : undefined));
  return from && to && sameParaId(from, to) ? from : undefined;
}

/**
 * Prefers the paragraph's own characters if they match what the editor reports as selected.
 * Without a match, the reported text is taken only if it is exactly as long as the range, so that
 * the offsets still fit it.
 */
function candidateFromSelectedText(range: WordRange, selectedText: string, paragraphText?: string) {
  if (!selectedText.trim()) return undefined;
  const cut = paragraphText && withoutDeleted(paragraphText.slice(range.start, range.end));
  if (cut !== undefined && textMatches(cut, selectedText)) return { ...range, text: cut };
  return range.end - range.start === selectedText.length ? { ...range, text: selectedText } : undefined;
}

/** Returns at most one candidate. */
export function readWordSelection(engine: WordEngine, { readParagraphText }: SelectionOptions): WordCandidate[] {
  const selectedText = attempt(() => engine.query({ type: 'selectedText' })) ?? '';
  const range = readSemanticRange(engine);
  if (range) {
    // Empty for a paragraph outside the body's list, which `readParagraphText` then has to supply.
    const cut = withoutDeleted(currentParagraphText(engine, range.paraId)?.slice(range.start, range.end) ?? '');
    if (cut.trim()) return [{ ...range, text: cut }];
    const candidate = candidateFromSelectedText(range, selectedText, readParagraphText(range.nodeId));
    if (candidate) return [candidate];
  }

  // Reached without a usable range or if its text could not be confirmed; the paragraph is then
  // known, but not the offsets.
  const paraId = range?.paraId ?? readSnapshotParaId(engine);
  const nodeId = paraId && (range?.nodeId ?? nodeIdOf(engine, paraId));
  if (!selectedText.trim() || !paraId || !nodeId) return [];
  const paragraph = currentParagraphText(engine, paraId) ?? readParagraphText(nodeId) ?? '';
  // The exact form comes first. The trimmed one helps if the selection carries white space at its
  // ends that the paragraph does not have.
  const text = [selectedText, selectedText.trim()].find((form) => paragraph.includes(form));
  if (!text) return [];
  const start = paragraph.indexOf(text);
  // A second occurrence makes the place ambiguous. Searching from `start + 1` also finds overlaps:
  // `aa` in `aaa` stands at 0 and 1, so nothing is returned.
  return paragraph.includes(text, start + 1) ? [] : [{ paraId, nodeId, text, start, end: start + text.length }];
}

export function describeWordSelection(
  engine: WordEngine,
  { paraId, nodeId, start, end }: WordCandidate,
  { readParagraphText }: SelectionOptions,
): WordLocation {
  const location: WordLocation = {};
  const paragraphs = readParagraphSummaries(engine);
  const index = paragraphs.findIndex((each) => sameParaId(each.paraId, paraId));
  // A paragraph outside the body's list gets no number, total or style, but can still get its
  // length and context below.
  if (index >= 0) {
    location.paragraphIndex = index + 1;
    location.paragraphTotal = paragraphs.length;
    location.paragraphStyle = paragraphs[index]!.styleId || undefined;
  }
  const text = currentParagraphText(engine, paraId) ?? readParagraphText(nodeId);
  if (text !== undefined) {
    location.paragraphLength = text.length;
    // Without the limit, a start of 10 would give -14, which `slice` counts from the end of the
    // text.
    location.before = oneLine(text.slice(Math.max(0, start - CONTEXT_LENGTH), start));
    location.after = oneLine(text.slice(end, end + CONTEXT_LENGTH));
  }

  location.page = countFromOne(attempt(() => engine.getSelectionPlacement())?.pageIndex);
  const margin = attempt(() => engine.getHeaderFooterState());
  location.section = countFromOne(margin?.sectionIndex);
  // A text box is checked first, since the state of header and footer knows only those two and
  // otherwise yields the body.
  if (attempt(() => engine.getActiveScope())?.kind === 'frame') location.region = '文本框';
  else if (margin)
    location.region = margin.editing === 'header' ? '页眉' : margin.editing === 'footer' ? '页脚' : '正文';

  const table = attempt(() => engine.query({ type: 'tableContext' }));
  const [row, column] = [countFromOne(table?.rowIndex), countFromOne(table?.columnIndex)];
  // Both numbers count from 1 here, so a falsy one means that the position is unknown.
  if (table && row && column && table.rows > 0 && table.columns > 0) {
    location.table = { row, column, rows: table.rows, columns: table.columns };
  }
  return location;
}

/**
 * Turns 0 into 1, and a negative or absent index into undefined.
 */
const countFromOne = (index?: number) => (index !== undefined && index >= 0 ? index + 1 : undefined);
/**
 * Text that is empty after the clean-up becomes undefined, so that its field is left out.
 */
const oneLine = (text: string) => withoutDeleted(text).replace(/\s+/g, ' ').trim() || undefined;
