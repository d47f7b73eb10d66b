/*
 * Reads, rewrites and locates the text that a reference string points to in an open Word document.
 * A reference is parsed first, and its document version has to equal the current one, since a
 * reload makes older references stale. For a write, the text found now is compared with what the
 * caller expects; then `rewrite` turns the difference into tree operations and hands them to the
 * editor session in a single call. Failures found on the way come back as refusals with a code and
 * a message, and the caret is moved if the new text shifted it.
 */
import type { DockEditCode, DockEditResult } from '../../../dock/model-providers.ts';
import { parseEditorElementRef } from '../../references/element-refs.ts';
import { normalizeForCompare, textMatches } from '../../references/text-match.ts';
import { hideDeleted, withoutDeleted } from './deleted-text.ts';
import {
  attempt,
  currentParagraphText,
  nodeIdOf,
  type ParagraphHint,
  readParagraphSummaries,
  sameParaId,
  type WordEngine,
  type WordScope,
} from './engine.ts';
import { readFormats, readStoredParagraphText } from './paragraph-text.ts';
import { DELETED, OBJECT, type TextChange, textChanges } from './text-changes.ts';

/**
 * The session's own signature supplies these types: its first parameter gives the operations, its
 * fourth the story they apply to.
 */
type Write = Parameters<NonNullable<WordEngine['surface']>['session']['applyTreeOps']>;
type Operation = Write[0][number];
type Story = NonNullable<Write[3]>;

const HIGHLIGHT_MS = 1600;

const WRITTEN: DockEditResult = { ok: true, dirty: true };
export const refuse = (code: DockEditCode, message: string): DockEditResult => ({ ok: false, code, message });
const NODE_GONE = refuse('STALE_REF', '段落已不存在（可能已删除或重载）');
const TEXT_GONE = refuse('NOT_FOUND', '未找到该段落（可能已删除或重载）');

const quote = (text: string) => `（现为「${normalizeForCompare(text).slice(0, 80)}」）`;
const editorRefusal = ({ code, reason }: { code: string; reason: string }, fallback: string) =>
  refuse(code === 'notFound' ? 'NOT_FOUND' : 'UNSUPPORTED', reason || fallback);

/** `known` is what the range held last. Its length differs from the reference's once the agent has rewritten it. */
function textInRange(paragraph: string, { start, end }: { start: number; end: number }, known = ''): string {
  // `stop` walks the paragraph next to `known`, skipping marks of deleted text. With a reference
  // for 5 to 7 and a known "abcd" found at 5, it ends at 9, so four characters are returned
  // instead of two. At the first difference the range of the reference is used after all.
  // Splitting by '' gives UTF-16 units, the same units that index the paragraph.
  let stop = start;
  for (const unit of withoutDeleted(known).split('')) {
    while (paragraph[stop] === DELETED) stop += 1;
    if (paragraph[stop] !== unit) return paragraph.slice(start, end);
    stop += 1;
  }
  // With nothing known the loop hasn't moved `stop`, which would give an empty range, so the
  // reference's end counts.
  return paragraph.slice(start, known ? stop : end);
}

/** Returns the text that a picked range holds now. */
export function readWordText(
  engine: WordEngine,
  ref: string,
  known: string | undefined,
  currentDocVersion: number,
  otherParagraph: string | undefined,
): string | undefined {
  const target = parseEditorElementRef(ref);
  if (target?.kind !== 'word-range' || target.docVersion !== currentDocVersion) return undefined;
  const paragraphs = readParagraphSummaries(engine);
  // With no match the index is -1. The lines cut out from there are then ignored in favour of
  // `otherParagraph`.
  const index = paragraphs.findIndex(({ paraId }) => sameParaId(paraId, target.paraId));
  // The agent's line breaks have made several paragraphs of one.
  const lines = paragraphs
    .slice(index, index + (known ?? '').split('\n').length)
    .map(({ paraId, text }) => hideDeleted(engine, nodeIdOf(engine, paraId), text));
  // The line breaks have to come back between the paragraphs, because `textInRange` compares them
  // with those in `known`.
  const text = index < 0 ? otherParagraph : lines.join('\n');
  return text === undefined ? undefined : withoutDeleted(textInRange(text, target, known));
}

