/*
 * Writes the differences between the baseline snapshots and the editor's slides into the original
 * package, and returns the new bytes with snapshots of what they hold. The slides are compared
 * first and then written one after another, either whole or as a run of single changes; slide
 * order, page size and theme follow at the end. All steps share one record with the archive, the
 * assigned ids and the changes left out. A change that can't be written is thrown with its own
 * error code, which the entry point turns into a failed result.
 */
import { EditableArchive } from '../../files/editable-archive.ts';
import { ZarnError, errorCode } from '../../lib/errors.ts';
import type { EditorSlide, PptTheme } from '../model.ts';
import { createNewImageShapeXml, createNewTextShapeXml, insertShapeBlock } from '../patch/new-shapes.ts';
import {
  PRESENTATION,
  addSlideImageRel,
  ensureMediaPart,
  listSlideEntries,
  patchNotesSlide,
  patchPresentationSlideSize,
  readSlideSizeEmu,
  relatedPart,
  reorderSlideList,
} from '../patch/package.ts';
import { patchPictureImageStyle } from '../patch/picture.ts';
import { freeShapeIds } from '../patch/shape.ts';
import { type ShapePatch, patchSlideXml } from '../patch/slide-shapes.ts';
import { patchSlideBackground, patchSlideTransition, replaceSlideTiming } from '../patch/slide.ts';
import { patchThemeXml } from '../patch/theme.ts';
import { buildTimingXml, readSlideAnimations } from '../patch/timing.ts';
import type { ElementSnapshot } from '../snapshot/element.ts';
import { diffImageStyle, normalizeImageStyle } from '../snapshot/image-style.ts';
import type { SlideSnapshot } from '../snapshot/slide.ts';
import { diffPptTheme, hasPptThemeDelta } from '../theme.ts';
import type { SurgicalBaseline } from './baseline.ts';
import { type SlideChange, compareSlide, compareSlides, isReordered, shapePatchOf, slideRefusals } from './changes.ts';
import type { MissingChanges } from './report.ts';
import { singleChanges } from './single-changes.ts';

export interface SurgicalBuildOptions {
  theme?: PptTheme;
  viewportRatio?: number;
  /** Leaves out the changes that can't be written, instead of refusing all. */
  allowNonTextChanges?: boolean;
  /** What the last save wrote. Elements that were removed since, but must stay in the file, stay as they are there. */
  saved?: SlideSnapshot[];
}

export interface BuiltPptx {
  ok: true;
  bytes: Uint8Array<ArrayBuffer>;
  /** What the bytes hold. */
  slides: SlideSnapshot[];
  assignedSourceIds: Record<string, string>;
  /** Empty without `allowNonTextChanges`. */
  missing: MissingChanges;
}

export type SurgicalBuildResult = BuiltPptx | { ok: false; reason: string };

interface Build {
  archive: EditableArchive;
  slideCx: number;
  media: Map<string, string>;
  assignedSourceIds: Record<string, string>;
  missing: MissingChanges;
  saved: SlideSnapshot[];
}

const REFUSED = 'SAVE_REFUSED';

function refuse(reason: string): never {
  throw new ZarnError(reason, REFUSED);
}

/** Writes the differences into a copy of the file. Throws if the file is damaged. */
export function buildSurgicalPptxBytes(
  baseline: SurgicalBaseline,
  slides: readonly EditorSlide[],
  options: SurgicalBuildOptions,
): SurgicalBuildResult {
  const compared = compareSlides(baseline.slides, slides);
  if (!compared.ok) return compared;
  const { changes } = compared;
  const archive = new EditableArchive(baseline.buffer);
  try {
    const entries = listSlideEntries(archive);
    if (entries.length !== changes.length) refuse('页顺序无法匹配原始文件');
    const slideCx = readSlideSizeEmu(archive)?.cx ?? refuse('无法读取幻灯片尺寸');
    const { saved = [] } = options;
    const build: Build = { archive, slideCx, media: new Map(), assignedSourceIds: {}, missing: new Map(), saved };
    const write = options.allowNonTextChanges ? writePossible : writeSlide;
    // The index counts in the file, the position in the editor. If the file's third slide was
    // moved to the front, `entries[2]` is written and its refusals are reported for page 1. The
    // entries were listed before `writeDeck` reorders the slides, so the indexes still fit.
    const written = changes.map((change, position) => write(build, entries[change.index]!.path, change, position + 1));
    writeDeck(build, baseline, changes, options);
    const { assignedSourceIds, missing } = build;
    return { ok: true, bytes: archive.toBytes(), slides: written, assignedSourceIds, missing };
  } catch (error) {
    // Only refusals become a result; other errors go on to the caller. Either way the half-edited
    // archive is dropped, because `toBytes` runs last.
    if (errorCode(error) !== REFUSED) throw error;
    return { ok: false, reason: (error as Error).message };
  }
}

