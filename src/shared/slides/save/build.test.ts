/*
 * Checks that a save patches an existing presentation file part by part instead of rebuilding it,
 * and that what it cannot write is either refused or reported. In most cases a small deck is built
 * as bytes, a baseline pairs those bytes with the slides the editor showed, edits are applied to a
 * second set of slides, and the two are saved together. The result is compared by package part, so
 * a test sees both the XML that was written and the parts that stayed as they were. Later cases
 * feed the result of one save into the next one, or turn the same differences into operations for
 * an office application.
 */
import { SaxesParser } from 'saxes';
import { expect, test } from 'vitest';
import type { EditorElement, EditorSlide } from '../model.ts';
import { readSlideAnimations } from '../patch/timing.ts';
import { MIXED, PNG, THEME, changedParts, deckBytes, deckSlides } from '../testing/deck.ts';
import { createSurgicalBaseline, refreshSurgicalBaseline, withSourceIds } from './baseline.ts';
import { type SurgicalBuildOptions, buildSurgicalPptxBytes } from './build.ts';
import { hasUnsavedChanges } from './changes.ts';
import { collectPptComOperations } from './office-operations.ts';
import { describeMissing, describeWritten } from './report.ts';

/**
 * The part names run against the slide order: the deck's first slide, which the edit helpers
 * change, is stored in slide2.xml. A mix-up of position and part name therefore shows up as a
 * change in the wrong part.
 */
const FIRST = 'ppt/slides/slide2.xml';
const SECOND = 'ppt/slides/slide1.xml';
/**
 * Theme and ratio equal those given to `baselineOf`, so they add no change of their own. Without
 * `allowNonTextChanges`, a change that cannot be written makes the whole save fail.
 */
const STRICT = { theme: THEME, viewportRatio: 0.5625 };
/**
 * Positions in the first slide's `elements`, not source ids: the text at index 0 has source id 2
 * and the table at index 2 has source id 4. An edit that inserts or removes elements shifts them
 * for the edits after it.
 */
const [TEXT, PICTURE, TABLE, LINE, MEMBER] = [0, 1, 2, 3, 4];
/**
 * The height of 0 is deliberate input for the text box test, which expects it to be written as
 * `cy="12192"`, one editor unit, and not as 0.
 */
const BOX = { left: 10, top: 10, width: 100, height: 0 };

/**
 * Edits change the slides in place and their result is ignored, which lets `pop`, `splice` or an
 * assignment serve as a one-line edit.
 */
type Edit = (slides: EditorSlide[]) => unknown;
/**
 * The merge is shallow: a nested value such as `data` or `filters` replaces the old one as a
 * whole, so a table edit has to repeat the cells that should stay.
 */
const element =
  (index: number, change: Partial<EditorElement>): Edit =>
  (slides) =>
    Object.assign(slides[0]!.elements[index]!, change);
const slide =
  (change: Partial<EditorSlide>): Edit =>
  (slides) =>
    Object.assign(slides[0]!, change);
/**
 * Custom bytes are still paired with the standard slides. That suits XML variations the editor
 * model does not need to reflect; where the shown content differs too, the tests call
 * `createSurgicalBaseline` with slides of their own.
 */
const baselineOf = (bytes = deckBytes()) => createSurgicalBaseline(bytes, { slides: deckSlides() }, THEME, 0.5625);

function edited(...edits: Edit[]): EditorSlide[] {
  const slides = deckSlides();
  for (const edit of edits) edit(slides);
  return slides;
}

/**
 * Turns a refusal into an exception carrying its reason, which is what the `toThrow` tests match.
 * Each changed part except PNG files is also run through a strict XML parser, which throws on
 * malformed markup, so even a test that looks at one fragment fails if the rest of the part is
 * broken. The default baseline is built anew for each call.
 */
function save(slides: EditorSlide[], options: SurgicalBuildOptions = STRICT, baseline = baselineOf()) {
  const result = buildSurgicalPptxBytes(baseline, slides, options);
  if (!result.ok) throw new Error(result.reason);
  const parts = changedParts(baseline.buffer, result.bytes);
  for (const [name, xml] of Object.entries(parts)) if (!name.endsWith('.png')) new SaxesParser().write(xml).close();
  return { ...result, parts };
}

