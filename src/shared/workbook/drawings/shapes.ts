// The shapes of a sheet, packed as a slide, so that the preview can draw them with the renderer of presentations.
import { strToU8, zipSync } from 'fflate';
import type { Relationship, OfficeArchive } from '../../files/office-archive.ts';
import type { DrawingAnchor, SheetShapes } from './types.ts';

interface Source {
  archive: OfficeArchive;
  themeXml: string | undefined;
  relationships: Relationship[];
  /** What stands before the texts of check boxes, by the id of their shape. */
  marks: ReadonlyMap<string, string>;
}

/**
 * The lookahead keeps "sp" from matching "spPr" or "spTree". The match ends right after the tag
 * name, so an attribute can be put there.
 */
const SHAPE = /<((?:\w+:)?(?:sp|cxnSp|grpSp|graphicFrame|pic))(?=[\s>])/g;
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * Relationships of other kinds, such as hyperlinks, are not carried over to the slide.
 */
const PARTS = ['image', 'chart', 'diagramData', 'diagramLayout', 'diagramDrawing'];
/**
 * Colour names that shapes use, mapped to those of the theme: bg1 is looked up as lt1, tx1 as dk1.
 */
const COLORS = 'bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2"';
const ACCENTS = [1, 2, 3, 4, 5, 6].map((number) => `accent${number}="accent${number}"`).join(' ');
const EMPTY = '<cSld><spTree/></cSld>';
/** Excel's size for text without one. */
const TEXT_STYLE = '<lvl1pPr><defRPr sz="1100"/></lvl1pPr>';

/** Returns the XML of each anchored object. An anchor is never inside another one. */
function anchoredObjects(drawingXml: string): string[] {
  // The piece after the last end tag holds no object and is dropped. Of the others, only what
  // follows the start tag, the cell positions and precedes the client data is kept.
  return drawingXml
    .split(/<\/(?:\w+:)?(?:oneCell|twoCell|absolute)Anchor\s*>/)
    .slice(0, -1)
    .map((piece) => piece.split(/<(?:\w+:)?(?:oneCell|twoCell|absolute)Anchor(?=[\s>])[^>]*>/).at(-1)!)
    .map((content) => content.replace(/^[^]*<\/(?:\w+:)?(?:from|to)\s*>|<(?:\w+:)?clientData[^]*$/g, ''));
}

/**
 * Puts the mark in a run of its own before the first run, or into the first paragraph if that is
 * empty. "<a:r>" becomes "<a:r><a:t>mark </a:t></a:r><a:r>", with the prefix taken from the tag
 * found. XML without a paragraph stays as it is.
 */
function withMark(xml: string, mark: string): string {
  const start = /<(?:(\w+:)?(?:r|endParaRPr)(?=[\s/>])|\/(\w+:)?p>)/;
  return xml.replace(start, (tag, one = '', other = '') => {
    const prefix = one || other;
    return `<${prefix}r><${prefix}t>${mark} </${prefix}t></${prefix}r>${tag}`;
  });
}

/**
 * Builds the smallest presentation that can hold the shapes: one slide, linked to an empty layout,
 * which leads to a master and the theme.
 */
export function packShapes(
  { archive, themeXml, relationships, marks }: Source,
  drawingXml: string,
  /** With their positions among all anchored objects. */
  shapes: { index: number; anchor: DrawingAnchor }[],
): SheetShapes {
  const files: Record<string, Uint8Array> = {};
  const add = (path: string, xml: string) => (files[path] = strToU8(xml));
  const link = (path: string, targets: [id: string, kind: string, target: string][]) => {
    const list = targets.map(
      ([id, kind, target]) => `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/>`,
    );
    add(path, `<Relationships>${list.join('')}</Relationships>`);
  };
  // The ids stay the same because the shapes refer to them. "xl/media/image1.png" is copied to
  // "ppt/media/image1.png" and linked as "../media/image1.png", relative to the slide's folder.
  const parts = relationships.flatMap(({ id, type, target }): [string, string, string][] => {
    const kind = type.slice(type.lastIndexOf('/') + 1);
    const content = PARTS.includes(kind) && archive.read(target);
    if (!content) return [];
    const name = target.replace(/^xl\//, '');
    files[`ppt/${name}`] = content;
    return [[id, kind, `../${name}`]];
  });
  // Prefixes may be declared anywhere above the shape.
  const namespaces = new Map(
    Array.from(drawingXml.matchAll(/\s(xmlns:\w+)=("[^"]*"|'[^']*')/g), ([, name, value]) => [name!, value!]),
  );
  // Keyed by prefix, a repeated declaration is written once, as an element can't have the same
  // attribute twice. The values still have their quotes.
  const declarations = Array.from(namespaces, (pair) => pair.join('=')).join(' ');
  const objects = anchoredObjects(drawingXml);
  // `index` counts all anchored objects, `position` only the shapes given: those at 2 and 5 get
  // the anchors "0" and "1". Shapes inside a group get the number of their group.
  const drawn = shapes.map(({ index }, position) => {
    const xml = objects[index]!;
    const mark = marks.get(/cNvPr\s[^>]*?\bid="(\d+)"/.exec(xml)?.[1] ?? '');
    return (mark ? withMark(xml, mark) : xml).replace(SHAPE, `$& anchor="${position}"`);
  });

  add('[Content_Types].xml', '<Types/>');
  add(
    'ppt/presentation.xml',
    `<presentation xmlns:r="${RELATIONSHIPS}"><sldIdLst><sldId id="256" r:id="s"/></sldIdLst><sldSz cx="9525" cy="9525"/><defaultTextStyle>${TEXT_STYLE}</defaultTextStyle></presentation>`,
  );
  link('ppt/_rels/presentation.xml.rels', [['s', 'slide', 'slides/slide1.xml']]);
  add('ppt/slides/slide1.xml', `<sld ${declarations}><cSld><spTree>${drawn.join('')}</spTree></cSld></sld>`);
  link('ppt/slides/_rels/slide1.xml.rels', [['layout', 'slideLayout', '../slideLayouts/slideLayout1.xml'], ...parts]);
  add('ppt/slideLayouts/slideLayout1.xml', `<sldLayout>${EMPTY}</sldLayout>`);
  link('ppt/slideLayouts/_rels/slideLayout1.xml.rels', [['m', 'slideMaster', '../slideMasters/slideMaster1.xml']]);
  add(
    'ppt/slideMasters/slideMaster1.xml',
    `<sldMaster>${EMPTY}<clrMap ${COLORS} ${ACCENTS} hlink="hlink" folHlink="folHlink"/></sldMaster>`,
  );
  link('ppt/slideMasters/_rels/slideMaster1.xml.rels', [['t', 'theme', '../theme/theme1.xml']]);
  // Without a theme, an empty one keeps the master's link from leading nowhere.
  add('ppt/theme/theme1.xml', themeXml ?? '<theme/>');
  // Level 0 stores the files uncompressed. The anchors must keep the order of `shapes`, which the
  // numbers in the XML follow.
  return { presentation: zipSync(files, { level: 0 }).slice(), anchors: shapes.map(({ anchor }) => anchor) };
}
