/*
 * Opens generated presentations in the slide viewer and checks paging, the slideshow, and how
 * shapes, tables, diagrams and charts are drawn. A test builds its file from fixtures, opens it
 * through the shared `files`, and then reads texts, boxes and computed styles from the stage.
 * Charts draw on a canvas, so `openCharts` records their texts with positions for the later
 * checks. Layout and animation take time, which is why many checks poll. The page is shared too,
 * and the last test changes its plug-ins for good.
 */
import { beforeAll, expect, test } from 'vitest';
import { deckOf, partOf, richTextBox, withHidden, withParts } from '../editors/slide-deck.ts';
import { audit } from '../support/audit.ts';
import { switchDockPlugins } from '../support/dock-plugins.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { copiedText, LinkedFiles } from './linked-files.ts';
import { NAMESPACES, picture, pptxOf, relationship, table, textShape } from './slide-fixtures.ts';

const DIAGRAM = 'http://schemas.openxmlformats.org/drawingml/2006/diagram';

let files: LinkedFiles;

setUpJourney();
beforeAll(async () => {
  // Has to come before files are opened: the tests look for the viewer's stage and thumbnails, not
  // for an editor.
  await switchDockPlugins(page, { off: ['ppt-editor'] });
  files = await LinkedFiles.start(page);
});

/**
 * The full stop ends the number: without it, a search for slide 1 would also find 10 to 19.
 */
const deck = (count: number, title = '季度总结') =>
  pptxOf(Array.from({ length: count }, (_, index) => textShape(`${title} ${index + 1}。`, [80, 60, 1120, 120])));
const stage = () => page.locator('.zarn-pptx-stage');
/** Counts until it has gone from the document: a show that is only hidden still turns the pages. */
const player = () => page.getByRole('dialog', { name: '幻灯片放映', includeHidden: true });
const thumbnail = (number: number) => page.getByRole('button', { name: `第 ${number} 页` });

test('a presentation is paged by thumbnails and keys, played, and reloaded', async () => {
  await files.open('汇报.pptx', deck(40));
  await stage().getByText('季度总结 1。').waitFor();
  await audit('slides');
  await thumbnail(2).click();
  await page.keyboard.press('PageDown');
  await stage().getByText('季度总结 3。').waitFor();
  await page.keyboard.press('Control+a');
  // Select all has to stay within the slide. The lookahead fails if text with 写文件, from elsewhere
  // on the page, is copied along.
  expect((await copiedText(page)).trim()).toMatch(/^季度总结 3。(?!.*写文件)/s);
  await page.keyboard.press('End');
  // Slide 40 is the last one, so this key must change nothing.
  await page.keyboard.press('PageDown');
  await thumbnail(40).locator('..').getByText('季度总结 40。').waitFor();
  expect(await thumbnail(40).getAttribute('aria-current')).toBe('page');
  // Only some of the 40 thumbnails have their slide drawn at a time.
  expect(await page.locator('.zarn-pptx-thumb [data-zarn-pptx-content]').count()).toBeLessThan(20);

  await page.getByRole('button', { name: '放映' }).click();
  await player().getByText('季度总结 40。').waitFor();
  await audit('slideshow');
  // Goes back one slide, from 40 to 39.
  await page.keyboard.press('Shift+Space');
  await player().getByText('季度总结 39。').waitFor();
  const slide = (await player().locator('[data-zarn-pptx-content]').boundingBox())!;
  const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  // The slide fills the window in one direction, except for 16 pixels in total. The other
  // direction may have more to spare, hence the smaller difference.
  expect(Math.min(width - slide.width, height - slide.height)).toBeCloseTo(16, 0);
  await player().getByRole('button', { name: '下一页' }).click();
  await page.keyboard.press('Home');
  // A click on the slide turns the page, so the show ends on slide 2.
  await player().getByText('季度总结 1。').click();
  await page.keyboard.press('Escape');
  await player().waitFor({ state: 'detached' });
  // The pane goes on from the slide where the show ended, so one step from 2 gives 3.
  await page.keyboard.press('ArrowRight');
  await stage().getByText('季度总结 3。').waitFor();

  // The new file has only 4 slides, and the reader stays on the third.
  await files.rewrite('汇报.pptx', deck(4, '第二稿'), stage().getByText('第二稿 3。'));
});

test('the text of an arrow stands within its form, also in a group', async () => {
  // The default notch of a chevron is half its shorter side: for 300 by 200 that is 100. Text that
  // starts at the edge of the box would lie over the notch.
  const arrow = (text: string, y: number) =>
    textShape(text, [100, y, 300, 200]).replace('prst="rect"', 'prst="chevron"');
  // The group has no transform of its own, so its arrow keeps the coordinates of the slide.
  const group = `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="99" name="组合"/></p:nvGrpSpPr><p:grpSpPr/>${arrow('成组', 400)}</p:grpSp>`;
  await files.open('箭头.pptx', pptxOf([textShape('左边', [100, 20, 300, 80]) + arrow('需求', 150) + group]));
  const leftOf = async (text: string) => (await stage().getByText(text).last().boundingBox())!.x;
  const { width } = (await stage().locator('.zarn-pptx-slide').boundingBox())!;
  // The notch is 100 wide, on a slide of 1280.
  for (const text of ['需求', '成组']) {
    // The reference box starts at the same x and has the same margins, so the difference is the
    // notch alone. Dividing by the slide's width removes the zoom of the stage.
    expect(((await leftOf(text)) - (await leftOf('左边'))) / width).toBeCloseTo(100 / 1280, 2);
  }
});

