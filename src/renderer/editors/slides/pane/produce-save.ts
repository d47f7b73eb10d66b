import type { PptComResult } from '#shared/bridge/pptx-com';
import type { EditorSlide, PptEditOperation } from '#shared/slides/model';
import { type SurgicalBaseline, refreshSurgicalBaseline } from '#shared/slides/save/baseline';
import { type BuiltPptx, buildSurgicalPptxBytes } from '#shared/slides/save/build';
import { collectPptComOperations } from '#shared/slides/save/office-operations';
import { describeMissing, describeWritten } from '#shared/slides/save/report';
import { diffPptTheme, hasPptThemeDelta, normalizeTheme } from '#shared/slides/theme';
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
  assignedSourceIds: Record<string, string>;
  /** Whether changes may be missing from the bytes. */
  isPartial: boolean;
  /** Whether the office application has written some of the changes, so that the bytes can't be built anew. */
  isFromOffice: boolean;
  /** Describes the bytes, whatever the user has changed since they were built. */
  nextBaseline: SurgicalBaseline;
}

const CANCELLED = '本次保存已取消，原文件未修改。';

/**
 * Builds the file with all changes since it was opened, or with those that can be written, if the user agrees. `saved`
 * is the file on disk. Returns undefined to save nothing.
 */
export async function produceSave(
  editor: SlideEditor,
  { opened, saved }: { opened: SurgicalBaseline; saved: SurgicalBaseline },
  host: SaveHost,
): Promise<ProducedSave | undefined> {
  try {
    const [theme, viewportRatio] = [editor.getSlideEditorTheme(), editor.getSlideEditorViewportRatio()];
    const delta = diffPptTheme(opened.theme, theme);
    if (hasPptThemeDelta(delta)) editor.applySlideEditorThemeDelta(delta);
    const slides = editor.getSlideEditorSlides();
    const strict = buildSurgicalPptxBytes(opened, slides, { theme, viewportRatio });
    const produced = ({ bytes, assignedSourceIds, slides: written }: BuiltPptx, isFromOffice = false): ProducedSave => {
      const nextBaseline = { buffer: bytes, slides: written, theme: normalizeTheme(theme), viewportRatio };
      return { bytes, slides, assignedSourceIds, isPartial: !strict.ok, isFromOffice, nextBaseline };
    };
    if (strict.ok) return produced(strict);

    const options = { theme, viewportRatio, allowNonTextChanges: true, saved: saved.slides };
    const build = (baseline: SurgicalBaseline) => buildSurgicalPptxBytes(baseline, slides, options);
    const direct = build(opened);
    if (!direct.ok) {
      const advice = '请只修改文字，或使用本地 PowerPoint/WPS 编辑。';
      await host.alert(`无法安全保存：${direct.reason}。\n\n${CANCELLED}${advice}`);
      return undefined;
    }
    const office = await saveInOffice({ saved, direct, slides, reason: strict.reason }, host);
    if (office === 'cancelled') return undefined;
    if (office) {
      const built = build(office);
      if (!built.ok) throw new Error(built.reason);
      if (built.missing.size > 0) {
        await host.alert(
          `有些改动本机 Office 也无法写入（${describeMissing(built.missing)}），仍未保存，请在 PowerPoint/WPS 里完成。\n\n` +
            `这次保存了 ${describeWritten(saved.slides, built.slides)}。`,
        );
      }
      return produced(built, true);
    }
    return (await agreesToPart({ saved, direct, reason: strict.reason }, host)) ? produced(direct) : undefined;
  } catch (error) {
    await host.alert(`无法安全保存：${error instanceof Error ? error.message : String(error)}。\n\n${CANCELLED}`);
    return undefined;
  }
}

interface PartialSave {
  saved: SurgicalBaseline;
  /** The file with all that can be written without the office application. */
  direct: BuiltPptx;
  /** Why that isn't everything. */
  reason: string;
}

/** Has the office application write what nothing else can. Returns the resulting file, or undefined if it can't help. */
async function saveInOffice(
  { saved, direct, slides, reason }: PartialSave & { slides: EditorSlide[] },
  host: SaveHost,
): Promise<SurgicalBaseline | 'cancelled' | undefined> {
  const rest = collectPptComOperations({ ...saved, slides: direct.slides }, slides);
  // It edits the file on disk, where the slides may still have another order.
  const isOrdered = collectPptComOperations(saved, slides).ok;
  if (!isOrdered || !rest.ok || rest.operations.length === 0 || !host.applyInOffice) return undefined;
  const isAgreed = await host.confirm(
    `检测到 A 无法直接写回的改动（${reason}），需要通过本机 PowerPoint/WPS 保存。\n\n` +
      '保存期间可能短暂出现 Office/WPS 窗口；未编辑内容由本机 Office 原样保留。\n是否继续？',
  );
  if (!isAgreed) return 'cancelled';
  const result = await host.applyInOffice(rest.operations);
  if (result.ok && result.base64) {
    const partial = { previous: saved, operations: rest.operations };
    return refreshSurgicalBaseline(decodeBase64(result.base64), slides, saved.theme, saved.viewportRatio, partial);
  }
  const error = (!result.ok && result.error) || '未知错误';
  await host.alert(`本机 Office 保存失败：${error}。\n\n将尝试只保存其他改动，原文件暂时不动。`);
  return undefined;
}

async function agreesToPart({ saved, direct, reason }: PartialSave, host: SaveHost): Promise<boolean> {
  const missing = describeMissing(direct.missing);
  const written = describeWritten(saved.slides, direct.slides);
  if (written) {
    return host.confirm(
      `检测到非文字改动（${missing}），当前版本无法无损写回这些改动。\n\n` +
        `点击“确定”只保存 ${written}，保留原始版式；上述改动不会写入原文件，请在 PowerPoint/WPS 里完成。\n` +
        '点击“取消”放弃保存。',
    );
  }
  const addedNote = reason.includes('新增') ? '\n新增元素不会被写入原文件。' : '';
  await host.alert(
    `检测到非文字改动（${missing}），但没有可无损保存的文字修改。\n\n` +
      `${CANCELLED}位置/尺寸/样式等改动请使用本地 PowerPoint/WPS。${addedNote}`,
  );
  return false;
}
