/*
 * Builds small PowerPoint files in memory from strings of XML. `textShape`, `picture` and `table`
 * return shapes placed in pixels, `relationship` returns the links that shapes refer to by id, and
 * `pptxOf` joins both with the parts of a presentation into a zip archive. Texts and attributes
 * are inserted without escaping, so callers can pass markup, but must escape plain text
 * themselves.
 */
import { strToU8, zipSync } from 'fflate';

const SCHEMAS = 'http://schemas.openxmlformats.org';
const TYPES = `${SCHEMAS}/officeDocument/2006/relationships`;
export const NAMESPACES = `xmlns:p="${SCHEMAS}/presentationml/2006/main" xmlns:a="${SCHEMAS}/drawingml/2006/main" xmlns:r="${TYPES}"`;
/**
 * An inch has 914400 EMU and 96 pixels, and 914400 / 96 = 9525.
 */
const EMU_PER_PIXEL = 9525;

/** Left, top, width and height on a slide of 1280 by 720. */
type Box = [number, number, number, number];

/**
 * Shared by the shapes of this module and never reset, so their ids differ even across
 * presentations. The first one is 2.
 */
let lastId = 1;
const identity = (name: string) => `<p:cNvPr id="${(lastId += 1)}" name="${name}"/>`;

function place(box: Box): string {
  const [x, y, cx, cy] = box.map((pixels) => pixels * EMU_PER_PIXEL);
  return `<a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/>`;
}

const rectangle = (box: Box) => `<a:xfrm>${place(box)}</a:xfrm><a:prstGeom prst="rect"/>`;
const paragraph = (text: string, link?: string) =>
  `<a:p><a:r><a:rPr sz="2800">${link ? `<a:hlinkClick r:id="${link}"/>` : ''}</a:rPr><a:t>${text}</a:t></a:r></a:p>`;

/**
 * `fit` is markup for the inside of `bodyPr`, and `link` is the id of a relationship that the
 * slide must have.
 */
export function textShape(
  text: string,
  box: Box,
  { fill = 'eaf0ff', wrap = 'square', link = '', fit = '' } = {},
): string {
  return `<p:sp><p:nvSpPr>${identity('文本框')}<p:cNvSpPr/><p:nvPr/></p:nvSpPr>
    <p:spPr>${rectangle(box)}<a:solidFill><a:srgbClr val="${fill}"/></a:solidFill></p:spPr>
    <p:txBody><a:bodyPr wrap="${wrap}">${fit}</a:bodyPr>${paragraph(text, link)}</p:txBody></p:sp>`;
}

/** `source` is the attribute that names the picture's relationship. */
export function picture(source: string, box: Box): string {
  return `<p:pic><p:nvPicPr>${identity('图片')}<p:cNvPicPr/><p:nvPr/></p:nvPicPr>
    <p:blipFill><a:blip ${source}/></p:blipFill><p:spPr>${rectangle(box)}</p:spPr></p:pic>`;
}

export function table(rows: string[][], box: Box): string {
  const cell = (text: string) => `<a:tc><a:txBody><a:bodyPr/>${paragraph(text)}</a:txBody><a:tcPr/></a:tc>`;
  // Columns share the width equally: 800 pixels in two columns give 3810000 EMU each. The first
  // row sets the number of columns, so `rows` can't be empty.
  const columns = `<a:gridCol w="${(box[2] * EMU_PER_PIXEL) / rows[0]!.length}"/>`.repeat(rows[0]!.length);
  const lines = rows.map(
    (row) => `<a:tr h="${(box[3] * EMU_PER_PIXEL) / rows.length}">${row.map(cell).join('')}</a:tr>`,
  );
  return `<p:graphicFrame><p:nvGraphicFramePr>${identity('表格')}</p:nvGraphicFramePr><p:xfrm>${place(box)}</p:xfrm>
    <a:graphic><a:graphicData uri="${SCHEMAS}/drawingml/2006/table">
    <a:tbl><a:tblGrid>${columns}</a:tblGrid>${lines.join('')}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
}

export function relationship(id: string, type: string, target: string): string {
  // A target that starts with a scheme, such as `https:`, lies outside the archive and has to be
  // marked so.
  const mode = /^\w+:/.test(target) ? ' TargetMode="External"' : '';
  return `<Relationship Id="${id}" Type="${TYPES}/${type}" Target="${target}"${mode}/>`;
}

/** A presentation with one slide per text of shapes. Every slide has the given relationships. */
export function pptxOf(slides: string[], slideRelationships = '', extra: Record<string, string> = {}): Buffer {
  const relationships = (entries: string) =>
    `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${entries}</Relationships>`;
  // Slide ids must be at least 256 in this format. `s1` is the relationship to `slide1.xml`,
  // written below.
  const ids = slides.map((_, index) => `<p:sldId id="${256 + index}" r:id="s${index + 1}"/>`);
  // `extra` comes first, so the parts built here win if a name occurs twice.
  const parts: Record<string, string> = {
    ...extra,
    '[Content_Types].xml': `<Types xmlns="${SCHEMAS}/package/2006/content-types"/>`,
    'ppt/presentation.xml': `<p:presentation ${NAMESPACES}><p:sldIdLst>${ids.join('')}</p:sldIdLst>
      <p:sldSz cx="${1280 * EMU_PER_PIXEL}" cy="${720 * EMU_PER_PIXEL}"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relationships(
      slides.map((_, index) => relationship(`s${index + 1}`, 'slide', `slides/slide${index + 1}.xml`)).join(''),
    ),
  };
  for (const [index, shapes] of slides.entries()) {
    const name = `slide${index + 1}.xml`;
    parts[`ppt/slides/${name}`] = `<p:sld ${NAMESPACES}><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>`;
    parts[`ppt/slides/_rels/${name}.rels`] = relationships(slideRelationships);
  }
  return Buffer.from(zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]))));
}