test('a link under an empty placeholder is followed while playing, and the keys still turn pages', async () => {
  // `textShape` puts this value between the quotes of `r:id`. The leading quote closes that
  // attribute, and the rest becomes an `action` that jumps to the last slide without a
  // relationship.
  const toLast = textShape('到末页', [80, 400, 300, 80], { link: '" action="ppaction://hlinkshowjump?jump=lastslide' });
  // The new offsets are 80 and 400 pixels, since 762000 / 9525 = 80. That is the corner of the
  // link's box, and as the later shape the empty placeholder lies on top of it.
  const empty = richTextBox('<a:p/>').replace('x="6096000" y="2438400"', 'x="762000" y="3810000"');
  const slides = ['首页', '中间页', '末页'].map((text) => textShape(text, [80, 60, 1120, 120]));
  await files.open('链接.pptx', pptxOf([slides[0] + toLast + empty, ...slides.slice(1)]));
  await page.getByRole('button', { name: '放映' }).click();
  await player().getByText('到末页').click();
  // Exact, as the link's own text 到末页 contains 末页 and would match at once.
  await player().getByText('末页', { exact: true }).waitFor();
  await page.keyboard.press('PageUp');
  await player().getByText('中间页').waitFor();
  await page.keyboard.press('Escape');
});

test('a hidden slide is marked and skipped while playing, unless the show starts there', async () => {
  await files.open('隐藏.pptx', withHidden(deck(3), 'slides/slide2.xml'));
  const play = page.getByRole('button', { name: '放映' });
  expect(await thumbnail(2).getAttribute('title')).toBe('放映时跳过');
  await play.click();
  // The click goes from 1 straight to 3, and PageUp below skips slide 2 on the way back as well.
  await player().getByText('季度总结 1。').click();
  await player().getByText('季度总结 3。').waitFor();
  await page.keyboard.press('PageUp');
  await player().getByText('季度总结 1。').waitFor();
  await page.keyboard.press('Escape');
  // Until the show has gone, PageDown would still turn its pages instead of those of the pane.
  await player().waitFor({ state: 'detached' });
  // The pane itself doesn't skip the hidden slide, so the next show starts on it and has to
  // display it.
  await page.keyboard.press('PageDown');
  await stage().getByText('季度总结 2。').waitFor();
  await play.click();
  await player().getByText('季度总结 2。').waitFor();
  await page.keyboard.press('Escape');
});

test('the width of the thumbnail column is limited and remembered', async () => {
  // A line break after the archive must not keep it from opening.
  await files.open('宽度.pptx', Buffer.concat([deck(2), Buffer.from('\r\n')]));
  const { x, y } = (await page.locator('.zarn-pptx-splitter').boundingBox())!;
  // Two pixels in, to grab the narrow splitter itself.
  await page.mouse.move(x + 2, y + 50);
  await page.mouse.down();
  // Asks for 298 pixels more, beyond the limit of 360 that is expected below. Opening the file
  // again then shows whether the width was kept.
  await page.mouse.move(x + 300, y + 50);
  await page.mouse.up();
  await files.open('宽度.pptx');
  expect((await page.locator('.zarn-pptx-thumbs').boundingBox())!.width).toBe(360);
});

test('single-line texts stay on one line, and others wrap, also if they shrink to fit their box', async () => {
  const long = '华东的销售额比去年同期增长了两成以上';
  const tall = '华南的销售额比去年同期增长了两成以上';
  const tooLong = 'Sales rose by a fifth. '.repeat(20);
  // Text of 28 points is about 37 pixels high and wide per character. 销售额 needs some 112 pixels in
  // a box of 40, so only `wrap="none"` keeps it on one line. The last box is 105 wide, and its
  // usual margins of 9.6 on either side leave room for two characters, so 18 characters take nine
  // lines.
  const shapes = [
    textShape('销售额', [80, 60, 40, 60], { wrap: 'none' }),
    textShape(long, [80, 200, 300, 300]),
    textShape(tooLong, [500, 200, 400, 200], { fit: '<a:normAutofit/>' }),
    textShape(tall, [1000, 200, 105, 405], { fit: '<a:normAutofit/>' }),
  ];
  await files.open('换行.pptx', pptxOf([shapes.join('')]));
  // Exact, because the long text contains 销售额 too.
  const wrapOf = (text: string) =>
    stage()
      .getByText(text, { exact: true })
      .evaluate((run) => getComputedStyle(run).textWrapMode);
  expect([await wrapOf('销售额'), await wrapOf(long)]).toEqual(['nowrap', 'wrap']);
  // An inline element has one rectangle for each line it occupies.
  const lines = stage()
    .getByText(tooLong.trim())
    .evaluate((run) => run.getClientRects().length);
  expect(await lines).toBeGreaterThan(1);
  // Its last line stands below the box.
  const seen = stage()
    .getByText(tall)
    .evaluate((run) => {
      const { x, y, width, height } = [...run.getClientRects()].at(-1)!;
      return document.elementsFromPoint(x + width / 2, y + height / 2).includes(run);
    });
  expect(await seen).toBe(true);
});

