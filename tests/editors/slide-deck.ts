import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { relationship } from '../previews/slide-fixtures.ts';

const SCHEMAS = 'http://schemas.openxmlformats.org';
const NAMESPACES = `xmlns:p="${SCHEMAS}/presentationml/2006/main" xmlns:a="${SCHEMAS}/drawingml/2006/main" xmlns:r="${SCHEMAS}/officeDocument/2006/relationships"`;
const ACCENTS = [1, 2, 3, 4, 5, 6].map((number) => `accent${number}`);

/** Makes the first row of a table bold. */
export const HEADER_STYLE = '<a:tblPr firstRow="1"><a:tableStyleId>{1}</a:tableStyleId></a:tblPr>';

/** Two by two pixels in four colours. */
export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFElEQVR4nGP4z8DAAMIM/////w8AH+4F+7C4l8kAAAAASUVORK5CYII=',
  'base64',
);

const relationships = (...entries: string[]) =>
  `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${entries.join('')}</Relationships>`;
const part = (root: string, shapes: string, rest = '') =>
  `<p:${root} ${NAMESPACES}><p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${shapes}</p:spTree></p:cSld>${rest}</p:${root}>`;

/**
 * A presentation of 1280 by 720 with a master, a layout and a theme. The slides' parts are numbered backwards, each can
 * use the picture "picture", and only the first has notes. All have the same transition.
 */
export function deckOf(slides: string[], notes = '开场白', transition = ''): Buffer {
  const colors = Object.entries({ dk1: '000000', lt1: 'FFFFFF', dk2: '333333', lt2: 'EEEEEE' })
    .concat([...ACCENTS, 'hlink', 'folHlink'].map((name) => [name, '4472C4']))
    .map(([name, value]) => `<a:${name}><a:srgbClr val="${value}"/></a:${name}>`);
  const font = '<a:latin typeface="Arial"/><a:ea typeface=""/><a:cs typeface=""/>';
  const colorMap = `bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" ${ACCENTS.map((name) => `${name}="${name}"`).join(' ')}`;
  const nameOf = (index: number) => `slide${slides.length - index}.xml`;
  const notesBody = `<p:sp><p:nvSpPr><p:cNvPr id="2" name="备注"/><p:cNvSpPr/><p:nvPr><p:ph type="body"/></p:nvPr></p:nvSpPr><p:spPr/><p:txBody><a:bodyPr/><a:p><a:r><a:t>${notes}</a:t></a:r></a:p></p:txBody></p:sp>`;
  const parts: Record<string, string> = {
    '[Content_Types].xml': `<Types xmlns="${SCHEMAS}/package/2006/content-types"></Types>`,
    '_rels/.rels': relationships(relationship('main', 'officeDocument', 'ppt/presentation.xml')),
    'ppt/presentation.xml': `<p:presentation ${NAMESPACES}><p:sldIdLst>${slides.map((_, index) => `<p:sldId id="${256 + index}" r:id="s${index}"/>`).join('')}</p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relationships(
      relationship('theme', 'theme', 'theme/theme1.xml'),
      relationship('master', 'slideMaster', 'slideMasters/slideMaster1.xml'),
      ...slides.map((_, index) => relationship(`s${index}`, 'slide', `slides/${nameOf(index)}`)),
    ),
    'ppt/theme/theme1.xml': `<a:theme ${NAMESPACES}><a:themeElements><a:clrScheme name="a">${colors.join('')}</a:clrScheme><a:fontScheme name="a"><a:majorFont>${font}</a:majorFont><a:minorFont>${font}</a:minorFont></a:fontScheme></a:themeElements></a:theme>`,
    'ppt/tableStyles.xml': `<a:tblStyleLst ${NAMESPACES}><a:tblStyle styleId="{1}"><a:firstRow><a:tcTxStyle b="on"/></a:firstRow></a:tblStyle></a:tblStyleLst>`,
    'ppt/slideMasters/slideMaster1.xml': part('sldMaster', '', `<p:clrMap ${colorMap}/>`),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relationships(relationship('t', 'theme', '../theme/theme1.xml')),
    'ppt/slideLayouts/slideLayout1.xml': part('sldLayout', ''),
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': relationships(
      relationship('m', 'slideMaster', '../slideMasters/slideMaster1.xml'),
    ),
    'ppt/notesSlides/notesSlide1.xml': part('notes', notesBody),
  };
  for (const [index, shapes] of slides.entries()) {
    parts[`ppt/slides/${nameOf(index)}`] = part('sld', shapes, transition);
    parts[`ppt/slides/_rels/${nameOf(index)}.rels`] = relationships(
      relationship('layout', 'slideLayout', '../slideLayouts/slideLayout1.xml'),
      relationship('picture', 'image', '../media/image1.png'),
      index === 0 ? relationship('notes', 'notesSlide', '../notesSlides/notesSlide1.xml') : '',
    );
  }
  const files = Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]));
  return Buffer.from(zipSync({ ...files, 'ppt/media/image1.png': PNG }));
}

/** A text box with the given paragraphs, 400 by 150 canvas units at (500, 200). */
export const richTextBox = (paragraphs: string) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="900" name="正文"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="6096000" y="2438400"/><a:ext cx="4876800" cy="1828800"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr><p:txBody><a:bodyPr/>${paragraphs}</p:txBody></p:sp>`;

export const LINE = `<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="901" name="直线"/><p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr><a:xfrm><a:off x="762000" y="6400800"/><a:ext cx="9000000" cy="0"/></a:xfrm><a:prstGeom prst="line"/><a:ln w="38100"><a:solidFill><a:srgbClr val="000000"/></a:solidFill></a:ln></p:spPr></p:cxnSp>`;

export const partOf = (deck: Uint8Array, name: string) => strFromU8(unzipSync(deck)[`ppt/${name}`]!);

export function withParts(deck: Uint8Array, parts: Record<string, string | Uint8Array>): Buffer {
  const added = Object.entries(parts).map(([name, content]) => [
    `ppt/${name}`,
    typeof content === 'string' ? strToU8(content) : content,
  ]);
  return Buffer.from(zipSync({ ...unzipSync(deck), ...Object.fromEntries(added) }));
}

/** A slide show skips it. `part` is the slide's name. */
export const withHidden = (deck: Uint8Array, part: string) =>
  withParts(deck, { [part]: partOf(deck, part).replace('<p:sld ', '$&show="0" ') });
