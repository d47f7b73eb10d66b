// The parser drops or garbles some content and throws on other, so it reads a simplified copy of the file.
import type { EditableArchive } from '#shared/files/editable-archive';
import {
  attributeOf,
  childrenOf,
  contentOf,
  editAll,
  editChildren,
  editFirst,
  element,
  findElement,
  withAttributes,
  withContent,
} from '#shared/files/xml-text';
import { nameEasternFont } from '#shared/slides/eastern-font';
import type { EditorElement } from '#shared/slides/model';
import { PRESENTATION, readRelationships, relatedPart, relationshipsPath } from '#shared/slides/patch/package';
import { shapeIdOf } from '#shared/slides/patch/shape';

/** The name of a plain shape that takes the place of an object starts with this, followed by the object's kind. */
export const STAND_IN = '\ue000';

const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';
const DRAWN_PART = /^ppt\/(?:slideLayouts|slideMasters|notesSlides)\/[^/]+\.xml$/;
const TEMPLATE = /^ppt\/(?:slideLayouts|slideMasters)\/[^/]+\.xml$/;
const UNIT_FRAME =
  '<a:off x="0" y="0"/><a:ext cx="12700" cy="12700"/><a:chOff x="0" y="0"/><a:chExt cx="12700" cy="12700"/>';

/** Rewrites the archive. `slidePaths` are in the order of the presentation. */
export function simplifyForParser(archive: EditableArchive, slidePaths: string[]): void {
  const templates = archive.names.filter((name) => TEMPLATE.test(name)).map((name) => archive.read(name)!);
  const font = easternFontOf(archive);
  for (const name of archive.names.filter((each) => DRAWN_PART.test(each))) {
    // Of layouts and masters, only the placeholders matter here.
    const xml = editAll(archive.read(name)!, ['p:pic', 'p:graphicFrame', 'p:grpSp', 'p:cxnSp'], () => '');
    archive.write(name, simplifyContent(xml));
    archive.write(relationshipsPath(name), relationshipsOf(archive, name));
  }

  // The parser sorts the slides by the number in their part's name, which must start with "slide".
  const entries = slidePaths.map((path, index) => {
    const name = `ppt/slides/slide-in-order${index + 1}.xml`;
    const present = readRelationships(archive, path).filter((relationship) => archive.has(relationship.path));
    const pictures = new Set(present.map(({ id }) => id));
    const slide = editFirst(archive.read(path) ?? '', 'p:spTree', (tree) => simplifyShapes(tree, pictures));
    if (slide === null) throw new Error(`${path} has no shapes`);
    archive.write(name, simplifyContent(nameEasternFont(slide, font, templates)));
    archive.write(relationshipsPath(name), relationshipsOf(archive, path));
    return element('Override', { PartName: `/${name}`, ContentType: SLIDE_TYPE });
  });
  // It can't read a list of one.
  const other = element('Override', { PartName: '/other', ContentType: 'other' });
  archive.write('[Content_Types].xml', element('Types', {}, entries.join('') + other + other));
}

/** The font of the theme for Chinese text. */
function easternFontOf(archive: EditableArchive): string | undefined {
  const theme = archive.read(relatedPart(archive, PRESENTATION, 'theme') ?? '') ?? '';
  const fonts = childrenOf(findElement(theme, 'a:minorFont')?.xml ?? '').map(({ xml }) => xml);
  const nameOf = (xml: string | undefined) => attributeOf(xml, 'typeface');
  const ofScript = fonts.find((xml) => attributeOf(xml, 'script') === 'Hans');
  return nameOf(fonts.find((xml) => xml.startsWith('<a:ea'))) || nameOf(ofScript);
}