test('an embedded object of an old program shows its picture', async () => {
  // The object holds no picture itself. Its `spid` names a shape in the old drawing part, the
  // shape's `relid` names a relationship of that drawing, and this leads to the SVG. A break
  // anywhere in the chain leaves the slide without an image.
  const frame = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="4" name="对象"/></p:nvGraphicFramePr>
    <p:xfrm><a:off x="0" y="0"/><a:ext cx="3810000" cy="1905000"/></p:xfrm><a:graphic>
    <a:graphicData uri="http://schemas.openxmlformats.org/presentationml/2006/ole"><p:oleObj spid="_x0000_s1" r:id="o">
    <p:embed/></p:oleObj></a:graphicData></a:graphic></p:graphicFrame>`;
  const drawings = {
    'ppt/drawings/vmlDrawing1.vml': '<xml><v:shape id="_x0000_s1"><v:imagedata o:relid="r1"/></v:shape></xml>',
    'ppt/drawings/_rels/vmlDrawing1.vml.rels': `<Relationships>${relationship('r1', 'image', '../media/a.svg')}</Relationships>`,
    'ppt/media/a.svg':
      '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="40" height="20"/></svg>',
  };
  const link = relationship('v', 'vmlDrawing', '../drawings/vmlDrawing1.vml');
  await files.open('对象.pptx', pptxOf([frame], link, drawings));
  const width = () =>
    stage()
      .locator('img')
      .evaluate((image: HTMLImageElement) => image.naturalWidth);
  // 40 is the SVG's own width, while the frame is 400 pixels wide, so the value shows that the
  // file was really loaded.
  await expect.poll(width).toBe(40);
});

test('shapes have the fill of their layout, of the slide or of a picture, and a diagram shows its texts', async () => {
  const filled = (attributes: string, place: string, fill: string, text = '') => `<p:sp${attributes}><p:nvSpPr>
    <p:cNvPr id="7" name="形状"/><p:nvPr>${place}</p:nvPr></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/>
    <a:ext cx="1905000" cy="952500"/></a:xfrm><a:prstGeom prst="rect"/>${fill}</p:spPr>${text}</p:sp>`;
  const color = (value: string) => `<a:solidFill><a:srgbClr val="${value}"/></a:solidFill>`;
  const text = '<p:txBody><a:bodyPr/><a:p><a:r><a:t>白字</a:t></a:r></a:p></p:txBody>';
  const place = '<p:ph idx="13"/>';
  const diagram = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="8" name="图示"/></p:nvGraphicFramePr>
    <p:xfrm><a:off x="0" y="0"/><a:ext cx="3810000" cy="1905000"/></p:xfrm><a:graphic>
    <a:graphicData uri="${DIAGRAM}"><dgm:relIds xmlns:dgm="${DIAGRAM}" r:dm="d"/></a:graphicData></a:graphic></p:graphicFrame>`;
  // Becomes the placeholder with index 14. The slide's copy loses its position below, and the
  // layout's copy gets a rotation of 16200000 / 60000 = 270 degrees, so both place and rotation
  // must be inherited.
  const turned = textShape('竖排', [0, 0, 300, 100]).replace(
    '<p:nvPr/>',
    '<p:nvPr><p:ph type="body" idx="14"/></p:nvPr>',
  );
  // In order: a shape filled by the layout's placeholder 13, the turned text, a shape filled with
  // the background, one filled with a picture, and the diagram. The slide has no background of its
  // own, so the third takes that of the layout.
  const slide = [
    filled('', place, '', text),
    turned.replace(/<a:xfrm>.*?<\/a:xfrm>/, ''),
    filled(' useBgFill="1"', '', ''),
    filled('', '', '<a:blipFill><a:blip r:embed="i"/><a:stretch/></a:blipFill>'),
    diagram,
  ];
  const links = [
    relationship('l', 'slideLayout', '../slideLayouts/slideLayout1.xml'),
    relationship('i', 'image', '../media/a.svg'),
    relationship('d', 'diagramData', '../diagrams/data1.xml'),
  ];
  const point = (id: string, type: string, content = '') =>
    `<pt modelId="${id}" type="${type}"><t><p><r><t>${content}</t></r></p></t></pt>`;
  const layout = `<p:sldLayout ${NAMESPACES}><p:cSld><p:bg><p:bgPr>${color('203040')}</p:bgPr></p:bg>
    <p:spTree>${filled('', place, color('70AD47'))}${turned.replace('<a:xfrm>', '<a:xfrm rot="16200000">')}</p:spTree></p:cSld></p:sldLayout>`;
  // In the diagram data 验收 is stored first, but its connection has order 1 and that of 立项 has
  // order 0. The texts must follow the connections, so 立项 is expected first.
  const parts = {
    'ppt/slideLayouts/slideLayout1.xml': layout,
    'ppt/diagrams/data1.xml': `<dataModel>${point('0', 'doc')}${point('2', 'node', '验收')}${point('1', 'node', '立项')}
      <cxn srcId="0" destId="2" srcOrd="1"/><cxn srcId="0" destId="1" srcOrd="0"/></dataModel>`,
    'ppt/media/a.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="2"/>',
  };
  await files.open('继承.pptx', pptxOf([slide.join('')], links.join(''), parts));
  await stage().getByText('验收').waitFor();
  expect(
    await stage()
      .getByText(/立项|验收/)
      .allTextContents(),
  ).toEqual(['立项', '验收']);
  // The box is 300 by 100 before the turn, so upright text that is taller than wide proves the
  // rotation.
  const box = (await stage().getByText('竖排').boundingBox())!;
  expect(box.height).toBeGreaterThan(box.width);
  const fillOf = (selector: string) =>
    stage()
      .locator(selector)
      .evaluateAll((paths) => paths.map((path) => getComputedStyle(path).fill));
  // The outline over the picture must stay unfilled, or it would cover the picture.
  await expect.poll(() => fillOf('image + path')).toEqual(['none']);
  // 70AD47 is 112, 173, 71 and 203040 is 32, 48, 64: the layout's placeholder and its background.
  expect(await fillOf('path')).toEqual(expect.arrayContaining(['rgb(112, 173, 71)', 'rgb(32, 48, 64)']));
});

