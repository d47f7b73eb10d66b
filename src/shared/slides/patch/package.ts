// Reads and changes the parts of a presentation other than its slides.
import type { EditableArchive } from '../../files/editable-archive.ts';
import { resolveArchivePath as resolveRelationshipTarget } from '../../files/office-archive.ts';
import {
  attributeOf,
  editAll,
  editChildren,
  editFirst,
  element,
  findElement,
  findElements,
  replaceSpan,
  withAttributes,
  withContent,
} from '../../files/xml-text.ts';
import { patchShapeText } from './text.ts';

/**
 * A slide as the presentation lists it, with the id of the relationship that leads to it and the
 * resolved path of its part.
 */
export interface SlideEntry {
  relId: string;
  path: string;
}

export const PRESENTATION = 'ppt/presentation.xml';
const CONTENT_TYPES = '[Content_Types].xml';
const SCHEMAS = 'http://schemas.openxmlformats.org';
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
/**
 * Image types that can be stored, with the extension that their parts get. A data URL of another
 * type is turned down.
 */
const IMAGE_EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpeg'],
  ['image/gif', 'gif'],
  ['image/bmp', 'bmp'],
  ['image/webp', 'webp'],
  ['image/tiff', 'tiff'],
]);

/**
 * For "ppt/slides/slide1.xml" this gives "ppt/slides/_rels/slide1.xml.rels".
 */
export const relationshipsPath = (part: string) => part.replace(/[^/]*$/, '_rels/$&.rels');

/**
 * A part without a relationships file counts as having none, and entries that lack an id or a
 * target are skipped. Targets are resolved against the part, so the paths can be used on the
 * archive directly.
 */
export function readRelationships(archive: EditableArchive, part: string) {
  return [...findElements(archive.read(relationshipsPath(part)) ?? '', 'Relationship')].flatMap(({ xml }) => {
    const [id, target, type = ''] = ['Id', 'Target', 'Type'].map((name) => attributeOf(xml, name));
    return id && target ? { id, type, path: resolveRelationshipTarget(part, target) } : [];
  });
}

/** `kind` is the last segment of the relationship's type. */
export const relatedPart = (archive: EditableArchive, part: string, kind: string) =>
  readRelationships(archive, part).find(({ type }) => type.endsWith(`/${kind}`))?.path;

/**
 * The order is that of the presentation's slide list, not that of the relationships or the file
 * names. An entry whose relationship can't be found is left out.
 */
export function listSlideEntries(archive: EditableArchive): SlideEntry[] {
  const paths = new Map(readRelationships(archive, PRESENTATION).map(({ id, path }) => [id, path]));
  return [...findElements(archive.read(PRESENTATION) ?? '', 'p:sldId')].flatMap(({ xml }) => {
    const relId = attributeOf(xml, 'r:id') ?? '';
    return paths.has(relId) ? { relId, path: paths.get(relId)! } : [];
  });
}

/**
 * Writes the presentation part only if the edit went through. On false the archive is as it was.
 */
function editPresentation(archive: EditableArchive, name: string, edit: (found: string) => string | null): boolean {
  const edited = editFirst(archive.read(PRESENTATION) ?? '', name, edit);
  if (edited !== null) archive.write(PRESENTATION, edited);
  return edited !== null;
}

/** Position i takes the slide that stood at `order[i]`. */
export function reorderSlideList(archive: EditableArchive, order: number[]): boolean {
  const isReordered = editPresentation(archive, 'p:sldIdLst', (list) => {
    const tags = [...findElements(list, 'p:sldId')];
    // With the lengths equal, finding every index also rules out duplicates. For three slides, [0,
    // 0, 2] fails because 1 is missing.
    const isPermutation = order.length === tags.length && tags.every((_, index) => order.includes(index));
    // For slides A, B and C, the order [2, 0, 1] gives C, A, B.
    return isPermutation ? withContent(list, order.map((index) => tags[index]!.xml).join('')) : null;
  });
  // This must come after the slide list is written, because the sections take the new order from
  // the archive.
  if (isReordered) reorderSections(archive);
  return isReordered;
}