test('an unchanged deck keeps every part', () => {
  expect(save(edited()).parts).toEqual({});
});

test('a moved placeholder gets a place of its own', () => {
  // Makes the first shape a placeholder with an empty `p:spPr`, so the file holds no position to
  // patch. The save has to write a full `a:xfrm`: at 12192 EMU per unit, left 50 becomes 609600
  // and the size of 100 becomes 1219200.
  const inheriting = (xml: string) =>
    xml.replace('<p:nvPr>', '$&<p:ph/>').replace(/<p:spPr>.*?<\/p:spPr>/, '<p:spPr/>');
  const slides = edited(element(TEXT, { left: 50 }));
  const { parts } = save(slides, STRICT, baselineOf(deckBytes({ [FIRST]: inheriting })));
  expect(parts[FIRST]).toContain(
    '<p:spPr><a:xfrm rot="0"><a:off x="609600" y="0"/><a:ext cx="1219200" cy="1219200"/></a:xfrm></p:spPr>',
  );
});

test('a shape without a text body gets one when text is typed', () => {
  const bytes = deckBytes({ [FIRST]: (xml) => xml.replace(/<p:txBody>.*?<\/p:txBody>/, '<p:extLst/>') });
  // The baseline has to show empty content, because the file's shape has no text body. Otherwise
  // the baseline would claim text that the file does not hold.
  const slides = edited(element(TEXT, { content: '' }));
  const baseline = createSurgicalBaseline(bytes, { slides }, THEME, 0.5625);
  const { parts } = save(edited(element(TEXT, { content: '<p>字</p>' })), STRICT, baseline);
  expect(parts[FIRST]).toMatch(/<p:txBody><a:bodyPr\/>.*<a:t>字<\/a:t>.*<\/p:txBody><p:extLst\/><\/p:sp>/);
});

