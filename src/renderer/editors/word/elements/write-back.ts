import type { DockEditCode, DockEditResult } from '../../../dock/model-providers.ts';
import { parseEditorElementRef } from '../../references/element-refs.ts';
import { normalizeForCompare, textMatches } from '../../references/text-match.ts';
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

type Surface = NonNullable<WordEngine['surface']>;
type Selection = ReturnType<Surface['state']>['selection'];

const HIGHLIGHT_MS = 1600;
const NO_EFFECT = '写入未生效（文档可能只读或选区已变化）';

const WRITTEN: DockEditResult = { ok: true, dirty: true };
export const refuse = (code: DockEditCode, message: string): DockEditResult => ({ ok: false, code, message });
const NODE_GONE = refuse('STALE_REF', '段落已不存在（可能已删除或重载）');
const TEXT_GONE = refuse('NOT_FOUND', '未找到该段落（可能已删除或重载）');

const quote = (text: string) => `（现为「${normalizeForCompare(text).slice(0, 80)}」）`;
const editorRefusal = ({ code, reason }: { code: string; reason: string }, fallback: string) =>
  refuse(code === 'notFound' ? 'NOT_FOUND' : 'UNSUPPORTED', reason || fallback);

/** `known` is what the range held last. Its length differs from the reference's once the agent has rewritten it. */
function textInRange(paragraph: string, { start, end }: { start: number; end: number }, known = ''): string {
  return known && paragraph.startsWith(known, start) ? known : paragraph.slice(start, end);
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
  const index = paragraphs.findIndex(({ paraId }) => sameParaId(paraId, target.paraId));
  // The agent's line breaks have made several paragraphs of one.
  const lines = paragraphs.slice(index, index + (known ?? '').split('\n').length).map(({ text }) => text);
  const text = index < 0 ? otherParagraph : lines.join('\n');
  return text === undefined ? undefined : textInRange(text, target, known);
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
  const nodeId = nodeIdOf(engine, target.paraId) ?? hint.nodeId;
  const paragraph = currentParagraphText(engine, target.paraId) ?? hint.paragraphText;

  if (target.kind === 'word-paragraph') {
    if (paragraph === undefined) return TEXT_GONE;
    if (expected?.trim() && !textMatches(paragraph, expected)) {
      return refuse('VALUE_MISMATCH', `段落文本已变化${quote(paragraph)}，请重新拾取`);
    }
    return nodeId ? replaceRange(engine, { ...hint, nodeId }, 0, paragraph.length, text) : NODE_GONE;
  }

  if (!expected?.trim()) return refuse('UNSUPPORTED', '划选文字改写需要 --expect 提供选中原文（尾块「文本」块）');
  if (!nodeId) return NODE_GONE;
  if (paragraph === undefined) return TEXT_GONE;
  const cut = textInRange(paragraph, target, hint.known);
  if (!textMatches(cut, expected)) return refuse('VALUE_MISMATCH', `选中文字已变化${quote(cut)}，请重新划选`);
  return replaceRange(engine, { ...hint, nodeId }, target.start, target.start + cut.length, text);
}

/** Returns the user's caret to its place, or the rest of what they are typing would go into the new text. */
function replaceRange(
  engine: WordEngine,
  paragraph: ParagraphHint,
  start: number,
  end: number,
  text: string,
): DockEditResult {
  const { surface } = engine;
  if (!surface) return refuse('UNSUPPORTED', '编辑器 surface 不可用，无法重设选区');
  const scope = engine.getActiveScope();
  const { selection } = surface.state();
  const result = replaceThroughSelection(engine, surface, paragraph, start, end, text);
  const written = surface.state().selection.head;
  const kept = result.ok ? selectionAfterWrite(selection, paragraph.nodeId, start, end, written) : selection;
  if (kept) {
    enterScope(engine, scope);
    attempt(() => surface.setSelection(kept));
  }
  return result;
}

/** `written` is the end of the new text. Returns undefined if the selection must not outlive the old text. */
function selectionAfterWrite(
  selection: Selection,
  nodeId: string,
  start: number,
  end: number,
  written: Selection['head'],
): Selection | undefined {
  const { anchor, head } = selection;
  if (anchor.paragraphId !== nodeId && head.paragraphId !== nodeId) return selection;
  const isCaret = anchor.paragraphId === head.paragraphId && anchor.offset === head.offset;
  if (!isCaret || (head.offset > start && head.offset < end)) return undefined;
  if (head.offset <= start) return selection;
  const moved = { ...written, offset: written.offset + head.offset - end };
  return { anchor: moved, head: moved };
}

function enterScope(engine: WordEngine, scope: WordScope): void {
  if (JSON.stringify(engine.getActiveScope()) !== JSON.stringify(scope)) attempt(() => engine.setActiveScope(scope));
}

function replaceThroughSelection(
  engine: WordEngine,
  surface: Surface,
  { nodeId, scope = { kind: 'body' } }: ParagraphHint,
  start: number,
  end: number,
  text: string,
): DockEditResult {
  enterScope(engine, scope);
  const permission = engine.can({ type: 'insertText', text });
  if (!permission.ok) return editorRefusal(permission, '写入被拒绝（文档可能只读或该位置不可编辑）');

  surface.setSelection({ anchor: { paragraphId: nodeId, offset: start }, head: { paragraphId: nodeId, offset: end } });
  const { selection, revision } = surface.state();
  const { anchor, head } = selection;
  // If the editor didn't take the range, the text would replace whatever the user has selected.
  if (anchor.paragraphId !== nodeId || head.paragraphId !== nodeId || anchor.offset !== start || head.offset !== end) {
    return refuse('UNSUPPORTED', NO_EFFECT);
  }

  if (/[\r\n\u2028\u2029]/.test(text)) {
    surface.insertPlainText(text.replace(/[\u2028\u2029]/g, '\n'));
    return surface.state().revision === revision ? refuse('UNSUPPORTED', NO_EFFECT) : WRITTEN;
  }
  const failure = '写入失败（文档可能只读或该位置不可编辑）';
  const result = engine.exec({ type: 'insertText', text });
  if (!result.ok) return editorRefusal(result, failure);
  // In a locked content control the command succeeds without changing anything.
  return result.changed ? WRITTEN : refuse('UNSUPPORTED', engine.snapshot().lastRejection || failure);
}

export function locateWordElement(engine: WordEngine, ref: string, currentDocVersion: number): boolean {
  const target = parseEditorElementRef(ref);
  if (target?.docVersion !== currentDocVersion || !('paraId' in target)) return false;
  const anchor = { paraId: target.paraId };
  const isInView = attempt(() => engine.scrollToAnchor(anchor)) ?? false;
  attempt(() => engine.highlightAnchor(anchor, { timeoutMs: HIGHLIGHT_MS }));
  return isInView;
}