/** Sections list the slides once more, and must do so in the same order. Each keeps its number of slides. */
function reorderSections(archive: EditableArchive): void {
  const idsOf = (xml: string, name: string) => Array.from(findElements(xml, name), (tag) => attributeOf(tag.xml, 'id'));
  const slides = idsOf(archive.read(PRESENTATION) ?? '', 'p:sldId');
  editPresentation(archive, 'p14:sectionLst', (sections) => {
    const listed = idsOf(sections, 'p14:sldId');
    // The slides that sections mention, in their new order. If the counts differ, the sections
    // name a slide twice or one that isn't in the list, and they are left alone.
    const ordered = slides.filter((id) => listed.includes(id));
    if (ordered.length !== listed.length) return null;
    // Ids are handed out from the front while the entries stay where they are. If sections of two
    // and one slides meet the order C, A, B, the first gets C and A and the second gets B.
    return editAll(sections, 'p14:sldId', ({ xml }) => withAttributes(xml, { id: ordered.shift() }));
  });
}

export function readSlideSizeEmu(archive: EditableArchive): { cx: number; cy: number } | null {
  const size = findElement(archive.read(PRESENTATION) ?? '', 'p:sldSz')?.xml;
  const [cx, cy] = [Number(attributeOf(size, 'cx')), Number(attributeOf(size, 'cy'))];
  // A missing size or attribute fails this check too, so the caller gets null rather than a size
  // of zero or NaN.
  return [cx, cy].every((value) => Number.isInteger(value) && value > 0) ? { cx, cy } : null;
}

/** The width stays, so canvas units keep their size. */
export function patchPresentationSlideSize(archive: EditableArchive, ratio: number): boolean {
  return editPresentation(archive, 'p:sldSz', (size) => {
    const cx = Number(attributeOf(size, 'cx'));
    // With a ratio of 0.5625, a width of 12192000 gives a height of 6858000.
    return cx > 0 ? withAttributes(size, { cy: Math.round(cx * ratio) }) : null;
  });
}

/**
 * Returns null for a URL that isn't base64, for a type outside the table, for broken base64 and
 * for an empty picture.
 */
export function parseImageDataUrl(url: string): { bytes: Uint8Array; extension: string; contentType: string } | null {
  const [head = '', type = ''] = /^\s*data:(image\/[a-z\d.+-]+);base64,/i.exec(url) ?? [];
  const contentType = type.toLowerCase();
  const extension = IMAGE_EXTENSIONS.get(contentType);
  try {
    const text = extension ? atob(url.slice(head.length)) : '';
    const bytes = new Uint8Array(text.length);
    // `atob` gives one character per byte, so each code fits into the array's 0 to 255.
    for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
    return extension && text ? { bytes, extension, contentType } : null;
  } catch {
    return null;
  }
}

/**
 * Counts up from 1 and takes the first gap. With numbers 1 and 3 taken, the result has 2.
 */
function firstFree(nameOf: (number: number) => string, isTaken: (name: string) => boolean): string {
  let number = 1;
  while (isTaken(nameOf(number))) number += 1;
  return nameOf(number);
}

/** `cache` maps the data URLs of one build to their parts, so that equal pictures share one. */
export function ensureMediaPart(archive: EditableArchive, dataUrl: string, cache: Map<string, string>): string | null {
  // A cached path counts only while the archive still has that part. Otherwise the picture is
  // stored again.
  const known = cache.get(dataUrl);
  if (known && archive.has(known)) return known;
  const image = parseImageDataUrl(dataUrl);
  if (!image) return null;
  // Part names ignore case.
  const names = new Set(archive.names.map((name) => name.toLowerCase()));
  // The whole path is compared, extension included, so image1.png doesn't keep image1.jpeg from
  // being used.
  const path = firstFree(
    (number) => `ppt/media/image${number}.${image.extension}`,
    (name) => names.has(name),
  );
  archive.write(path, image.bytes);
  // Every part of a package needs a content type, so a new extension has to be declared along with
  // the picture.
  ensureImageContentType(archive, image.extension, image.contentType);
  cache.set(dataUrl, path);
  return path;
}

