/*
 * Works out how the editor's slides differ from the snapshots of the file, and which of the
 * differences can be written. Slides are matched first, then their elements are paired. For each
 * pair, `shapePatchOf` collects what can be patched, while `elementRefusal` names a change that
 * can't be, and `slideRefusals` adds the reasons that concern the slide's list of elements. A
 * writer should ask for the refusals first, since a patch leaves such changes out silently.
 */
import type { EditorSlide } from '../model.ts';
import type { ShapeGeometry } from '../patch/shape.ts';
import type { ShapePatch } from '../patch/slide-shapes.ts';
import type { ElementSnapshot } from '../snapshot/element.ts';
import { hasFormatChange } from '../snapshot/formatting.ts';
import { diffImageStyle, unsupportedImageFilters } from '../snapshot/image-style.ts';
import { type SlideSnapshot, matchSlideOrder, snapshotSlides } from '../snapshot/slide.ts';
import { diffTableStyles, diffTableTexts } from '../snapshot/table-styles.ts';

export interface ElementPair {
  /**
   * The same object as in the slide's `before.elements`, not a copy. Callers look it up by
   * identity.
   */
  before: ElementSnapshot;
  after: ElementSnapshot;
}

export interface SlideChange {
  /** The slide's position in the file. */
  index: number;
  before: SlideSnapshot;
  after: SlideSnapshot;
  /** In the current order. */
  pairs: ElementPair[];
  added: ElementSnapshot[];
}

/** Pairs the current slides and elements with those of the file. The result is in the editor's order. */
export function compareSlides(
  baseline: SlideSnapshot[],
  slides: readonly EditorSlide[],
): { ok: true; changes: SlideChange[] } | { ok: false; reason: string } {
  const current = snapshotSlides(slides);
  const match = matchSlideOrder(baseline, current);
  if (!match.ok) return match;
  const changes = match.order.map((index, position) => compareSlide(index, baseline[index]!, current[position]!));
  return { ok: true, changes };
}

/**
 * An element of the file without a partner goes into neither list, so removals show only as
 * elements that `pairs` lacks. A source id unknown to this slide makes the element an added one,
 * even if its editor id matches.
 */
export function compareSlide(index: number, before: SlideSnapshot, after: SlideSnapshot): SlideChange {
  const change: SlideChange = { index, before, after, pairs: [], added: [] };
  for (const element of after.elements) {
    // An undo can take back the source id that a save assigned, but the element's own id stays.
    const old = before.elements.find(({ sourceId, slideEditorId }) =>
      element.sourceId ? sourceId === element.sourceId : slideEditorId === element.slideEditorId,
    );
    if (old) change.pairs.push({ before: old, after: element });
    else change.added.push(element);
  }
  return change;
}

/** Whether a save can add the element to a slide. */
export const isCreatable = ({ newText, newImage }: ElementSnapshot) => Boolean(newText ?? newImage);

export const isReordered = (changes: SlideChange[]) => changes.some(({ index }, position) => index !== position);

export const hasTextChange = ({ before, after }: ElementPair) => after.type !== 'table' && before.text !== after.text;

/**
 * One changed value is enough to return the whole geometry, so a move from left 10 to 20 also
 * carries top, width and rotation. A line's height is left undefined, although a change of it
 * still counts as a move.
 */
export function changedGeometry({ before, after }: ElementPair): ShapeGeometry | undefined {
  const { left, top, width, height, rotate } = after;
  const isMoved = (['left', 'top', 'width', 'height', 'rotate'] as const).some((key) => before[key] !== after[key]);
  return isMoved ? { left, top, width, height: after.type === 'line' ? undefined : height, rotate } : undefined;
}