// Each row gives a title, an edit and fragments that must all appear in the first slide. Lengths
// count 12192 EMU per unit and angles 60000 per degree, so a rotation of 90 gives 5400000. A 24px
// font is 24 × 12192 / 12700 = 23.04 points, written as 2304. The shadow offset (3, -4) has length
// 5, hence `dist` 60960, and points to about 306.87 degrees, hence `dir` 18412194. Its alpha 80
// hex is 128/255, or 50200. The clip's right edge at 90 becomes an inset of 10 percent.
test.each<[string, Edit, ...string[]]>([
  [
    'text, leaving other paragraphs as they are',
    element(TEXT, { content: '<p>A &amp; $&lt;</p><p>新行</p><p>保留<strong>粗体</strong></p>' }),
    `<a:t>A &amp; $&lt;</a:t></a:r></a:p><a:p><a:r><a:rPr sz="1800"/><a:t>新行</a:t></a:r></a:p>${MIXED}`,
  ],
  [
    'lines after paragraphs of different formats',
    element(TEXT, {
      content: '<p>第一页</p><p>甲</p><p>保留<strong>粗体</strong></p><p><strong>乙</strong></p>',
    }),
    `<a:r><a:rPr sz="1800"/><a:t>甲</a:t></a:r></a:p>${MIXED}<a:p><a:r><a:rPr b="1"/><a:t>乙</a:t></a:r></a:p>`,
  ],
  [
    'colour and font, also of a run without properties',
    element(TEXT, { defaultColor: '#f00', defaultFontName: '"宋"' }),
    '<a:rPr><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill><a:latin typeface="&quot;宋&quot;"/><a:ea typeface="&quot;宋&quot;"/></a:rPr><a:t>保留',
  ],
  [
    'a fill',
    element(TEXT, { fill: 'rgba(300, 0, 12, 0.5)' }),
    '</a:xfrm><a:solidFill><a:srgbClr val="FF000C"/></a:solidFill><a:ln><a:solidFill/>',
  ],
  [
    'a line, which keeps its height',
    element(LINE, { color: '#abc', width: 200, rotate: 90 }),
    '<a:xfrm rot="5400000"><a:off x="0" y="0"/><a:ext cx="2438400" cy="1219200"/></a:xfrm><a:ln><a:solidFill><a:srgbClr val="AABBCC"/></a:solidFill></a:ln><a:effectLst/>',
  ],
  [
    'a member of a scaled group',
    element(MEMBER, { left: 200, width: 100 }),
    '<a:off x="609600" y="0"/><a:ext cx="609600" cy="1219200"/>',
  ],
  [
    'a table cell',
    element(TABLE, {
      data: [
        [{ text: '甲' }, { text: '乙', style: { bold: true, fontsize: '24px', align: 'center', backcolor: '#ff0' } }],
      ],
    }),
    '<a:pPr algn="ctr"/><a:r><a:rPr b="1" sz="2304"/><a:t>乙</a:t></a:r></a:p></a:txBody><a:tcPr><a:lnL><a:noFill/></a:lnL><a:solidFill><a:srgbClr val="FFFF00"/>',
    '<a:r><a:t>甲',
  ],
  [
    'a picture',
    element(PICTURE, {
      flipH: true,
      clip: {
        shape: 'rhombus',
        range: [
          [10, 0],
          [90, 100],
        ],
      },
      outline: { style: 'dashed', width: 2, color: '#f00' },
      shadow: { h: 3, v: -4, blur: 5, color: '#11223380' },
      filters: { opacity: '50%', brightness: '120%', blur: '1px' },
    }),
    '<a:alphaModFix amt="50000"/><a:lum bright="20000" contrast="0"/><a:extLst/></a:blip><a:srcRect l="10000" t="0" r="10000" b="0"/><a:stretch/>',
    '<a:xfrm flipH="1">',
    '"diamond"><a:avLst/></a:prstGeom><a:ln w="24384"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill><a:prstDash val="dash"/></a:ln><a:effectLst><a:blur rad="12192" grow="1"/><a:outerShdw blurRad="60960" dist="60960" dir="18412194"',
    '<a:alpha val="50200"/>',
  ],
  [
    'a transition, keeping a shape that mentions one',
    slide({ turningMode: 'slideY' }),
    '</p:clrMapOvr><p:transition spd="med"><p:push dir="u"/></p:transition><p:extLst>',
    'phase transition',
  ],
  [
    'a gradient',
    slide({ background: { type: 'gradient', gradientColor: ['#000', '#fff'], gradientRotate: 180 } }),
    '<a:lin ang="5400000" scaled="1"/></a:gradFill><a:effectLst/></p:bgPr></p:bg><p:spTree>',
  ],
])('writes %s into the slide and nothing else', (_, edit, ...expected) => {
  const { parts } = save(edited(edit));
  // Comparing the complete list of changed parts is what proves "nothing else"; the fragments
  // alone would not notice a rewritten theme or relationship part.
  expect(Object.keys(parts)).toEqual([FIRST]);
  for (const xml of expected) expect(parts[FIRST]).toContain(xml);
});

// `advClick` and `advTm` sit on the same element as the effect. Choosing "no" must therefore drop
// just the effect inside and keep the element, or the slide would lose its timed advance.
test.each([
  ['slideX', '<p:transition spd="med" advClick="0" advTm="5000"><p:push dir="l"/></p:transition>'],
  ['no', '</p:clrMapOvr><p:transition advClick="0" advTm="5000"/><p:extLst>'],
])('a slide with the transition "%s" still advances by itself', (turningMode, expected) => {
  const timed = baselineOf(
    deckBytes({ [FIRST]: (xml) => xml.replace('<p:transition/>', '<p:transition advClick="0" advTm="5000"/>') }),
  );
  expect(save(edited(slide({ turningMode })), STRICT, timed).parts[FIRST]).toContain(expected);
});