/**
 * A part that doesn't exist yet is started with an empty root. One that exists but can't be edited
 * at its root throws, unlike the patchers, which return null.
 */
function appendToRoot(archive: EditableArchive, path: string, root: string, namespace: string, child: string): void {
  const xml = archive.read(path) ?? DECLARATION + element(root, { xmlns: `${SCHEMAS}/package/2006/${namespace}` });
  const edited = editFirst(xml, root, (found) => editChildren(found, { insert: child }));
  if (edited === null) throw new Error(`文件中的 ${path} 已损坏`);
  archive.write(path, edited);
}

export function ensureImageContentType(archive: EditableArchive, extension: string, contentType: string): void {
  const defaults = [...findElements(archive.read(CONTENT_TYPES) ?? '', 'Default')];
  // Extensions are compared without regard to case, and an existing entry stays as it is, since an
  // extension may have only one default.
  if (defaults.some(({ xml }) => attributeOf(xml, 'Extension')?.toLowerCase() === extension.toLowerCase())) return;
  const entry = element('Default', { Extension: extension, ContentType: contentType });
  appendToRoot(archive, CONTENT_TYPES, 'Types', 'content-types', entry);
}

/** Returns the new relationship's id. */
export function addSlideImageRel(archive: EditableArchive, slidePath: string, mediaPath: string): string {
  const taken = readRelationships(archive, slidePath).map(({ id }) => id);
  const id = firstFree(
    (number) => `rIdImage${number}`,
    (name) => taken.includes(name),
  );
  const [folders, media] = [slidePath.split('/').slice(0, -1), mediaPath.split('/')];
  // Drops the folders that both paths share, and each one left on the slide's side becomes a step
  // up. From ppt/slides/slide1.xml to ppt/media/image1.png, only "slides" is left, which gives
  // "../media/image1.png".
  while (folders.length > 0 && folders[0] === media[0]) [folders, media].forEach((segments) => segments.shift());
  const target = [...folders.map(() => '..'), ...media].join('/');
  const entry = element('Relationship', {
    Id: id,
    Type: `${SCHEMAS}/officeDocument/2006/relationships/image`,
    Target: target,
  });
  appendToRoot(archive, relationshipsPath(slidePath), 'Relationships', 'relationships', entry);
  return id;
}

/** A notes page is never created. */
export function patchNotesSlide(
  archive: EditableArchive,
  slidePath: string,
  text: string,
): { ok: true } | { ok: false; reason: string } {
  const path = relatedPart(archive, slidePath, 'notesSlide');
  if (!path) return { ok: false, reason: '该页还没有备注页，暂不支持在右侧新增备注；请用本地 PowerPoint/WPS 添加' };
  const notes = archive.read(path);
  if (notes === undefined) return { ok: false, reason: '备注页文件不存在' };
  const shapes = [...findElements(notes, 'p:sp')];
  // The body placeholder is preferred. Without one, the first shape that has a text body is taken.
  const body =
    shapes.find(({ xml }) => attributeOf(findElement(xml, 'p:ph')?.xml, 'type') === 'body') ??
    shapes.find(({ xml }) => findElement(xml, 'p:txBody'));
  if (!body) return { ok: false, reason: '备注页缺少正文占位符' };
  // The editor spells out the bullets of notes, which would otherwise be written next to the real ones.
  const hasBullets = findElement(body.xml, ['a:buChar', 'a:buAutoNum']) && !body.xml.includes('<a:t>•');
  // With real bullets in the shape, "• one" and "• two" are written as "one" and "two". Only a
  // bullet at the start of a line is dropped, with at most one space after it.
  const patched = patchShapeText(body.xml, hasBullets ? text.replace(/^• ?/gm, '') : text);
  if (patched === null) return { ok: false, reason: '备注文字无法定位到 OOXML' };
  // The span of `body` was measured in `notes`, so the replacement has to be made in that same
  // string.
  archive.write(path, replaceSpan(notes, body, patched));
  return { ok: true };
}