/** The parser throws on a missing target, and on an empty list. */
function relationshipsOf(archive: EditableArchive, part: string): string {
  const entries = readRelationships(archive, part)
    .filter(({ path }) => archive.has(path))
    .map(({ id, type, path }) =>
      element('Relationship', { Id: id, Type: type, Target: path.replace(/^ppt\//, '../') }),
    );
  const other = element('Relationship', { Id: '-', Type: '-', Target: '-' });
  return element('Relationships', {}, entries.join('') + other);
}

/** The parser turns line breaks and every kind of blank into plain spaces, but leaves character references alone. */
function simplifyContent(xml: string): string {
  const protect = (text: string) => text.replace(/\r\n?/g, '\n').replace(/[^\S ]/g, (c) => `&#${c.charCodeAt(0)};`);
  return editAll(
    editAll(xml, ['a:gradFill', 'a:br', 'a:fld', 'a:hlinkClick'], ({ name, xml: found }) => {
      if (name === 'a:gradFill') return findElement(found, 'a:gs') ? found : '';
      if (name === 'a:hlinkClick') return '';
      const run = findElement(found, 'a:rPr')?.xml ?? '';
      return element('a:r', {}, run + (name === 'a:br' ? '<a:t>\n</a:t>' : (findElement(found, 'a:t')?.xml ?? '')));
    }),
    'a:r',
    ({ xml: run }) => {
      // It would show a run without text as a space.
      if (!contentOf(findElement(run, 'a:t')?.xml ?? '')) return '';
      return editFirst(run, 'a:t', (text) => withContent(text, protect(contentOf(text))))!;
    },
  );
}

function simplifyShapes(parent: string, pictures: Set<string>): string {
  const children = editAll(contentOf(parent), undefined, ({ name, xml }) => {
    if (name === 'p:grpSp') return simplifyShapes(withGroupFrame(xml), pictures);
    if (name === 'mc:AlternateContent') return standIn(xml, xml.includes(':oMath') ? 'latex' : 'chart');
    if (name === 'p:graphicFrame') {
      if (!findElement(xml, 'a:tc')) return standIn(xml, 'chart');
      return editFirst(xml, 'a:tbl', (table) =>
        findElement(table, 'a:tblPr') ? table : editChildren(table, { insert: '<a:tblPr/>', before: 'all' }),
      )!;
    }
    if (name !== 'p:pic') return xml;
    if (findElement(xml, 'a:videoFile')) return standIn(xml, 'video');
    if (findElement(xml, 'a:audioFile')) return standIn(xml, 'audio');
    const isReadable = pictures.has(attributeOf(findElement(xml, 'a:blip')?.xml, 'r:embed') ?? '');
    return isReadable && !findElement(xml, 'mc:AlternateContent') ? xml : standIn(xml, 'image');
  });
  return withContent(parent, children);
}

/** A group without a frame, or with an empty one, leaves its members where they are. */
function withGroupFrame(group: string): string {
  const edited = editFirst(group, 'p:grpSpPr', (properties) => {
    const extent = findElement(properties, 'a:chExt')?.xml;
    const isUsable = Number(attributeOf(extent, 'cx')) > 0 || Number(attributeOf(extent, 'cy')) > 0;
    if (isUsable && ['a:off', 'a:ext', 'a:chOff'].every((name) => findElement(properties, name))) return properties;
    return editChildren(properties, { remove: ['a:xfrm'], insert: element('a:xfrm', {}, UNIT_FRAME), before: 'all' });
  });
  return edited ?? group;
}

function standIn(object: string, kind: EditorElement['type']): string {
  if (!findElement(object, 'p:cNvPr')) return '';
  const frame = findElement(object, ['p:xfrm', 'a:xfrm'])?.xml ?? '';
  const transform =
    frame && withAttributes(element('a:xfrm', {}, contentOf(frame)), { rot: attributeOf(frame, 'rot') });
  const identity = element('p:cNvPr', { id: shapeIdOf(object), name: STAND_IN + kind });
  const placeholder = element('p:nvPr', {}, findElement(object, 'p:ph')?.xml);
  return `<p:sp><p:nvSpPr>${identity}<p:cNvSpPr/>${placeholder}</p:nvSpPr><p:spPr>${transform}</p:spPr></p:sp>`;
}
