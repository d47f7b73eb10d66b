/*
 * Collects what lies on the sheets beside their cells: comments, charts, pictures and shapes. The
 * XML of a sheet is first searched for features that can't be drawn. Its relationships then lead
 * to the comments and the drawing, and the drawing leads on to charts and images. These parts are
 * read through `readPart`, so that one that throws costs no more than itself and leaves its name
 * in `omitted`. In the editor, comments are passed over and shapes are just named as omitted.
 */
import { type OfficeArchive, isRelationship, readArchiveText, readRelationships } from '../../files/office-archive.ts';
import { asStored } from '../../files/photo-turn.ts';
import type { Workbook } from '../model.ts';
import { parseSheetOutline, resolveWorkbookSheets, splitSheet } from '../package/outline.ts';
import type { ThemePalette } from '../theme.ts';
import { parseDrawingAnchors } from './anchors.ts';
import { parseChart } from './chart.ts';
import { parseComments } from './comments.ts';
import { findOmittedChartParts } from './omitted-chart-parts.ts';
import { packShapes } from './shapes.ts';
import type { DrawingAnchor, SheetArtifacts } from './types.ts';

/**
 * It is the same for all sheets, so it is built once and handed down.
 */
interface Reading {
  archive: OfficeArchive;
  workbook: Workbook;
  palette: ThemePalette;
  isEditor: boolean;
  themeXml: string | undefined;
}

/** What a sheet may have and the preview can't draw. Newer programs store data bars in the old way too. */
const OMITTED = {
  从右到左的布局: /<(?:\w+:)?sheetView\s[^<>]*rightToLeft=["'](?:1|true)/,
  迷你图: /<\w+:sparkline>/,
  部分条件格式: /<x14:cfRule (?![^<>]*"dataBar")/,
};
/** Cells with a picture hold a formula or an error in its place. */
const CELL_PICTURE = /<f>(?:_xlfn\.)?(?:DISPIMG|IMAGE)\(|\svm="\d+"><v>#VALUE!/;
export const OMITTED_CHARTS = '部分图表';
const MEDIA_TYPES = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['svg', 'image/svg+xml'],
  ['bmp', 'image/bmp'],
  ['tif', 'image/tiff'],
  ['tiff', 'image/tiff'],
]);

/**
 * Goes by the extension alone, in upper or lower case: `image1.JPG` gives `image/jpeg`. A PNG file
 * and an unknown extension give `image/png`.
 */
export function mediaType(path: string): string {
  return MEDIA_TYPES.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? 'image/png';
}

/**
 * Returns what belongs to the sheets beside their cells, by sheet name. A damaged part is logged and named as omitted. The
 * sheet editor shows only charts and pictures.
 */
export function parseWorkbookArtifacts(
  archive: OfficeArchive,
  workbook: Workbook,
  palette: ThemePalette,
  isEditor = false,
): Map<string, SheetArtifacts> {
  const reading = { archive, workbook, palette, isEditor, themeXml: workbook.themeXml };
  return new Map(resolveWorkbookSheets(archive).tabs.map(({ name, path }) => [name, readSheet(reading, path)]));
}

function readSheet(reading: Reading, path: string): SheetArtifacts {
  const { archive, isEditor } = reading;
  const artifacts: SheetArtifacts = { comments: [], charts: [], images: [] };
  const sheetXml = readArchiveText(archive, path) ?? '';
  if (CELL_PICTURE.test(sheetXml)) addOmitted(artifacts, '单元格内的图片');
  if (!isEditor) {
    // The keys of the table are the names that end up in `omitted`.
    for (const [name, mark] of Object.entries(OMITTED)) if (mark.test(sheetXml)) addOmitted(artifacts, name);
  }
  const relationships = readRelationships(archive, path);
  if (!relationships.length) return artifacts;
  const references = parseSheetOutline(splitSheet(readArchiveText(archive, path)!).rest);
  // The part that the sheet itself refers to wins. If its id fits none of this kind, the first
  // candidate is taken, and without candidates the result is undefined.
  const [comments, drawing] = (['comments', 'drawing'] as const).map((kind) => {
    const candidates = relationships.filter((part) => isRelationship(part, kind));
    return (candidates.find(({ id }) => id === references[kind]) ?? candidates[0])?.target;
  });
  // Passing undefined makes `readPart` do nothing, which is how the editor goes without comments.
  readPart(artifacts, '批注', isEditor ? undefined : comments, (part) => {
    const xml = readArchiveText(archive, part);
    if (xml) artifacts.comments = parseComments(xml);
  });
  // These marks must be complete before the drawing is read, because they are handed on with its
  // shapes.
  const marks = new Map<string, string>();
  for (const [shape, control] of references.controls) {
    const part = relationships.find(({ id }) => id === control);
    if (part && isRelationship(part, 'control')) addOmitted(artifacts, 'ActiveX 控件');
    const mark = part && controlMark(readArchiveText(archive, part.target) ?? '');
    if (mark) marks.set(shape, mark);
  }
  // This catches a failure of the drawing as a whole. Charts and images that were added before it
  // stay.
  readPart(artifacts, '图片、图表和形状', drawing, (part) => parseDrawing(reading, part, marks, artifacts));
  return artifacts;
}