/**
 * `hint` describes a paragraph that the editor's lists don't have, and has the text that the range held last.
 */
export function writeWordText(
  engine: WordEngine,
  ref: string,
  text: string,
  expected: string | undefined,
  currentDocVersion: number,
  hint: Partial<ParagraphHint> & { paragraphText?: string; known?: string } = {},
): DockEditResult {
  const target = parseEditorElementRef(ref);
  if (!target) return refuse('STALE_REF', '引用格式不合法');
  if (target.docVersion !== currentDocVersion) return refuse('STALE_REF', '文档版本已变化');
  if (target.kind !== 'word-range' && target.kind !== 'word-paragraph') {
    return refuse('UNSUPPORTED', '该段落没有 w14:paraId，暂不支持即时改写；请让 agent 原地修改文件');
  }
  // The editor's own answer goes first; the hint fills in only where the editor finds no node or
  // text for the id.
  const nodeId = nodeIdOf(engine, target.paraId) ?? hint.nodeId;
  const paragraph = currentParagraphText(engine, target.paraId) ?? hint.paragraphText;

  if (target.kind === 'word-paragraph') {
    if (paragraph === undefined) return TEXT_GONE;
    // For a whole paragraph the expected text is optional: if it is missing or blank, the
    // comparison is skipped. A picked range can't do without it, as its offsets alone don't show
    // whether they still enclose the same words.
    if (expected?.trim() && !textMatches(paragraph, expected)) {
      return refuse('VALUE_MISMATCH', `段落文本已变化${quote(paragraph)}，请重新拾取`);
    }
    return nodeId ? rewrite(engine, { ...hint, nodeId }, 0, paragraph, text) : NODE_GONE;
  }

  if (!expected?.trim()) return refuse('UNSUPPORTED', '划选文字改写需要 --expect 提供选中原文（尾块「文本」块）');
  if (!nodeId) return NODE_GONE;
  if (paragraph === undefined) return TEXT_GONE;
  // The cut may be longer or shorter than the reference's range, so `rewrite` gets its start and
  // its text, not the reference's end.
  const cut = textInRange(paragraph, target, hint.known);
  if (!textMatches(cut, expected)) return refuse('VALUE_MISMATCH', `选中文字已变化${quote(cut)}，请重新划选`);
  return rewrite(engine, { ...hint, nodeId }, target.start, cut, text);
}

