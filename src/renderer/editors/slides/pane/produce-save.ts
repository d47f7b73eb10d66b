import type { PptComResult } from '#shared/bridge/pptx-com';
import type { EditorSlide, PptEditOperation } from '#shared/slides/model';
import { type SurgicalBaseline, refreshSurgicalBaseline, withSourceIds } from '#shared/slides/save/baseline';
import { buildSurgicalPptxBytes } from '#shared/slides/save/build';
import { collectPptComOperations } from '#shared/slides/save/office-operations';
import { diffPptTheme, hasPptThemeDelta } from '#shared/slides/theme';
import { decodeBase64 } from '../../../previews/preview-bytes.ts';
import type { SlideEditor } from '../model/slide-editor.ts';

export interface SaveHost {
  alert(message: string): Promise<unknown>;
  confirm(message: string): Promise<boolean>;
  /** Absent if the file on disk is not the one that the baseline describes. */
  applyInOffice?(operations: PptEditOperation[]): Promise<PptComResult>;
}

export interface ProducedSave {
  bytes: Uint8Array;
  /** What the bytes were built from. */
  slides: EditorSlide[];
  assignedSourceIds?: Record<string, string>;
  /** The bytes can't be built anew from the opened file, and some changes may be missing from them. */
  isPartial?: boolean;
  /** The bytes have all changes to texts, but perhaps no others. */
  hasOnlyTexts?: boolean;
  /** Describes the bytes, whatever the user has changed since they were built. */
  nextBaseline(): SurgicalBaseline;
}

const CANCELLED = '本次保存已取消，原文件未修改。';

/**
 * Builds the file with all changes to `opened`, or else `saved` with those that the user agrees to. Returns undefined to
 * save nothing.
 */
export async function produceSave(
  editor: SlideEditor,
  { opened, saved }: { opened: SurgicalBaseline; saved(): SurgicalBaseline },
  host: SaveHost,
): Promise<ProducedSave | undefined> {
  try {
    const [theme, viewportRatio] = [editor.getSlideEditorTheme(), editor.getSlideEditorViewportRatio()];
    const delta = diffPptTheme(opened.theme, theme);
    if (hasPptThemeDelta(delta)) editor.applySlideEditorThemeDelta(delta);
    const slides = editor.getSlideEditorSlides();
    const produce = (baseline: SurgicalBaseline): ProducedSave | string => {
      const strict = buildSurgicalPptxBytes(baseline, slides, { theme, viewportRatio });
      if (!strict.ok) return strict.reason;
      const { bytes, assignedSourceIds } = strict;
      const written = withSourceIds(slides, assignedSourceIds);
      return {
        bytes,
        slides,
        assignedSourceIds,
        nextBaseline: () => refreshSurgicalBaseline(bytes, written, theme, viewportRatio),
      };
    };
    const produced = produce(opened);
    if (typeof produced !== 'string') return produced;
    return await producePartialSave({ previous: saved(), slides, reason: produced, produceRest: produce }, host);
  } catch (error) {
    await host.alert(`无法安全保存：${error instanceof Error ? error.message : String(error)}。\n\n${CANCELLED}`);
    return undefined;
  }
}

interface PartialSaveInput {
  previous: SurgicalBaseline;
  slides: EditorSlide[];
  /** Why not everything can be written directly. */
  reason: string;
  /** Writes all that is missing from this file, or returns why it can't. */
  produceRest(written: SurgicalBaseline): ProducedSave | string;
}

async function producePartialSave(
  { previous, slides, reason, produceRest }: PartialSaveInput,
  host: SaveHost,
): Promise<ProducedSave | undefined> {
  const produced = (bytes: Uint8Array, operations?: PptEditOperation[]): ProducedSave => ({
    bytes,
    slides,
    isPartial: true,
    hasOnlyTexts: true,
    nextBaseline: () =>
      refreshSurgicalBaseline(bytes, slides, previous.theme, previous.viewportRatio, { previous, operations }),
  });

  const office = collectPptComOperations(previous, slides);
  if (office.ok && office.operations.length > 0 && host.applyInOffice) {
    const isAgreed = await host.confirm(
      `检测到 A 无法直接写回的改动（${reason}），需要通过本机 PowerPoint/WPS 保存。\n\n` +
        '保存期间可能短暂出现 Office/WPS 窗口；未编辑内容由本机 Office 原样保留。\n是否继续？',
    );
    if (!isAgreed) return undefined;
    const result = await host.applyInOffice(office.operations);
    if (result.ok && result.base64) {
      const saved = produced(new Uint8Array(decodeBase64(result.base64)), office.operations);
      const complete = produceRest(saved.nextBaseline());
      if (typeof complete !== 'string') return { ...complete, isPartial: true };
      await host.alert(
        `有些改动本机 Office 也无法写入（${complete}），仍未保存，请在 PowerPoint/WPS 里完成。\n\n` +
          '这次只保存了文字、位置、大小和填充的改动，备注等其他改动也还没有保存。',
      );
      return saved;
    }
    const error = (!result.ok && result.error) || '未知错误';
    await host.alert(`本机 Office 保存失败：${error}。\n\n将尝试只保存文字改动，原文件暂时不动。`);
  }

  const texts = buildSurgicalPptxBytes(previous, slides, { allowNonTextChanges: true });
  const addedNote = reason.includes('新增') ? '\n新增元素不会被写入原文件。' : '';
  if (!texts.ok) {
    await host.alert(`无法安全保存：${texts.reason}。\n\n${CANCELLED}请只修改文字，或使用本地 PowerPoint/WPS 编辑。`);
    return undefined;
  }
  if (texts.textChanges === 0) {
    await host.alert(
      `检测到非文字改动（${reason}），但没有可无损保存的文字修改。\n\n` +
        `${CANCELLED}位置/尺寸/样式等改动请使用本地 PowerPoint/WPS。${addedNote}`,
    );
    return undefined;
  }
  const isAgreed = await host.confirm(
    `检测到非文字改动（${reason}），当前版本无法无损写回这些改动。\n\n` +
      `点击“确定”只保存 ${texts.textChanges} 处文字改动，保留原始版式；位置/尺寸/样式等改动不会写入原文件。${addedNote}\n` +
      '点击“取消”放弃保存。',
  );
  return isAgreed ? produced(texts.bytes) : undefined;
}