/**
 * The set drops duplicates and keeps the order, so three damaged pictures are named once.
 */
export function addOmitted(to: Pick<SheetArtifacts, 'omitted'>, name: string): void {
  to.omitted = [...new Set([...(to.omitted ?? []), name])];
}

/** What shows the state of a check box or option, whose text is a shape. */
function controlMark(properties: string): string | undefined {
  // A control that is neither a check box nor an option gets no mark.
  const isChecked = /\schecked="Checked"/.test(properties);
  if (properties.includes('"CheckBox"')) return isChecked ? '☑' : '☐';
  return properties.includes('"Radio"') ? (isChecked ? '◉' : '○') : undefined;
}

function parseDrawing(reading: Reading, path: string, marks: ReadonlyMap<string, string>, into: SheetArtifacts): void {
  const { archive, workbook, palette, isEditor } = reading;
  const drawingXml = readArchiveText(archive, path);
  if (!drawingXml) return;
  const relationships = readRelationships(archive, path);
  // The kind is compared as well as the id, so an id that leads to another kind of part counts as
  // missing.
  const target = (id: string | undefined, kind: string) =>
    relationships.find((part) => part.id === id && isRelationship(part, kind))?.target;

  const shapes: { index: number; anchor: DrawingAnchor }[] = [];
  // The index counts hidden and omitted objects too, so it is the place in the drawing and keeps
  // the ids below unique.
  for (const [index, object] of parseDrawingAnchors(drawingXml).entries()) {
    const { anchor, name, chart, picture, isShape, isAltered, isHidden, omitted } = object;
    if (isHidden) continue;
    // A cropped, turned or mirrored picture is drawn as a shape in the preview, while the editor
    // takes it as a plain image.
    const isDrawn = isShape || (isAltered && !isEditor);
    if (omitted) addOmitted(into, omitted);
    else if (isDrawn && isEditor) addOmitted(into, '形状');
    else if (isDrawn) shapes.push({ index, anchor });
    if (omitted || isDrawn) continue;
    readPart(into, OMITTED_CHARTS, target(chart, 'chart'), (part) => {
      const xml = readArchiveText(archive, part);
      if (!xml) return;
      // `parseChart` runs before the push, so a chart that throws leaves no half-read entry.
      into.charts.push({ id: `${path}:chart:${index}`, anchor, ...parseChart(xml, palette, workbook) });
      for (const part of findOmittedChartParts(xml)) addOmitted(into, part);
    });
    readPart(into, '部分图片', target(picture, 'image'), (part) => {
      const bytes = archive.read(part);
      if (!bytes) return;
      const url = `data:${mediaType(part)};base64,${toBase64(asStored(bytes))}`;
      into.images.push({ id: `${path}:image:${index}`, anchor, alt: name, source: url });
    });
  }
  // Shapes are packed together after the loop, when the list is complete.
  if (shapes.length) into.shapes = packShapes({ ...reading, relationships, marks }, drawingXml, shapes);
}

/**
 * A missing part is no failure and adds no name. An error is logged and ends here, so the caller
 * goes on with the next part.
 */
function readPart(into: SheetArtifacts, name: string, part: string | undefined, read: (part: string) => void): void {
  try {
    if (part) read(part);
  } catch (error) {
    console.warn(`[spreadsheet-preview] 部件无法解析，已跳过：${part}`, error);
    addOmitted(into, name);
  }
}

/**
 * Each byte becomes an argument of `String.fromCharCode`, and engines limit their number, hence
 * the steps: 20,000 bytes take three, of 8192, 8192 and 3616. `btoa` needs one character per byte.
 */
function toBase64(bytes: Uint8Array): string {
  const step = 8192;
  let binary = '';
  for (let start = 0; start < bytes.length; start += step) {
    binary += String.fromCharCode(...bytes.subarray(start, start + step));
  }
  return btoa(binary);
}