test('a slide follows a layout that swaps dark and light', async () => {
  // Says that the slide has no colour mapping of its own, so the mapping of its layout has to
  // apply.
  const own = '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>';
  // `$&` puts the matched tag back, followed by a colour that is named by its role and not fixed.
  const text = textShape('章节页', [80, 60, 600, 120]).replace(
    '<a:rPr sz="2800">',
    '$&<a:solidFill><a:schemeClr val="tx1"/></a:solidFill>',
  );
  const file = deckOf([text], undefined, own);
  const layout = 'slideLayouts/slideLayout1.xml';
  // Text colour 1 is mapped to light 1 here, which makes the text white.
  const map = 'bg1="dk1" tx1="lt1" bg2="dk2" tx2="lt2" accent1="accent1"';
  const swapped = partOf(file, layout).replace(
    '</p:sldLayout>',
    `<p:clrMapOvr><a:overrideClrMapping ${map}/></p:clrMapOvr>$&`,
  );
  await files.open('章节.pptx', withParts(file, { [layout]: swapped }));
  const color = () =>
    stage()
      .getByText('章节页')
      .evaluate((node) => getComputedStyle(node).color);
  await expect.poll(color).toBe('rgb(255, 255, 255)');
});

test("a table's header has the fill of its style", async () => {
  // The fill applies to the first row only, and only if the table asks for it with `firstRow="1"`
  // and names this style by its id. 4472C4 is 68, 114, 196.
  const style = `<a:tblStyleLst xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:tblStyle styleId="{1}">
    <a:firstRow><a:tcStyle><a:fillRef idx="1"><a:srgbClr val="4472C4"/></a:fillRef></a:tcStyle></a:firstRow>
    </a:tblStyle></a:tblStyleLst>`;
  const properties = '<a:tblPr firstRow="1"><a:tableStyleId>{1}</a:tableStyleId></a:tblPr>';
  const sales = table([['地区'], ['华东']], [80, 60, 800, 200]).replace('<a:tbl>', `<a:tbl>${properties}`);
  await files.open('样式.pptx', pptxOf([sales], '', { 'ppt/tableStyles.xml': style }));
  const fillOf = (text: string) =>
    stage()
      .locator('td', { hasText: text })
      .evaluate((cell) => getComputedStyle(cell).backgroundColor);
  // The second row has no fill in the style and stays transparent.
  expect([await fillOf('地区'), await fillOf('华东')]).toEqual(['rgb(68, 114, 196)', 'rgba(0, 0, 0, 0)']);
});

test('text runs in its columns at its size, and down a table cell', async () => {
  const lines = Array.from(
    { length: 12 },
    (_, index) => `<a:p><a:r><a:rPr sz="2400"/><a:t>要点${index + 1}</a:t></a:r></a:p>`,
  );
  // Replaces the body's properties and its empty paragraph, and keeps the closing tag. Twelve
  // lines of 24 points, or 32 pixels, need at least 384 pixels in a box of 300, so the list has to
  // go on in the second column.
  const list = textShape('', [80, 60, 800, 300]).replace(
    /<a:bodyPr[^]*(?=<\/p:txBody>)/,
    `<a:bodyPr numCol="2"><a:normAutofit/></a:bodyPr>${lines.join('')}`,
  );
  // A string pattern replaces only its first match, so 地区 runs downwards while 金额 stays level for
  // comparison.
  const cells = table([['地区', '金额']], [80, 400, 800, 200]).replace('<a:tcPr/>', '<a:tcPr vert="eaVert"/>');
  await files.open('分栏.pptx', pptxOf([list + cells]));
  const boxOf = async (text: string) => (await stage().getByText(text, { exact: true }).boundingBox())!;
  const [first, last, down, across] = [
    await boxOf('要点1'),
    await boxOf('要点12'),
    await boxOf('地区'),
    await boxOf('金额'),
  ];
  // The last line stands to the right of the first, in the other column.
  expect(last.x).toBeGreaterThan(first.x + first.width);
  // The cells' text has 28 points.
  expect(first.height / across.height).toBeCloseTo(24 / 28, 1);
  expect(down.height).toBeGreaterThan(down.width);
  expect(across.width).toBeGreaterThan(across.height);
});

const CHARTS = 'http://schemas.openxmlformats.org/drawingml/2006/chart';

/** The values of a chart as the file stores them. */
function chartCache(kind: 'str' | 'num', values: unknown[]): string {
  return `<c:${kind}Ref><c:${kind}Cache><c:ptCount val="${values.length}"/>${chartPoints(values)}</c:${kind}Cache></c:${kind}Ref>`;
}

/**
 * The index is the position in the array, so an empty string can hold the place of a point without
 * a value.
 */
