// A small presentation together with the model that the editor would have of it.
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { EditorElement, EditorSlide, PptTheme } from '../model.ts';

export const THEME: PptTheme = { themeColor: '#4472c4', fontColor: '#000', backgroundColor: '#fff', fontName: 'Arial' };
export const PNG = 'data:image/png;base64,iVBORw0KGgo=';

/**
 * 1219200 is a tenth of the slide width of 12192000 in deckBytes. BOX gives the same shape a width
 * of 100, so one unit of the model is 12192 EMU.
 */
const TRANSFORM = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="1219200" cy="1219200"/></a:xfrm>';
const BOX = { left: 0, top: 0, width: 100, height: 100, rotate: 0 };

/**
 * The ">" in the name is valid inside an XML attribute, but would mislead a pattern that ends a
 * tag at the first ">". `more` goes into p:nvPr, where the notes page puts its placeholder.
 */
const shape = (id: number, paragraphs: string, more = '') =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="a > b"/><p:nvPr>${more}</p:nvPr></p:nvSpPr><p:spPr>${TRANSFORM}<a:gradFill/><a:ln><a:solidFill/></a:ln></p:spPr><p:txBody><a:bodyPr/>${paragraphs}</p:txBody></p:sp>`;
/**
 * Font sizes are in hundredths of a point, so 1800 is 18 points.
 */
const paragraph = (text: string) => `<a:p><a:r><a:rPr sz="1800"/><a:t>${text}</a:t></a:r></a:p>`;
/**
 * One paragraph with two runs, of which only the second has run properties. deckSlides shows it as
 * plain text followed by a <strong> element.
 */
export const MIXED = '<a:p><a:r><a:t>保留</a:t></a:r><a:r><a:rPr b="1"/><a:t>粗体</a:t></a:r></a:p>';
/**
 * The cell properties already hold a border, and the schema wants a cell's fill after its borders.
 */
const cell = (text: string) =>
  `<a:tc><a:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></a:txBody><a:tcPr><a:lnL><a:noFill/></a:lnL></a:tcPr></a:tc>`;

/**
 * Shape 8 lies inside mc:AlternateContent and has the word "transition" in its text, while the
 * slide's real transition sits in a second mc:AlternateContent. A loose text search would confuse
 * the two.
 */
const slideXml = (title: string) => `<?xml version="1.0"?>
<p:sld><p:cSld><p:spTree>${shape(2, paragraph(title) + MIXED)}
<p:pic><p:nvPicPr><p:cNvPr id="3" name="图"/></p:nvPicPr><p:blipFill><a:blip r:embed="r1"><a:extLst/></a:blip><a:stretch/></p:blipFill><p:spPr>${TRANSFORM}<a:prstGeom prst="rect"/></p:spPr></p:pic>
<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="4" name="表"/></p:nvGraphicFramePr><p:xfrm><a:off x="0" y="0"/><a:ext cx="1" cy="1"/></p:xfrm><a:tbl><a:tr>${cell('甲')}${cell('乙')}</a:tr></a:tbl></p:graphicFrame>
<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="5" name="线"/></p:nvCxnSpPr><p:spPr>${TRANSFORM}<a:effectLst/></p:spPr></p:cxnSp>
<p:grpSp><p:nvGrpSpPr><p:cNvPr id="6" name="组"/></p:nvGrpSpPr><p:grpSpPr><a:xfrm><a:off x="1219200" y="0"/><a:ext cx="2438400" cy="2438400"/><a:chOff x="0" y="0"/><a:chExt cx="1219200" cy="1219200"/></a:xfrm></p:grpSpPr>${shape(7, paragraph('组内'))}</p:grpSp>
<mc:AlternateContent><mc:Choice>${shape(8, paragraph('phase transition'))}</mc:Choice></mc:AlternateContent>
</p:spTree><p:extLst/></p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr><mc:AlternateContent><mc:Choice><p:transition/></mc:Choice></mc:AlternateContent><p:extLst><p:ext/></p:extLst></p:sld>`;

/**
 * Id comes last among the attributes, so code that reads these entries can't count on the usual
 * order.
 */
const relationships = (...entries: [id: string, kind: string, target: string][]) =>
  `<Relationships>${entries.map(([id, kind, target]) => `<Relationship Target="${target}" Type="x/${kind}" Id="${id}"/>`).join('')}</Relationships>`;

/** Two slides with the same shape ids. The first is stored as "slide2.xml", and only it has notes. */
export function deckBytes(changed: Record<string, (xml: string) => string> = {}): Uint8Array {
  // The presentation lists "a" before "b", and "a" leads to slide2.xml, so neither file names nor
  // the order of relationships give the slide order. One slide target is absolute and the other
  // relative, and the presentation part starts with a byte order mark. The notes relationship has
  // an id that sounds like an image, so its type has to decide.
  const parts = {
    '[Content_Types].xml': '<Types></Types>',
    'ppt/presentation.xml':
      '\ufeff<p:presentation><p:sldIdLst><p:sldId id="256" r:id="a"/><p:sldId id="257" r:id="b"/></p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/></p:presentation>',
    'ppt/_rels/presentation.xml.rels': relationships(
      ['b', 'slide', '/ppt/slides/slide1.xml'],
      ['a', 'slide', 'slides/slide2.xml'],
      ['t', 'theme', 'theme/theme1.xml'],
    ),
    'ppt/slides/slide2.xml': slideXml('第一页'),
    'ppt/slides/slide1.xml': slideXml('第二页'),
    'ppt/slides/_rels/slide2.xml.rels': relationships(['rIdImage1', 'notesSlide', '../notesSlides/n.xml']),
    'ppt/notesSlides/n.xml': `<p:notes>${shape(2, paragraph('1'))}${shape(3, paragraph('备注'), '<p:ph type="body"/>')}</p:notes>`,
    'ppt/theme/theme1.xml':
      '<a:theme><a:dk1><a:sysClr/></a:dk1><a:majorFont><a:latin typeface="A"/><a:cs/></a:majorFont></a:theme>',
    'ppt/media/image1.png': 'picture',
  };
  // A callback in `changed` gets the default text of the part with its name. Names that aren't in
  // `parts` have no effect, so this can't add a part.
  return zipSync(
    Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(changed[name]?.(xml) ?? xml)])),
  );
}

/**
 * Must stay in step with slideXml: each sourceId is the id of a shape there, and the texts are the
 * same. Group 6 has no element of its own and shows only as the groupId of shape 7.
 */
export function deckSlides(): EditorSlide[] {
  return ['第一页', '第二页'].map((title, index) => {
    // `more` is spread last and so overrides BOX, even with undefined: the line ends up without a
    // height. The slide index in the id keeps ids unique, although both slides use the same
    // sourceIds.
    const of = (sourceId: number, type: EditorElement['type'], more: Partial<EditorElement>): EditorElement => ({
      ...BOX,
      id: `e${index}-${sourceId}`,
      sourceId: String(sourceId),
      type,
      ...more,
    });
    // Shape 7 has the group's scale applied. The group maps 1219200 to 2438400 and starts at
    // 1219200, so the shape is 200 wide and starts at 100.
    const elements = [
      of(2, 'text', { content: `<p>${title}</p><p>保留<strong>粗体</strong></p>`, defaultColor: '#000' }),
      of(3, 'image', { src: PNG }),
      of(4, 'table', { data: [[{ text: '甲' }, { text: '乙' }]] }),
      of(5, 'line', { color: '#000', height: undefined, start: [0, 0], end: [100, 100] }),
      of(7, 'shape', { left: 100, width: 200, height: 200, groupId: 'g', text: { content: '<p>组内</p>' } }),
      of(8, 'text', { content: '<p>phase transition</p>' }),
    ];
    // Counts in presentation order, so "slide-1" is the slide stored as slide2.xml.
    return { id: `s${index}`, sourceId: `slide-${index + 1}`, elements };
  });
}

/** Returns the parts that differ, as they are in `after`. Those that it no longer has are empty. */
export function changedParts(before: Uint8Array, after: Uint8Array): Record<string, string> {
  const [old, current] = [unzipSync(before), unzipSync(after)];
  // String lists the bytes of an array, so this compares contents. A missing part becomes
  // "undefined", which differs even from an empty part.
  const changed = Object.keys({ ...old, ...current }).filter((name) => String(current[name]) !== String(old[name]));
  return Object.fromEntries(changed.map((name) => [name, strFromU8(current[name] ?? new Uint8Array())]));
}