/**
 * The slide is written back only if `edit` returns XML. A null from it is a refusal, as is a
 * missing slide, and the part then keeps its former content.
 */
function editSlide({ archive }: Build, path: string, edit: (xml: string) => string | null, failure: string): void {
  archive.write(path, edit(archive.read(path) ?? refuse('幻灯片文件不存在')) ?? refuse(failure));
}

/** Writes each change on its own, so that none has to wait for another that can't be written. */
function writePossible(build: Build, path: string, change: SlideChange, page: number): SlideSnapshot {
  const { missing, saved } = build;
  const { index, before, after, pairs } = change;
  const miss = (reason: string) => missing.set(reason, (missing.get(reason) ?? new Set()).add(page));
  const last = saved.find(({ sourceId }) => sourceId === before.sourceId)?.elements ?? [];
  // The archive starts from the baseline, so what an earlier save wrote to an element has to be
  // written again if the user then removed it but the removal can't be saved. Such an element
  // takes its state from the last save, if that had it.
  const elements = before.elements.map((element) => {
    const isRemoved = !pairs.some((pair) => pair.before === element);
    return (isRemoved && last.find(({ slideEditorId }) => slideEditorId === element.slideEditorId)) || element;
  });
  const ofRemoved = singleChanges(compareSlide(index, before, { ...before, elements }));
  // This moves on only when a change succeeds. The next change is applied to, and compared with,
  // the last written state, so a refused one doesn't block those after it.
  let written = before;
  for (const { apply } of [...ofRemoved, ...singleChanges(change)]) {
    try {
      written = writeSlide(build, path, compareSlide(index, written, apply(written)));
    } catch (error) {
      if (errorCode(error) !== REFUSED) throw error;
      miss((error as Error).message);
    }
  }
  // Removed elements and a changed stacking order are not among the single changes, so they come
  // to light only in this last comparison.
  slideRefusals(compareSlide(index, written, after)).forEach(miss);
  return written;
}

/** Writes all changes of the slide, and returns what the file then holds. */
function writeSlide(build: Build, path: string, change: SlideChange): SlideSnapshot {
  const { before, after, pairs } = change;
  const edit = (patch: (xml: string) => string | null, failure: string) => editSlide(build, path, patch, failure);
  // Checked before the first edit, so that a slide with such a change is left untouched. Only the
  // first reason is reported.
  const [refusal] = slideRefusals(change);
  if (refusal) refuse(refusal);

  const patches = new Map<string, ShapePatch>();
  for (const pair of pairs) {
    const patch = shapePatchOf(pair);
    if (patch) patches.set(pair.before.sourceId, patch);
  }
  if (patches.size > 0) edit((xml) => patchSlideXml(xml, patches, build.slideCx), '元素的改动无法定位到 OOXML');
  // Must come before the animations, which may belong to an element that gets its source id only
  // here.
  const sourceIds = writeAddedElements(build, path, change);

  if (before.remark !== after.remark) {
    const notes = patchNotesSlide(build.archive, path, after.remark);
    if (!notes.ok) refuse(notes.reason);
  }
  if (before.turningMode !== after.turningMode) {
    edit((xml) => patchSlideTransition(xml, after.turningMode || 'no'), '该切换效果无法写回');
  }
  if (before.backgroundSignature !== after.backgroundSignature) {
    const { background } = after;
    const relId = background.type === 'image' ? addImage(build, path, background.image) : undefined;
    edit((xml) => patchSlideBackground(xml, background, relId), '该背景无法写回');
  }
  if (before.animationsSignature !== after.animationsSignature) {
    const animations = after.animations.map(({ elId, ...animation }) => ({
      ...animation,
      sourceId: sourceIds.get(elId) || refuse('动画的元素不在原文件中'),
    }));
    const timing = buildTimingXml(animations) ?? refuse('该动画效果无法写回');
    // A falsy result of `readSlideAnimations` refuses the edit before the timing is replaced. An
    // empty list is truthy and lets it go on.
    edit((xml) => readSlideAnimations(xml) && replaceSlideTiming(xml, timing), '该页已有其他程序制作的动画');
  }
  // The added elements are part of the file now, so they get their source ids and lose `newText`
  // and `newImage`. A later comparison with this snapshot then finds them as existing elements.
  const elements = after.elements.map(({ newText: _newText, newImage: _newImage, ...element }) => ({
    ...element,
    sourceId: sourceIds.get(element.slideEditorId) ?? '',
  }));
  return { ...after, elements };
}