/** Returns undefined if nothing that can be written has changed. */
export function shapePatchOf(pair: ElementPair): ShapePatch | undefined {
  const { before, after } = pair;
  const changed = (key: 'defaultColor' | 'defaultFontName' | 'lineColor' | 'fill') =>
    before[key] === after[key] ? undefined : after[key];
  const [color, fontName] = [changed('defaultColor'), changed('defaultFontName')];
  const cellTexts = diffTableTexts(before.tableCells, after.tableCells);
  const tableStyles = diffTableStyles(before.tableStyles, after.tableStyles);
  const isRestyled = before.imageStyleSignature !== after.imageStyleSignature;
  // An undefined member means that nothing is to be written for it. An empty table diff becomes
  // undefined too, or else the check below would take every unchanged table for a changed one.
  const patch: ShapePatch = {
    text: hasTextChange(pair) ? after.text : undefined,
    textStyle: color || fontName ? { color, fontName } : undefined,
    lineColor: changed('lineColor'),
    fill: changed('fill'),
    cellTexts: cellTexts?.length ? cellTexts : undefined,
    tableStyles: tableStyles?.length ? tableStyles : undefined,
    imageStyle: isRestyled && before.imageStyle ? diffImageStyle(before.imageStyle, after.imageStyle!) : undefined,
    geometry: changedGeometry(pair),
  };
  return Object.values(patch).some((member) => member !== undefined) ? patch : undefined;
}

export function filterRefusal({ imageStyle }: ElementSnapshot): string | undefined {
  const labels = unsupportedImageFilters(imageStyle?.filters ?? {});
  return labels.length > 0 ? `图片滤镜无法写回：${labels.join('、')}` : undefined;
}

function elementRefusal(pair: ElementPair): string | undefined {
  const { before, after } = pair;
  const differs = (key: keyof ElementSnapshot) => before[key] !== after[key];
  // The diffs return nothing if the tables can't be compared cell by cell. An empty list, which
  // stands for equal tables, is truthy and passes.
  const isResized =
    !diffTableTexts(before.tableCells, after.tableCells) || !diffTableStyles(before.tableStyles, after.tableStyles);
  if (isResized) return '表格行列数已变化';
  if (differs('tableThemeSignature')) return '表格主题已修改';
  if (differs('groupId')) return '元素的组合已变化';
  if (differs('src')) return '图片已替换';
  if (differs('styleSignature')) return '元素样式已修改';
  if (differs('type') || differs('otherSignature')) return '元素的内容或形状已修改';
  if (differs('contentStyleSignature') && hasFormatChange(before.paragraphs, after.paragraphs))
    return '文字的局部格式已修改';
  // Patches are keyed by source id, so without one there is no way to find the shape.
  if (!before.sourceId && shapePatchOf(pair)) return '修改的元素在原文件中没有标识';
  // Filters are judged only if they changed. An unsupported filter that was there before must not
  // block other edits.
  return JSON.stringify(before.imageStyle?.filters) === JSON.stringify(after.imageStyle?.filters)
    ? undefined
    : filterRefusal(after);
}

/** Names the changes of the slide's elements that no patcher can write. */
export function slideRefusals({ before, pairs, added }: SlideChange): string[] {
  const reasons = [...pairs.map(elementRefusal), ...added.map(filterRefusal)];
  // The paired elements in file order, while `pairs` is in editor order, so any mismatch means a
  // changed stacking order. From A, B, C, removing B gives A, C on both sides and counts as a
  // removal only. C, A against A, C counts as both.
  const kept = before.elements.filter((element) => pairs.some((pair) => pair.before === element));
  // Each `unshift` puts its reason in front of the earlier ones. This matters because `writeSlide`
  // reports just the first.
  if (pairs.some((pair, position) => pair.before !== kept[position])) reasons.unshift('元素的前后层级已变化');
  if (kept.length < before.elements.length) reasons.unshift('元素已删除');
  // A copy of an element of the file has a source id that this slide doesn't know.
  if (!added.every(isCreatable)) reasons.unshift('新增了文本框和图片以外的元素');
  return reasons.filter((reason) => reason !== undefined);
}

/** Whether the slides differ from the file, as they may after a save that wrote only some of the changes. */
export function hasUnsavedChanges(baseline: { slides: SlideSnapshot[] }, slides: readonly EditorSlide[]): boolean {
  const compared = compareSlides(baseline.slides, slides);
  if (!compared.ok || isReordered(compared.changes)) return true;
  // `slideRefusals` and `shapePatchOf` look at elements only, so the slide's own fields are
  // compared here. Added elements are checked separately, because one that can be created may
  // cause no refusal.
  const keys = ['remark', 'turningMode', 'backgroundSignature', 'animationsSignature'] as const;
  return compared.changes.some(
    (change) =>
      change.added.length > 0 ||
      keys.some((key) => change.before[key] !== change.after[key]) ||
      slideRefusals(change).length > 0 ||
      change.pairs.some(shapePatchOf),
  );
}