function chartPoints(values: unknown[]): string {
  return values.map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`).join('');
}

/**
 * Opens a slide with a chart of 1000 x 200 pixels for each plot. Returns where their texts were drawn: they stand on a
 * canvas, where they can't be read afterwards.
 */
async function openCharts(name: string, plots: string[], legend = '') {
  // `legend` follows the plot area in each chart as plain markup, so a title can be passed there
  // too.
  const charts = plots.map(
    (plot, index) =>
      [
        `ppt/charts/chart${index}.xml`,
        `<c:chartSpace xmlns:c="${CHARTS}" ${NAMESPACES}><c:chart><c:plotArea>${plot}</c:plotArea>${legend}</c:chart></c:chartSpace>`,
      ] as const,
  );
  // Charts start 2000000 EMU apart, about 210 pixels, and are 200 high, so they don't overlap.
  const frames = plots.map(
    (
      _,
      index,
    ) => `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${4 + index}" name="图表"/></p:nvGraphicFramePr><p:xfrm>
      <a:off x="0" y="${index * 2_000_000}"/><a:ext cx="9525000" cy="1905000"/></p:xfrm><a:graphic>
      <a:graphicData uri="${CHARTS}"><c:chart xmlns:c="${CHARTS}" r:id="c${index}"/></a:graphicData></a:graphic></p:graphicFrame>`,
  );
  // Has to run before the file is opened, as texts drawn earlier can't be recovered. A further
  // call on the same page starts a new record and wraps the function set by the call before, which
  // still draws the text.
  await page.evaluate(() => {
    const { prototype } = CanvasRenderingContext2D;
    const draw = prototype.fillText;
    const texts: Record<string, { x: number; y: number }> = {};
    prototype.fillText = function fillText(...values) {
      const transform = this.getTransform();
      // The transform gives pixels of the canvas, and dividing by its scale turns them into the
      // units of the page. Texts are the keys: one that is drawn again, as during an animation,
      // keeps its last position.
      const { x, y } = transform.transformPoint({ x: values[1], y: values[2] });
      const scale = Math.hypot(transform.a, transform.b);
      texts[values[0]] = { x: Math.round(x / scale), y: Math.round(y / scale) };
      draw.apply(this, values);
    };
    Object.assign(window, { drawnTexts: texts });
  });
  const links = charts.map((_, index) => relationship(`c${index}`, 'chart', `../charts/chart${index}.xml`));
  await files.open(name, pptxOf([frames.join('')], links.join(''), Object.fromEntries(charts)));
  // Reads the record at the time of the call, so it can be polled. After another `openCharts` it
  // returns the newer record.
  return () =>
    page.evaluate(() => (window as unknown as { drawnTexts: Record<string, { x: number; y: number }> }).drawnTexts);
}

test("a chart's labels and the titles of its axes say what the author wants, where they want it", async () => {
  const field = (type: string) => `<a:fld type="${type}"><a:t>[${type}]</a:t></a:fld>`;
  const label = (index: number, text: string, settings = '') =>
    `<c:dLbl><c:idx val="${index}"/>${settings}<c:tx><c:rich><a:p>${text}</a:p></c:rich></c:tx><c:showVal val="1"/></c:dLbl>`;
  // Moves a label by a quarter of the chart, 250 of 1000 pixels. The first and third bars both
  // have the value 41, so without the move their labels would start at the same x.
  const moved = '<c:layout><c:manualLayout><c:x val="0.25"/><c:y val="0"/></c:manualLayout></c:layout>';
  const format = '<c:numFmt formatCode="0.00%" sourceLinked="0"/>';
  const title = '<c:title><c:tx><c:rich><a:p><a:r><a:t>单价</a:t></a:r></a:p></c:rich></c:tx></c:title>';
  // The second label joins entry 1 of the label range with the value, to 老客户：42. The fourth bar
  // has no label of its own and shows 43. In the stacked chart, 0.0056 must appear as the value
  // 0.56%, not as a share of its column, and zero keeps its label.
  const plots = [
    `<c:barChart><c:barDir val="bar"/><c:ser><c:tx>${chartCache('str', ['销售'])}</c:tx><c:dLbls>
      ${label(0, '<a:r><a:t>新客户</a:t></a:r>')}
      ${label(1, `${field('CELLRANGE')}<a:r><a:t>：</a:t></a:r>${field('VALUE')}`)}
      ${label(2, '<a:r><a:t>已移开</a:t></a:r>', moved)}<c:showVal val="1"/></c:dLbls>
      <c:cat>${chartCache('str', ['甲', '乙', '丙', '丁'])}</c:cat><c:val>${chartCache('num', [41, 42, 41, 43])}</c:val>
      <c:extLst><c:ext><c:datalabelsRange>${chartPoints(['', '老客户'])}</c:datalabelsRange></c:ext></c:extLst></c:ser></c:barChart>`,
    `<c:scatterChart><c:ser><c:dLbls><c:showVal val="1"/></c:dLbls><c:trendline/><c:xVal>${chartCache('num', [1, 2])}</c:xVal>
      <c:yVal>${chartCache('num', [61, 62])}</c:yVal></c:ser><c:axId val="1"/><c:axId val="2"/></c:scatterChart>
      <c:valAx><c:axId val="1"/><c:axPos val="b"/>${title}</c:valAx><c:valAx><c:axId val="2"/><c:axPos val="l"/></c:valAx>`,
    `<c:barChart><c:grouping val="percentStacked"/><c:ser><c:dLbls>${format}<c:showVal val="1"/></c:dLbls>
      <c:val>${chartCache('num', [0.0056, 0])}</c:val></c:ser></c:barChart>`,
  ];
  const drawn = await openCharts('标签.pptx', plots);
  const texts = ['新客户', '老客户：42', '已移开', '43', '61', '62', '0.56%', '0.00%'];
  await expect.poll(async () => Object.keys(await drawn())).toEqual(expect.arrayContaining(texts));
  // A trendline isn't drawn, so the reader has to be told.
  await files.preview.getByText('预览未显示趋势线').waitFor();
  const CHART_HEIGHT = 200;
  // The chart is 200 pixels high. A title below 195 would be cut off at the lower edge.
  await expect.poll(async () => (await drawn())['单价']!.y).toBeLessThan(CHART_HEIGHT - 5);
  // A quarter of the chart's width.
  await expect.poll(async () => (await drawn())['已移开']!.x - (await drawn())['新客户']!.x).toBe(250);
});

test("a chart's legend has the colours of its parts, and stands below the axis, which shows dates as such", async () => {
  const names = `<c:cat>${chartCache('str', ['甲', '乙'])}</c:cat>`;
  // Colours only the second slice, so it is the second entry of the legend that must have this
  // colour.
  const fill = '<c:spPr><a:solidFill><a:srgbClr val="12AB34"/></a:solidFill></c:spPr>';
  const title = '<c:title><c:tx><c:rich><a:p><a:r><a:t>季度</a:t></a:r></a:p></c:rich></c:tx></c:title>';
  const axes = `<c:catAx><c:axId val="1"/>${title}<c:crosses val="autoZero"/></c:catAx><c:valAx><c:axId val="2"/></c:valAx>`;
  // The column chart has a negative value and an axis that crosses at zero. The last chart stores
  // dates as day numbers: its axis starts at 46082, which is 2026-03-01, and has to show that date
  // instead of the number.
  const plots = [
    `<c:pieChart><c:ser><c:dPt><c:idx val="1"/>${fill}</c:dPt>${names}<c:val>${chartCache('num', [1, 2])}</c:val></c:ser></c:pieChart>`,
    `<c:barChart><c:barDir val="col"/><c:ser><c:tx>${chartCache('str', ['销售'])}</c:tx>${names}
      <c:val>${chartCache('num', [9, -4])}</c:val></c:ser><c:axId val="1"/><c:axId val="2"/></c:barChart>${axes}`,
    `<c:barChart><c:barDir val="bar"/><c:ser>${names}<c:val>${chartCache('num', [46_090, 46_110])}</c:val></c:ser></c:barChart>
      <c:valAx><c:scaling><c:min val="46082"/></c:scaling><c:numFmt formatCode="yyyy-mm-dd"/></c:valAx>`,
  ];
  const drawn = await openCharts('图例.pptx', plots, '<c:legend><c:legendPos val="b"/></c:legend>');
  const [ofPie, ofBars] = [0, 1].map((index) => stage().locator('.pptx-chart-custom-legend').nth(index));
  await expect.poll(() => ofPie!.locator('svg [fill]').nth(1).getAttribute('fill')).toMatch(/#12ab34/i);
  const legendTop = await ofBars!.evaluate((legend: HTMLElement) => legend.offsetTop);
  // Infinity stands for a text that isn't drawn yet, so the poll can't succeed before both are
  // there.
  const lowest = async () => Math.max((await drawn())['乙']?.y ?? Infinity, (await drawn())['季度']?.y ?? Infinity);
  await expect.poll(lowest).toBeLessThan(legendTop);
  expect(Object.keys(await drawn())).toContain('2026-03-01');
});

test('the number behind the longest bar is drawn whole', async () => {
  // 18 points, or 24 pixels, make the 15 characters of the number wide.
  const large = '<c:txPr><a:bodyPr/><a:p><a:pPr><a:defRPr sz="1800"/></a:pPr></a:p></c:txPr>';
  const label = `<c:dLbls><c:numFmt formatCode="#,##0" sourceLinked="0"/>${large}<c:showVal val="1"/></c:dLbls>`;
  const bars = `<c:barChart><c:barDir val="bar"/><c:ser>${label}<c:cat>${chartCache('str', ['甲'])}</c:cat>
    <c:val>${chartCache('num', [139_999_999_999])}</c:val></c:ser></c:barChart>`;
  const drawn = await openCharts('数值.pptx', [bars]);
  // The number moves with the end of its bar, which grows at first.
  let x = 0;
  // True once two successive polls find the same x. The bound of 500 rules out a missing text,
  // which counts as 0, and a bar that has hardly begun to grow.
  const hasArrived = async () => {
    const before = x;
    x = (await drawn())['139,999,999,999']?.x ?? 0;
    return x > 500 && x === before;
  };
  await expect.poll(hasArrived).toBe(true);
  // The chart is 1000 pixels wide, and the number at least 160.
  expect(x).toBeLessThan(840);
});

test("a chart's title that is longer than the chart continues on the next line, above the plot", async () => {
  // 44 characters of 20 points, about 27 pixels, need more than 1100 pixels, while the chart has
  // 1000.
  const text = '本年度上半年各地区销售额与去年同期相比的变化情况、主要原因以及下半年的计划（单位：万元）';
  const title = `<c:title><c:tx><c:rich><a:p><a:r><a:rPr sz="2000"/><a:t>${text}</a:t></a:r></a:p></c:rich></c:tx></c:title>`;
  const bars = `<c:barChart><c:barDir val="col"/><c:ser><c:cat>${chartCache('str', ['甲'])}</c:cat>
    <c:val>${chartCache('num', [83])}</c:val></c:ser></c:barChart>`;
  // The title takes the place of the legend argument.
  const drawn = await openCharts('标题.pptx', [bars], title);
  // The parts of the title in the order they were drawn, without the title as a whole. Joined,
  // they must give the full text, so the break may neither lose nor repeat a character.
  const lines = async () => Object.keys(await drawn()).filter((each) => each !== text && text.includes(each));
  await expect.poll(async () => (await lines()).join('')).toBe(text);
  const texts = await drawn();
  // For a value of 83 the axis ends at 100, its topmost number. It must stand below the second
  // line of the title, as y grows downwards.
  expect(texts['100']!.y).toBeGreaterThan(texts[(await lines())[1]!]!.y);
});

test("a pie's labels stand between its title and its legend, which shows all entries, and bars in the file's order", async () => {
  // The shares add up to 100, so each percentage equals its value, and a missing label is easy to
  // name.
  const shares = [35, 20, 15, 25, 5];
  const pie = (position: string, name: string) => `<c:pieChart><c:ser>
    <c:dLbls><c:dLblPos val="${position}"/><c:showPercent val="1"/></c:dLbls>
    <c:cat>${chartCache(
      'str',
      shares.map((share) => name + share),
    )}</c:cat><c:val>${chartCache('num', shares)}</c:val></c:ser></c:pieChart>`;
  const legend = () => stage().locator('.pptx-chart-custom-legend').first();

  const drawn = await openCharts('饼图.pptx', [pie('outEnd', '区')], '<c:legend><c:legendPos val="r"/></c:legend>');
  await expect
    .poll(async () => Object.keys(await drawn()))
    .toEqual(expect.arrayContaining(shares.map((one) => `${one}%`)));
  const places = Object.values(await drawn());
  // Labels outside the pie need room above and below it: the chart is 200 high, and 5 pixels stay
  // free at either edge.
  expect(Math.min(...places.map(({ y }) => y))).toBeGreaterThan(5);
  expect(Math.max(...places.map(({ y }) => y))).toBeLessThan(195);

  // Names of 36 characters and a number don't fit side by side five times, so the legend has to
  // wrap instead of growing wider than the chart.
  await openCharts(
    '图例换行.pptx',
    [pie('bestFit', '名称很长的销售区域'.repeat(4))],
    '<c:legend><c:legendPos val="b"/></c:legend>',
  );
  await expect.poll(() => legend().evaluate((box: HTMLElement) => box.offsetWidth)).toBeLessThanOrEqual(1000);

  const bars = (name: string, value: number) => `<c:ser><c:tx>${chartCache('str', [name])}</c:tx>
    <c:dLbls><c:showVal val="1"/></c:dLbls><c:val>${chartCache('num', [value])}</c:val></c:ser>`;
  const plot = `<c:barChart><c:barDir val="bar"/><c:grouping val="clustered"/>${bars('甲', 71)}${bars('乙', 72)}</c:barChart>`;
  const labels = await openCharts('条形.pptx', [plot]);
  // Horizontal bars start at the bottom, so the first series, 71, has the larger y. A renderer
  // that lists them from the top would give a negative difference.
  await expect.poll(async () => (await labels())['71']!.y - (await labels())['72']!.y).toBeGreaterThan(10);
});

test('a radar chart has room for its names where its author has placed it', async () => {
  // The plot starts at 0.1 and is 0.9 high, so it reaches the chart's lower edge. Of four names
  // the third, 秋, points straight down and needs room just there.
  const placed = Object.entries({ x: 0.2, y: 0.1, w: 0.6, h: 0.9 }).map(
    ([name, share]) => `<c:${name} val="${share}"/>`,
  );
  const radar = `<c:layout><c:manualLayout>${placed.join('')}</c:manualLayout></c:layout><c:radarChart><c:ser>
    <c:cat>${chartCache('str', ['春', '夏', '秋', '冬'])}</c:cat><c:val>${chartCache('num', [8, 3, 4, 2])}</c:val></c:ser></c:radarChart>`;
  const drawn = await openCharts('雷达.pptx', [radar]);
  const CHART_HEIGHT = 200;
  await expect.poll(async () => (await drawn())['秋']?.y).toBeLessThan(CHART_HEIGHT - 5);
});

/** Two points, measured on the axes with the given ids. */
const plotOf = (kind: string, name: string, values: number[], axes: [number, number]) =>
  `<c:${kind}><c:ser><c:tx>${chartCache('str', [name])}</c:tx><c:cat>${chartCache('str', ['甲', '乙'])}</c:cat>
    <c:dLbls><c:showVal val="1"/></c:dLbls><c:val>${chartCache('num', values)}</c:val></c:ser>
    ${axes.map((id) => `<c:axId val="${id}"/>`).join('')}</c:${kind}>`;

test("the titles of a chart's axes have room beside the numbers, also next to a legend", async () => {
  // -5400000 / 60000 is -90 degrees: the title runs upwards beside its axis.
  const title = (text: string) =>
    `<c:title><c:tx><c:rich><a:bodyPr rot="-5400000"/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></c:rich></c:tx></c:title>`;
  // Bars are measured on the left axis and the line on the right one, and each of these has a
  // title. The second category axis is deleted, but its id still links the line to its value axis.
  const plot = `${plotOf('barChart', '销售收入合计', [200, 300], [1, 2])}${plotOf('lineChart', '同比增长率', [7, 9], [3, 4])}
    <c:catAx><c:axId val="1"/></c:catAx><c:valAx><c:axId val="2"/><c:axPos val="l"/>${title('金额')}</c:valAx>
    <c:catAx><c:axId val="3"/><c:delete val="1"/></c:catAx><c:valAx><c:axId val="4"/><c:axPos val="r"/>${title('比例')}</c:valAx>`;
  // Puts the legend on the side of the title that is checked, where the two compete for space.
  for (const [side, axis] of [
    ['r', '比例'],
    ['l', '金额'],
  ] as const) {
    const drawn = await openCharts(`${axis}.pptx`, [plot], `<c:legend><c:legendPos val="${side}"/></c:legend>`);
    const legend = stage().locator('.pptx-chart-custom-legend').first();
    // From the middle of the title to the nearer edge of the legend, positive while they are
    // apart. NaN stands for a title that isn't drawn yet, and fails the comparison, so the poll
    // goes on.
    const distance = async () => {
      const middle = (await drawn())[axis]?.x ?? Number.NaN;
      const [start, end] = await legend.evaluate(({ offsetLeft, offsetWidth }: HTMLElement) => [
        offsetLeft,
        offsetLeft + offsetWidth,
      ]);
      return side === 'r' ? start! - middle : middle - end!;
    };
    // Half the height of the text.
    await expect.poll(distance).toBeGreaterThan(6);
  }

  // A level title needs its full width beside the axis. Four characters of 12 pixels make 48, and
  // the text ends at the recorded x, so a smaller x would cut off its start.
  const level = plot.replaceAll('rot="-5400000"', 'rot="0"').replace('金额', '销售金额');
  const drawn = await openCharts('横排.pptx', [level]);
  const FOUR_CHARACTERS = 48;
  // The text ends there.
  await expect.poll(async () => (await drawn())['销售金额']?.x).toBeGreaterThan(FOUR_CHARACTERS);
});

test('the axes of a chart show true numbers, and series of a removed axis are measured on the other', async () => {
  const axis = (kind: string, id: number, settings: string) =>
    `<c:${kind}><c:axId val="${id}"/>${settings}</c:${kind}>`;
  const removed = '<c:delete val="1"/>';
  // The comma after the last digit divides by a thousand, so 80000 is shown as 80千元.
  const format = '<c:numFmt formatCode="#,##0,&quot;千元&quot;" sourceLinked="0"/>';
  const total = `${plotOf('barChart', '线上', [61, 62], [1, 2])}${plotOf('lineChart', '合计', [61, 62], [1, 2])}
    ${axis('catAx', 1, '')}${axis('valAx', 2, '<c:numFmt formatCode="0&quot;个&quot;" sourceLinked="0"/>')}`;
  // In the first chart the bars name axes 3 and 4, which are removed, so 40001 has to stand level
  // with the line's 40000 on the remaining axis. In the second, bars and line both have 61 and 62
  // and are marked as stacked, each within its own kind.
  const plots = [
    // The bars, which the renderer draws first, belong to the removed axes.
    `${plotOf('barChart', '完成', [20_001, 40_001], [3, 4])}${plotOf('lineChart', '目标', [40_000, 80_000], [1, 2])}
      ${axis('catAx', 1, '')}${axis('valAx', 2, format)}${axis('valAx', 4, removed)}${axis('catAx', 3, removed)}`,
    // The line isn't stacked on the bars.
    total.replaceAll('<c:ser>', '<c:grouping val="stacked"/><c:ser>'),
  ];
  // Removes the first entry, that of the bars 完成, so only 目标 is left in the first legend.
  const removedEntry = '<c:legendEntry><c:idx val="0"/><c:delete val="1"/></c:legendEntry>';
  const drawn = await openCharts('坐标轴.pptx', plots, `<c:legend><c:legendPos val="b"/>${removedEntry}</c:legend>`);
  await expect
    .poll(async () => Object.keys(await drawn()))
    .toEqual(expect.arrayContaining(['甲', '80千元', '40001', '60个']));
  // Most of the plot's height, unless the axis has room for the sum of both.
  await expect.poll(async () => (await drawn())['0个']!.y - (await drawn())['60个']!.y).toBeGreaterThan(75);
  // Both labels are for about the same value.
  await expect.poll(async () => Math.abs((await drawn())['40001']!.y - (await drawn())['40000']!.y)).toBeLessThan(20);
  expect(await stage().locator('.pptx-chart-custom-legend').first().innerText()).toBe('目标');
});

test('a presentation makes no request, and keeps only its web links', async () => {
  const requests: string[] = [];
  // Names under `.invalid` never resolve, so the addresses can't reach a real server, and an
  // attempt is still seen here.
  page.on('request', (request) => void (request.url().includes('.invalid') && requests.push(request.url())));
  // Put into a CSS background as it stands, this value would load a picture. It is used for a
  // shape and for a table cell, which are drawn in different ways.
  const fill = 'fff url(https://fill.invalid/gradient)';
  // Tries a linked picture, an embedded one whose relationship leads to the web, two fills, and
  // links to a page and to a script.
  const shapes = [
    picture('r:link="linked"', [0, 0, 200, 200]),
    picture('r:embed="web"', [200, 0, 200, 200]),
    textShape('填充', [400, 0, 200, 200], { fill }),
    table([['单元格']], [600, 0, 200, 200]).replace(
      '<a:tcPr/>',
      `<a:tcPr><a:solidFill><a:srgbClr val="${fill}"/></a:solidFill></a:tcPr>`,
    ),
    textShape('官网', [0, 300, 200, 100], { link: 'web' }),
    textShape('脚本', [0, 500, 200, 100], { link: 'script' }),
  ];
  const relationships = [
    relationship('linked', 'image', 'https://picture.invalid/a.png'),
    relationship('web', 'hyperlink', 'https://site.invalid/'),
    relationship('script', 'hyperlink', 'javascript:alert(1)'),
  ];
  await files.open('外链.pptx', pptxOf([shapes.join('')], relationships.join('')));
  // The last shape's text in the thumbnail shows that the slide has been drawn there as well.
  await thumbnail(1).locator('..').getByText('脚本').waitFor();
  // The locator must match exactly one element, or the call fails, so this also proves that the
  // script link hasn't become an anchor.
  expect(await stage().locator('a').getAttribute('href')).toBe('https://site.invalid/');
  // Styles are loaded by the next frames.
  await page.screenshot();
  expect(requests).toEqual([]);
});

test('a damaged presentation is refused with a message', async () => {
  // A zip archive has its directory at the end. The first 500 bytes start like a real file, but
  // can't be opened.
  await files.open('损坏.pptx', deck(2).subarray(0, 500));
  await files.preview.getByRole('alert').getByText('文件可能已损坏或已加密').waitFor();
});

test('the presentation plug-in attaches a picked table cell to the conversation', async () => {
  // Replaces the stored choice of plug-ins, which takes effect with the reload.
  await page.evaluate(() => localStorage.setItem('zarn.dockPluginEnabled', '["pptx"]'));
  await page.reload();
  await page.getByTestId('file-card').first().click();
  const rows = [
    ['地区', '金额'],
    ['华东', '120'],
  ];
  await files.open('表格.pptx', pptxOf([textShape('销售', [80, 60, 1120, 120]) + table(rows, [80, 240, 800, 200])]));
  await page.getByRole('button', { name: '选取元素' }).click();
  // The text box, the table and its four cells make six.
  expect(await page.locator('[data-zarn-pptx-element]').count()).toBe(6);
  await stage().getByRole('button', { name: '华东' }).hover();
  await stage().getByRole('button', { name: '华东' }).click();
  // The overlay goes after a single pick, without a key or a second click.
  await page.locator('[data-pptx-element-overlay]').waitFor({ state: 'detached' });
  await page.getByTestId('chat-page').getByText('文档元素').waitFor();
});