// Removing the `b` attribute would not be enough, since a run without it inherits its weight, for
// example from the table style. The `<a:rPr/>` case covers such inherited bold: the editor shows
// it, but the run itself has no attribute to change.
test.each(['<a:rPr/>', '<a:rPr b="1"/>'])('bold type of a table cell with %s is switched off explicitly', (run) => {
  const bytes = deckBytes({ [FIRST]: (xml) => xml.replace('<a:t>甲', `${run}$&`) });
  const bold = (isBold: boolean) =>
    edited(element(TABLE, { data: [[{ text: '甲', style: { bold: isBold } }, { text: '乙' }]] }));
  const baseline = createSurgicalBaseline(bytes, { slides: bold(true) }, THEME, 0.5625);
  expect(save(bold(false), STRICT, baseline).parts[FIRST]).toContain('<a:rPr b="0"/><a:t>甲');
});

// The four cells cover a merged cell with mixed formats, the cell it covers, an empty cell that
// has just an end-of-paragraph format, and a cell without a text body. The covered cell must come
// back unchanged, the third takes size 900 from `a:endParaRPr`, and the fourth gets a new body
// placed before `a:tcPr`.
test('table text keeps the formats around it, also in merged cells, and new text that of its cell', () => {
  const cells = [
    `<a:tc gridSpan="2"><a:txBody>${MIXED}</a:txBody></a:tc>`,
    '<a:tc hMerge="1"><a:txBody><a:p/></a:txBody></a:tc>',
    '<a:tc><a:txBody><a:p><a:endParaRPr sz="900"/></a:p></a:txBody></a:tc>',
    '<a:tc><a:tcPr/></a:tc>',
  ];
  const withCells = (xml: string) => xml.replace(/<a:tr>.*<\/a:tr>/, `<a:tr>${cells.join('')}</a:tr>`);
  const texts = (...all: string[]) => edited(element(TABLE, { data: [all.map((text) => ({ text }))] }));
  const old = texts('保留粗体', '', '', '');
  const baseline = createSurgicalBaseline(deckBytes({ [FIRST]: withCells }), { slides: old }, THEME, 0.5625);
  const { parts } = save(texts('保留粗字\n<二>', '', '小', '新'), STRICT, baseline);
  // Starts at the run but closes the paragraph too, so each use needs an `<a:p>` before it. The
  // replaced last character and the line after the break both take the bold format of the text
  // they follow.
  const bold = (text: string) => `<a:r><a:rPr b="1"/><a:t>${text}</a:t></a:r></a:p>`;
  expect(parts[FIRST]!.match(/<a:tc\b.*?<\/a:tc>/g)).toEqual([
    `<a:tc gridSpan="2"><a:txBody><a:p><a:r><a:t>保留</a:t></a:r>${bold('粗字')}<a:p>${bold('&lt;二&gt;')}</a:txBody></a:tc>`,
    cells[1],
    expect.stringContaining('<a:p><a:r><a:rPr sz="900"/><a:t>小</a:t></a:r><a:endParaRPr sz="900"/></a:p>'),
    '<a:tc><a:txBody><a:bodyPr/><a:lstStyle/><a:p><a:r><a:t>新</a:t></a:r></a:p></a:txBody><a:tcPr/></a:tc>',
  ]);
});

test('a font size follows the width of the slide', () => {
  const narrow = baselineOf(deckBytes({ 'ppt/presentation.xml': (xml) => xml.replace('12192000', '9144000') }));
  // The editor's width is 1000 units whatever the slide measures. On this slide a unit is 9144
  // EMU, so 25px is 228600 EMU, or 18 points, written as 1800; at the usual width of 12192000 it
  // would be 24 points.
  const resize = element(TABLE, { data: [[{ text: '甲', style: { fontsize: '25px' } }, { text: '乙' }]] });
  expect(save(edited(resize), STRICT, narrow).parts[FIRST]).toContain('<a:rPr sz="1800"/><a:t>甲');
});

