import type { DockElementContextPayload } from '#shared/chat/elements';
import type { DockEditResult } from '../../../dock/index.ts';
import { buildPptElementRef, parseEditorElementRef } from '../../references/element-refs.ts';
import { MAX_PICK_TEXT, textMatches } from '../../references/text-match.ts';
import { holdsText } from '../model/elements.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { ELEMENT_ID_PREFIX, type PptHit } from '../view/hit.ts';

const LABEL_TEXT_LIMIT = 120;
const MISMATCH_TEXT_LIMIT = 80;

interface PickRequest {
  tabId: string;
  docVersion: number;
  source?: string;
  editor: SlideEditor;
  hit: PptHit;
  capturedAt?: number;
  /** For a comment from the element's own menu, where another element can't be picked instead. */
  forComment?: boolean;
}

/** Describes an element of the current slide for the agent. */
export function buildPptPickPayload(request: PickRequest): DockElementContextPayload | undefined {
  const { tabId, docVersion, source, editor, hit, capturedAt = Date.now(), forComment } = request;
  const { elementId, cell } = hit;
  const index = editor.getSlideEditorSlideIndex();
  const element = editor.getSlideEditorElement(index, elementId);
  if (!element) return undefined;
  const ordinal = editor.getSlideEditorElementOrdinal(index, elementId);
  const text = editor.getSlideEditorElementText(index, elementId, cell).slice(0, MAX_PICK_TEXT);
  const isEditable = cell !== undefined || holdsText(element);
  const place = `第 ${index + 1} 页 · ${element.type}${cell ? ` 第${cell.row}行第${cell.col}列` : ''}`;
  return {
    surfaceKind: 'pptx',
    tabId,
    ref: buildPptElementRef(docVersion, index + 1, elementId, cell),
    capturedAt,
    ...(source && { source }),
    label: text ? `${place}：${text.slice(0, LABEL_TEXT_LIMIT)}` : place,
    ...(text && { text }),
    ...(isEditable && { editable: true }),
    docVersion,
    fields: {
      页: index + 1,
      元素类型: element.type,
      元素ID: elementId,
      元素序号: ordinal,
      ...(cell && { 行: cell.row, 列: cell.col }),
      ...(!isEditable && !forComment && { 提示: '该元素类型暂不支持即时改写；请点选文本、形状或表格单元格' }),
    },
  };
}

export function readPptText(editor: SlideEditor, ref: string, docVersion: number): string | undefined {
  const target = parseEditorElementRef(ref);
  if (target?.kind !== 'ppt-element' || target.docVersion !== docVersion) return undefined;
  const { slide, elementId, cell } = target;
  if (!editor.getSlideEditorElement(slide - 1, elementId)) return undefined;
  return editor.getSlideEditorElementText(slide - 1, elementId, cell);
}

export function writePptText(
  editor: SlideEditor,
  ref: string,
  text: string,
  expected: string | undefined,
  docVersion: number,
): DockEditResult {
  const target = parseEditorElementRef(ref);
  if (target?.kind !== 'ppt-element') return { ok: false, code: 'STALE_REF', message: '不是演示元素引用' };
  if (target.docVersion !== docVersion) return { ok: false, code: 'STALE_REF', message: '文档版本已变化' };
  const { slide, elementId, cell } = target;
  if (!editor.getSlideEditorElement(slide - 1, elementId)) {
    return { ok: false, code: 'NOT_FOUND', message: '元素已不存在（可能已删除或重载）' };
  }
  const current = editor.getSlideEditorElementText(slide - 1, elementId, cell);
  if (!textMatches(current, expected)) {
    const message = `元素文本已变化（现为「${current.slice(0, MISMATCH_TEXT_LIMIT)}」），请重新拾取`;
    return { ok: false, code: 'VALUE_MISMATCH', message };
  }
  const node = editor.state.isTyping && document.getElementById(ELEMENT_ID_PREFIX + elementId);
  if (node && node.contains(document.activeElement))
    return { ok: false, code: 'VALUE_MISMATCH', message: '用户正在编辑这个元素，请稍后重试' };
  return editor.updateSlideEditorElementTextAt(slide - 1, elementId, text, cell)
    ? { ok: true, dirty: true }
    : { ok: false, code: 'UNSUPPORTED', message: '该元素类型不支持文本写回' };
}

export function locatePptElement(editor: SlideEditor, ref: string, docVersion: number): boolean {
  const target = parseEditorElementRef(ref);
  if (target?.kind !== 'ppt-element' || target.docVersion !== docVersion) return false;
  if (!editor.getSlideEditorElement(target.slide - 1, target.elementId)) return false;
  editor.setSlideEditorSlideIndex(target.slide - 1);
  editor.setSlideEditorActiveElementId(target.elementId);
  // A zoomed slide is larger than the stage. The element may be drawn only now.
  requestAnimationFrame(() => {
    document
      .getElementById(ELEMENT_ID_PREFIX + target.elementId)
      ?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
  return true;
}