/** Changes only what differs from the old text, as one step for the user to undo. */
function rewrite(
  engine: WordEngine,
  { nodeId: paragraphId, scope = { kind: 'body' } }: ParagraphHint,
  offset: number,
  before: string,
  text: string,
): DockEditResult {
  const permission = engine.can({ type: 'insertText', text });
  if (!permission.ok) return editorRefusal(permission, '写入被拒绝（文档可能只读或该位置不可编辑）');
  const { surface } = engine;
  if (!surface) return refuse('UNSUPPORTED', '编辑器 surface 不可用，无法重设选区');
  const formats = readFormats(engine, paragraphId, offset, offset + before.length);
  // Every kind of line break becomes "\n", the one character at which `operationsOf` splits
  // paragraphs.
  const changes = textChanges(before, text.replace(/\r\n?|[\u2028\u2029]/g, '\n'), formats);
  if (!changes) {
    // Splitting at the mark gives one piece more than there are marks: "a", mark, "b" makes two
    // pieces, so one object to keep.
    const count = before.split(OBJECT).length - 1;
    return refuse('UNSUPPORTED', `原文字里的 ${OBJECT} 是公式、图片或注释，新文字要原样保留 ${count} 个`);
  }
  // Positions aren't adjusted here for the changes that come earlier in the list, so `textChanges`
  // has to return them in a form that holds when they are applied in turn.
  const operations = changes.flatMap((change) => operationsOf(change, paragraphId, offset));
  const lengthOf = (id: string) => readStoredParagraphText(engine, id)?.length ?? 0;
  const { head } = surface.state().selection;
  // Measured before the write, this is the length of the text that stays behind the caret. In a
  // paragraph of 20 with 4 characters replaced at 5, a caret at 7 counts as 9 and leaves 11. If
  // the new text has 6 characters, the length is 22 and the caret lands at 11, right behind them.
  // A caret at 15 leaves 5 and lands at 17.
  const restLength = lengthOf(paragraphId) - Math.max(head.offset, offset + before.length);
  const story = storyOf(scope);
  const result = surface.session.applyTreeOps(operations, undefined, undefined, story);
  if (result.rejected) return refuse('UNSUPPORTED', '写入失败（文档可能只读或该位置不可编辑）');
  // A caret at or before the start of the range keeps its offset, since the text in front of it
  // doesn't change.
  if (head.paragraphId === paragraphId && head.offset > offset) {
    // The user types on behind the new text, which may have become several paragraphs.
    const ids = surface.session.paragraphIdsIn(story);
    // The ids are read after the write, so the paragraph that holds the rest of the old one
    // follows as many places later as there are new breaks.
    const breaks = changes.reduce((count, change) => count + change.text.split('\n').length - 1, 0);
    const last = (breaks > 0 && ids[ids.indexOf(paragraphId) + breaks]) || paragraphId;
    const caret = { paragraphId: last, offset: lengthOf(last) - restLength };
    attempt(() => surface.setSelection({ anchor: caret, head: caret }));
  }
  return WRITTEN;
}

function operationsOf({ start, end, text, joinsNext }: TextChange, paragraphId: string, offset: number): Operation[] {
  const from = offset + start;
  const lines = text.split('\n');
  // Offsets count no line breaks: the lines go in as one string and are split afterwards.
  const inserted = lines.join('');
  const operations: Operation[] = [];
  // The new text is there before the old is gone, so that it can take its format.
  if (inserted) {
    operations.push({
      op: 'insertText',
      paragraphId,
      offset: from,
      text: inserted,
      bias: joinsNext ? 'right' : 'left',
    });
  }
  if (start < end) {
    // The insertion has pushed the old text back by its own length. For offset 10, start 2, end 4
    // and the text "a\nbc", "abc" goes in at 12, 15 to 17 is deleted, and the paragraph is split
    // at 13.
    const rest = from + inserted.length;
    operations.push({ op: 'deleteText', paragraphId, start: rest, end: rest + end - start });
  }
  let at = from;
  // The last line needs no split behind it. An empty line in between repeats the offset before it.
  const offsets = lines.slice(0, -1).map((line) => (at += line.length));
  if (offsets.length > 0) operations.push({ op: 'splitParagraphMany', paragraphId, offsets });
  return operations;
}

/** Returns the part of the document that holds the paragraph. A text box is in the part around it. */
function storyOf(scope: WordScope): Story {
  if (scope.kind === 'headerFooter') return scope;
  if (scope.kind === 'note') {
    return { kind: 'notesPart', noteKind: scope.id.startsWith('endnote') ? 'endnote' : 'footnote' };
  }
  // Frames can be nested, so this climbs from owner to owner. A frame without an owner counts as
  // part of the body.
  return scope.kind === 'frame' && scope.owner ? storyOf(scope.owner) : { kind: 'body' };
}

export function locateWordElement(engine: WordEngine, ref: string, currentDocVersion: number): boolean {
  const target = parseEditorElementRef(ref);
  if (target?.docVersion !== currentDocVersion || !('paraId' in target)) return false;
  const anchor = { paraId: target.paraId };
  // The highlight is tried even if scrolling failed; only the scrolling decides the result.
  const isInView = attempt(() => engine.scrollToAnchor(anchor)) ?? false;
  attempt(() => engine.highlightAnchor(anchor, { timeoutMs: HIGHLIGHT_MS }));
  return isInView;
}