test('writes the order, notes, theme and ratio, and a moved slide into its own part', () => {
  // The reversal comes after the edit, so the edited slide is now second. Its transition must
  // still land in its own part, while the other slide's part stays untouched because a move alone
  // is recorded in the presentation part. The height follows from 12192000 × 0.75 = 9144000.
  const slides = edited(slide({ remark: '新备注', turningMode: 'fade' })).toReversed();
  const { parts } = save(slides, { theme: { ...THEME, fontColor: '#123', fontName: '黑体' }, viewportRatio: 0.75 });
  expect(parts['ppt/presentation.xml']).toContain(
    'r:id="b"/><p:sldId id="256" r:id="a"/></p:sldIdLst><p:sldSz cx="12192000" cy="9144000"/>',
  );
  expect(parts['ppt/notesSlides/n.xml']).toMatch(/<a:t>1<.*<a:t>新备注</);
  expect(parts['ppt/theme/theme1.xml']).toContain(
    '<a:srgbClr val="112233"/></a:dk1><a:majorFont><a:latin typeface="黑体"/><a:ea typeface="黑体"/><a:cs/>',
  );
  expect(parts[FIRST]).toContain('<p:fade/>');
  expect(parts[SECOND]).toBeUndefined();
});

test('sections list the slides in their new order', () => {
  const section = (...ids: number[]) =>
    `<p14:section><p14:sldIdLst>${ids.map((id) => `<p14:sldId id="${id}"/>`).join('')}</p14:sldIdLst></p14:section>`;
  // An empty section stands between the two filled ones. After the reversal it must still be
  // there, with 257 listed before it and 256 after it.
  const sections = (xml: string) =>
    xml.replace('</p:presentation>', `<p14:sectionLst>${section(256)}${section()}${section(257)}</p14:sectionLst>$&`);
  const { parts } = save(edited().toReversed(), STRICT, baselineOf(deckBytes({ 'ppt/presentation.xml': sections })));
  expect(parts['ppt/presentation.xml']).toContain(section(257) + section() + section(256));
});

test('the bullets that the editor spells out in notes are not written next to the real ones', () => {
  const bulleted = (xml: string) => xml.replaceAll('<a:p>', '<a:p><a:pPr><a:buChar char="•"/></a:pPr>');
  const baseline = baselineOf(deckBytes({ 'ppt/notesSlides/n.xml': bulleted }));
  // The leading "• " is the editor's rendering of `a:buChar`, so it must be taken off the written
  // text. The second line, which is new, needs a real bullet of its own.
  const { parts } = save(edited(slide({ remark: '• 备注\n• 第二条' })), STRICT, baseline);
  expect(parts['ppt/notesSlides/n.xml']).toMatch(/<a:t>备注<.*<a:buChar.*<a:t>第二条</);
});

test('adds a text box and pictures between their neighbours, and edits them in the next save', () => {
  const content =
    '<p style="text-align: center"><span style="background-color: #0f0; font-size: 32px; color: #f00">新</span></p>';
  const slides = edited(slide({ background: { type: 'image', image: PNG } }), ([first]) => {
    // Inserted at index 1, the box must land between the text shape and the picture in the XML,
    // since document order is stacking order. The 32px font comes out as 3072, by the same 0.96
    // points per unit as elsewhere on this slide width.
    first!.elements.splice(1, 0, { ...BOX, id: 'box', type: 'text', content });
    first!.elements.push({ ...BOX, id: 'picture', type: 'image', src: PNG, flipV: true });
  });
  const { parts, bytes, assignedSourceIds } = save(slides);
  expect(assignedSourceIds).toEqual({ box: '9', picture: '10' });
  expect(parts[FIRST]).toMatch(
    /TextBox 9.*cy="12192".*algn="ctr".*sz="3072"><a:solidFill><a:srgbClr val="FF0000".*微软雅黑.*<\/p:sp>\n<p:pic>/,
  );
  expect(parts[FIRST]).toMatch(/<\/mc:AlternateContent><p:pic>.*Picture 10.*rIdImage2.*flipV="1"/);
  // The background and the new picture use the same image data, so two relationships point to one
  // media file.
  expect(parts['ppt/slides/_rels/slide2.xml.rels']).toMatch(
    /rIdImage2.*"..\/media\/image2.png".*rIdImage3.*image2.png/,
  );
  expect(parts['[Content_Types].xml']).toBe('<Types><Default Extension="png" ContentType="image/png"/></Types>');

  // The slides still lack the new source ids, as they do after an undo.
  const baseline = refreshSurgicalBaseline(bytes, withSourceIds(slides, assignedSourceIds), THEME, 0.5625);
  expect(hasUnsavedChanges(baseline, slides)).toBe(false);
  slides[0]!.elements[1]!.content = content.replace('新', '改');
  // One "TextBox" and no old text show that the second save edits the box written before. Had the
  // box not been matched to its baseline entry, it would have been added again.
  expect(save(slides, STRICT, baseline).parts[FIRST]!.match(/TextBox|>改<|>新</g)).toEqual(['TextBox', '>改<']);
});