function addImage({ archive, media }: Build, slidePath: string, dataUrl: string): string | undefined {
  const mediaPath = ensureMediaPart(archive, dataUrl, media);
  return mediaPath ? addSlideImageRel(archive, slidePath, mediaPath) : undefined;
}

/** Returns the source ids of all the slide's elements, by their ids in the editor. */
function writeAddedElements(build: Build, path: string, { after, pairs, added }: SlideChange): Map<string, string> {
  const sourceIds = new Map(pairs.map((pair) => [pair.after.slideEditorId, pair.before.sourceId]));
  for (const element of added) {
    // Computed anew for each element, because those added earlier in the loop have ids by now.
    // With A (2), new N1, new N2 and B (3), N1 goes between 2 and 3. If N1 gets id 4, N2 then goes
    // between 4 and 3.
    const neighbours = after.elements.map(({ slideEditorId }) => sourceIds.get(slideEditorId));
    const position = after.elements.indexOf(element);
    const [previousId, nextId] = [
      neighbours.slice(0, position).findLast(Boolean),
      neighbours.slice(position).find(Boolean),
    ];
    let id = '';
    const insert = (xml: string) => {
      // The id is picked from the XML as it stands after the earlier insertions, so it can only be
      // known inside the edit. The map below needs it too.
      id = freeShapeIds(xml)();
      const shape = newShapeXml(build, path, element, id);
      return shape && insertShapeBlock(xml, shape, previousId, nextId);
    };
    editSlide(build, path, insert, '新增元素无法写入该页');
    sourceIds.set(element.slideEditorId, id);
    build.assignedSourceIds[element.slideEditorId] = id;
  }
  return sourceIds;
}

function newShapeXml(build: Build, path: string, element: ElementSnapshot, id: string): string | null {
  const { slideCx } = build;
  if (!element.newImage) return createNewTextShapeXml(element, id, slideCx);
  const relId = addImage(build, path, element.newImage.dataUrl) ?? refuse('新增图片的格式不受支持');
  // Compared with the style of an image without settings, so that only what differs from it is
  // patched in.
  const style = diffImageStyle(normalizeImageStyle({}), element.imageStyle!);
  return patchPictureImageStyle(createNewImageShapeXml(element, id, relId, slideCx), style, slideCx);
}

function writeDeck(
  { archive, missing }: Build,
  baseline: SurgicalBaseline,
  changes: SlideChange[],
  options: SurgicalBuildOptions,
): void {
  // File indexes in the editor's order: [2, 0, 1] puts the file's third slide first. A failure
  // with the order or the page size refuses the whole save, even with `allowNonTextChanges`.
  const order = changes.map(({ index }) => index);
  if (isReordered(changes) && !reorderSlideList(archive, order)) refuse('页顺序无法写回');

  const ratio = options.viewportRatio;
  if (ratio && ratio !== baseline.viewportRatio && !patchPresentationSlideSize(archive, ratio))
    refuse('页面比例无法写回');

  const delta = diffPptTheme(baseline.theme, options.theme);
  if (!hasPptThemeDelta(delta)) return;
  // The presentation names the theme of its first master.
  const path = relatedPart(archive, PRESENTATION, 'theme');
  // A missing theme part and a failed patch end the same way. The reason gets an empty set of
  // pages, because the theme belongs to the whole deck.
  const theme = path && patchThemeXml(archive.read(path) ?? '', delta);
  if (theme) archive.write(path, theme);
  else if (options.allowNonTextChanges) missing.set('主题无法写回', new Set());
  else refuse('主题无法写回');
}
