/*
 * Checks the current selection and packs it into an element that the chat can refer to. The steps
 * run from reading the candidate through the editor's permission and the length limit to the
 * reference and its description, and the first failed check returns a message for the user. A
 * selection that the body's list cannot find again also leaves a hint in the shared `hints` map.
 */
import type { DockElementContextPayload } from '#shared/chat/elements';
import { buildWordRangeRef } from '../../references/element-refs.ts';
import { MAX_PICK_TEXT } from '../../references/text-match.ts';
import { attempt, nodeIdOf, type ParagraphHint, type ParagraphReader, type WordEngine } from './engine.ts';
import { describeWordSelection, readWordSelection, type WordCandidate, type WordLocation } from './selection.ts';

const MAX_LABEL_TEXT = 120;
const MAX_HINTS = 200;

/**
 * Keyed by the code of the editor's refusal; other codes get the general message in
 * `pickSelection`.
 */
const REFUSALS: Record<string, string> = {
  notFound: '未找到该段落或选区（可能已删除或重载），请重新划选',
  locked: '该段落当前不可编辑（只读或受保护）',
  bound: '该段落受内容控件约束，暂不支持改写',
  unsupported: '该位置暂不支持对话改写，请重新划选',
  invalidArgs: '选区参数不合法，请重新划选',
};

const refuse = (error: string) => ({ ok: false as const, error });

interface PickContext {
  tabId: string;
  source?: string;
  docVersion: number;
  /** By reference. */
  hints: Map<string, ParagraphHint>;
  readParagraphText: ParagraphReader;
}

/** Turns the selection into an element for the chat. */
export function pickSelection(
  engine: WordEngine | undefined,
  context: PickContext,
): { ok: true; element: DockElementContextPayload } | { ok: false; error: string } {
  if (!engine) return refuse('编辑器尚未就绪，请稍后再试');
  const [candidate] = attempt(() => readWordSelection(engine, context)) ?? [];
  if (!candidate) return refuse('请在同一段落内划选要拾取的文字');
  const { paraId, nodeId, text, start, end } = candidate;
  // Only an explicit refusal stops the pick. If the question itself fails, `permission` is
  // undefined and the pick goes on.
  const permission = attempt(() => engine.can({ type: 'insertText', text }));
  if (permission?.ok === false) {
    console.warn('[word-editor] 划选拾取校验失败:', permission);
    return refuse(REFUSALS[permission.code] ?? '该选区暂不支持对话改写，请重新划选');
  }
  if (text.length > MAX_PICK_TEXT) return refuse('选区过长，请缩短划选范围后再拾取');

  const { tabId, source, docVersion, hints } = context;
  // The place only describes the element, so a failure here leaves its fields out instead of
  // refusing the pick.
  const location = attempt(() => describeWordSelection(engine, candidate, context)) ?? {};
  const ref = buildWordRangeRef(docVersion, paraId, text, start, end);
  const scope = attempt(() => engine.getActiveScope());
  if (scope?.kind !== 'body' || !nodeIdOf(engine, paraId)) {
    // A full map is emptied as a whole, so earlier references lose their hints when the 201st
    // arrives.
    if (hints.size >= MAX_HINTS) hints.clear();
    hints.set(ref, { nodeId, scope });
  }
  const element: DockElementContextPayload = {
    surfaceKind: 'docx',
    tabId,
    ref,
    capturedAt: Date.now(),
    ...(source && { source }),
    label: labelOf(text, location),
    text,
    editable: true,
    docVersion,
    fields: describePlace(candidate, location),
  };
  return { ok: true, element };
}

/**
 * Parts without a value drop out. Page 2, the body and paragraph 5 give `第 2 页 · 第 5 段 · 选中的文字：…`.
 */
function labelOf(text: string, { page, region, paragraphIndex }: WordLocation): string {
  return [
    page && `第 ${page} 页`,
    region !== '正文' && region,
    paragraphIndex && `第 ${paragraphIndex} 段`,
    `选中的文字：${text.replace(/\s+/g, ' ').slice(0, MAX_LABEL_TEXT)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function describePlace({ paraId, start, end }: WordCandidate, location: WordLocation): Record<string, string | number> {
  const { table } = location;
  const fields = Object.entries({
    元素类型: '文本选区',
    定位: paraId,
    起始: start,
    长度: end - start,
    页: location.page,
    节: location.section,
    区域: location.region,
    段落序号: location.paragraphIndex,
    总段落数: location.paragraphTotal,
    段落样式: location.paragraphStyle,
    段落长度: location.paragraphLength,
    上文: location.before,
    下文: location.after,
    表格行: table?.row,
    表格列: table?.column,
    表格尺寸: table && `${table.rows}×${table.columns}`,
  });
  // Drops only undefined, so a start of 0 stays. The length is `end - start`, which also counts
  // deleted characters that `text` lacks.
  return Object.fromEntries(fields.filter((field): field is [string, string | number] => field[1] !== undefined));
}