test('a background picture that differs only at its end is saved', () => {
  // The two images have the same length and differ in their last character, so a comparison by
  // length or by a leading portion would treat them as equal.
  const background = (end: string) =>
    slide({ background: { type: 'image', image: `data:image/png;base64,${'A'.repeat(63)}${end}` } });
  const baseline = createSurgicalBaseline(deckBytes(), { slides: edited(background('A')) }, THEME, 0.5625);
  expect(save(edited(background('B')), STRICT, baseline).parts[FIRST]).toContain('<p:bg>');
});

test('animations are read back as written, and those of another program are never replaced', () => {
  const animations = [
    { effect: 'fadeIn', type: 'in', duration: 1, trigger: 'auto' },
    { effect: 'spin', type: 'attention', duration: 500, trigger: 'meantime' },
    { effect: 'slideOutDown', type: 'out', duration: 1000, trigger: 'click' },
  ] as const;
  const slides = edited(slide({ animations: animations.map((animation) => ({ ...animation, elId: 'e0-3' })) }));
  const xml = save(slides).parts[FIRST]!;
  expect(xml).toMatch(/<\/mc:AlternateContent><p:timing>.*<\/p:timing><p:extLst><p:ext\/>/);
  expect(readSlideAnimations(xml)).toEqual(animations.map((animation) => ({ ...animation, sourceId: '3' })));

  // Changes one value, turning a full spin of 360 degrees into 90, in otherwise identical timing
  // XML. That is enough for the animations to count as foreign, and replacing them must fail
  // instead of losing them.
  const foreign = baselineOf(deckBytes({ [FIRST]: () => xml.replace('by="21600000"', 'by="5400000"') }));
  expect(() => save(slides, STRICT, foreign)).toThrow('其他程序制作的动画');
});

test.each<[string, Edit]>([
  ['页数已变化（基线 2 页，当前 1 页）', (slides) => slides.pop()],
  ['页顺序无法匹配原始文件', slide({ sourceId: 'slide-2' })],
  ['页内存在重复的 OOXML 映射元素', element(PICTURE, { sourceId: '2' })],
  ['元素已删除', ([first]) => first!.elements.pop()],
  ['元素的前后层级已变化', ([first]) => first!.elements.reverse()],
  ['新增', ([first]) => first!.elements.push({ ...BOX, id: 'new', type: 'shape' })],
  [
    '新增图片',
    ([first]) => first!.elements.push({ ...BOX, id: 'new', type: 'image', src: 'data:image/x;base64,AA==' }),
  ],
  ['图片已替换', element(PICTURE, { src: `${PNG}=` })],
  [
    '饱和度、色相、灰度（仅支持 0/100%）',
    element(PICTURE, { filters: { 'hue-rotate': '30deg', saturate: '80%', grayscale: '50%' } }),
  ],
  ['形状已修改', element(LINE, { end: [0, 100] })],
  ['样式已修改', element(TEXT, { lineHeight: 2 })],
  ['局部格式', element(TEXT, { content: '<p>第一页</p><p><strong>保留粗体</strong></p>' })],
  ['局部格式', element(TEXT, { content: '<p>第一<strong>章</strong></p><p>保留<strong>粗体</strong></p>' })],
  ['行列数', element(TABLE, { data: [[{ text: '甲' }]] })],
  ['切换效果', slide({ turningMode: 'rotate' })],
  ['该页还没有备注页', (slides) => (slides[1]!.remark = '备注')],
  ['无法定位', (slides) => Object.assign(slides[0]!.elements[MEMBER]!, { left: 0 })],
])('refuses with "%s"', (reason, edit) => {
  // The group is turned by one degree for the sake of the last row, where a member of it is moved.
  // `toThrow` looks for the text anywhere in the message, so a row may name just part of a reason.
  const turnedGroup = baselineOf(deckBytes({ [FIRST]: (xml) => xml.replace('<p:grpSpPr><a:xfrm', '$& rot="60000"') }));
  expect(() => save(edited(edit), STRICT, turnedGroup)).toThrow(reason);
});

test('moved ink is refused, since moving its picture would leave the ink where it is', () => {
  // The ink shares id 3 with the picture, which makes the picture one of two representations of
  // the same object.
  const ink =
    '<p:contentPart r:id="i"><p14:nvContentPartPr><p14:cNvPr id="3" name="ink"/></p14:nvContentPartPr></p:contentPart>';
  const baseline = baselineOf(
    deckBytes({ [FIRST]: (xml) => xml.replace('<p:pic>', `<mc:Choice>${ink}</mc:Choice><p:pic>`) }),
  );
  expect(() => save(edited(element(PICTURE, { left: 5 })), STRICT, baseline)).toThrow('无法定位');
});

test('a partial save writes all but what it names', () => {
  const previous = baselineOf();
  const partial = { ...STRICT, allowNonTextChanges: true };
  // Two calls with different titles give slides that differ in the text and the remark alone,
  // which the comparison of successive saves below relies on.
  const edit = (title: string): Edit[] => [
    element(TEXT, { content: `<p>${title}</p><p>保留<strong>粗体</strong></p>`, left: 50, fill: '#f00' }),
    element(TABLE, { data: [[{ text: '丙', style: { bold: true } }, { text: '乙' }]] }),
    slide({ remark: title, turningMode: 'rotate' }),
    ([first, second]) => {
      // Swapping the picture for a box combines a removal, which cannot be written, with an
      // addition, which can. The picture therefore stays in the file next to the new box.
      first!.elements.splice(PICTURE, 1, { ...BOX, id: 'box', type: 'text', content: '<p>新</p>' });
      second!.elements.pop();
      second!.remark = '没有备注页';
    },
  ];
  const slides = edited(...edit('改一次')).toReversed();
  const { bytes, parts, missing, slides: written } = save(slides, partial, previous);
  // The second slide's part is absent from the list: its removed element and its remark without a
  // notes page are both left out. Its move shows in the presentation part.
  expect(Object.keys(parts)).toEqual(['ppt/presentation.xml', FIRST, 'ppt/notesSlides/n.xml']);
  expect(parts[FIRST]).toMatch(/x="609600".*FF0000.*>改一次<[^]*<p:pic>[^]*>新<[^]*<a:rPr b="1"\/><a:t>丙</);
  expect(parts['ppt/notesSlides/n.xml']).toContain('>改一次<');
  // The two text changes are the title and the table cell, whose bold type is counted separately
  // as a table style. Page numbers in the next message follow the reversed order, so page 1 is the
  // deck's second slide.
  expect(describeWritten(previous.slides, written)).toBe(
    '2 处文字改动、1 处填充改动、1 处位置和大小改动、1 处表格样式改动、1 处新增元素、1 处备注改动、1 处页面顺序改动',
  );
  expect(describeMissing(missing)).toMatch(
    /^第 1 页：该页还没有备注页.*；第 1、2 页：元素已删除；第 2 页：该切换效果无法写回$/,
  );
  expect(hasUnsavedChanges({ slides: written }, slides)).toBe(true);

  // An element stays as it was last saved, until its removal can be written.
  const saved = save(edited(element(PICTURE, { left: 50 }))).slides;
  // The file behind `previous` has the picture at its old place, so the 609600 after `<p:pic>`,
  // which is 50 × 12192, has to come from `saved`.
  expect(save(slides, { ...partial, saved }, previous).parts[FIRST]).toMatch(/<p:pic>.*x="609600"/);

  // The next one names only what is new.
  const next = save(edited(...edit('改两次')).toReversed(), partial, previous);
  expect(describeWritten(written, next.slides)).toBe('1 处文字改动、1 处备注改动');
  expect(describeWritten(written, save(slides, partial, previous).slides)).toBe('');
  // Repeating a save from the same baseline must give the same parts, which also shows that the
  // earlier saves left `previous` as it was.
  expect(changedParts(bytes, save(slides, partial, previous).bytes)).toEqual({});
});

test('texts are saved also if the file has no place for the new theme', () => {
  const baseline = baselineOf(
    deckBytes({ 'ppt/_rels/presentation.xml.rels': (xml) => xml.replace('x/theme', 'x/no') }),
  );
  const options = { theme: { ...THEME, fontColor: '#123' }, viewportRatio: 0.75, allowNonTextChanges: true };
  const { parts, missing } = save(edited(element(TEXT, { content: '<p>新</p><p>保留粗体</p>' })), options, baseline);
  expect(Object.keys(parts)).toEqual(['ppt/presentation.xml', FIRST]);
  expect(describeMissing(missing)).toContain('主题无法写回');
});

test('an element whose removal is not saved keeps its animations', () => {
  const animate = (...elIds: string[]) =>
    slide({ animations: elIds.map((elId) => ({ elId, effect: 'fadeIn', duration: 500 })) });
  const { bytes, slides } = save(edited(animate('e0-2', 'e0-3')));
  // Bytes and slides have to come from the same save, so that the baseline's animations match
  // those in the file.
  const baseline = { ...baselineOf(), buffer: bytes, slides };
  const idsAfter = (...elIds: string[]) => {
    const removed: Edit = ([first]) => first!.elements.splice(TEXT, 1);
    const { parts } = save(edited(animate(...elIds), removed), { ...STRICT, allowNonTextChanges: true }, baseline);
    return parts[FIRST] && readSlideAnimations(parts[FIRST])!.map(({ sourceId }) => sourceId);
  };
  // Dropping the animation of element 2 along with the element has no effect while its removal is
  // unsaved. The list stays 2 and 3, as in the file, so the part does not change. In the next call
  // the animation of 3 really goes, because its element is still there, and the one of 2 is kept
  // after the new one.
  expect(idsAfter('e0-3')).toBeUndefined();
  expect(idsAfter('e0-5')).toEqual(['5', '2']);
});

test('the office application gets table text, unless slides were moved', () => {
  const previous = baselineOf();
  const slides = edited(element(TABLE, { data: [[{ text: '甲' }, { text: '丙' }]] }), element(TEXT, { fill: '#fff' }));
  const collected = collectPptComOperations(previous, slides);
  const operations = collected.ok ? collected.operations : [];
  // `slideIndex` counts from 0 but rows and columns from 1, so the changed cell at `[0][1]` is row
  // 1, column 2. The order follows the elements on the slide, not the order of the edits.
  expect(operations).toEqual([
    { slideIndex: 0, sourceId: '2', kind: 'fill', fill: '#fff' },
    { slideIndex: 0, sourceId: '4', kind: 'table-cell', row: 1, col: 2, text: '丙' },
  ]);
  // The undefined ratio makes the new baseline take over the previous one. The fields named by the
  // two operations are moved into the snapshots, and since they cover both edits, nothing is left
  // unsaved.
  const baseline = refreshSurgicalBaseline(previous.buffer, slides, THEME, undefined, { previous, operations });
  expect(hasUnsavedChanges(baseline, slides)).toBe(false);
  // Operations address a slide by its index, which cannot express a changed order.
  expect(collectPptComOperations(previous, slides.toReversed()).ok).toBe(false);
});
