/*
 * Checks the path from parsed slides to the editor's deck: placement in groups, notes,
 * transitions, text defaults, backgrounds and units. Helpers of `deck.ts` and `css-units.ts` are
 * called directly, while element conversion is reached through `convertPptxJsonToSlides`. Input is
 * written by hand, and `toMatchObject` lets the freshly made ids go unchecked.
 */
import type { Fill } from 'pptxtojson';
import { expect, test } from 'vitest';
import { convertCssUnits, minFontSizeFromHtml } from './css-units.ts';
import { convertFillToBackground, convertPptxJsonToSlides, noteHtmlToText, transitionToTurningMode } from './deck.ts';
import type { ParsedElement, ParsedGroup, ParsedObject } from './parsed.ts';

/**
 * Has a place and a size but no content. The text test spreads it to get a valid frame.
 */
const chart = (id: string, order: number): ParsedObject => {
  return { type: 'object', kind: 'chart', id, order, left: 0, top: 0, width: 20, height: 10, rotate: 0 };
};

test('elements are sorted, scaled, and placed on the slide through a turned and flipped group', () => {
  const frame = { left: 100, top: 100, width: 100, height: 100, rotate: 90, isFlipH: true, isFlipV: false };
  const group: ParsedGroup = { type: 'group', id: '9', order: 1, ...frame, elements: [chart('3', 0)] };
  const deck = convertPptxJsonToSlides({
    size: { width: 500, height: 375 },
    slides: [{ elements: [chart('2', 5), group] }],
  });
  expect(deck).toMatchObject({ viewportRatio: 0.75, slides: [{ sourceId: 'slide-1' }] });
  // The member's centre is (-40, -45) from the group's centre. The flip makes that (40, -45), and
  // the quarter turn (45, 40). Around the centre (150, 150), less half the member's size, its
  // corner is (185, 185), which the factor 2 doubles to 370. The group's order 1 puts it before
  // the chart with order 5.
  expect(deck.slides[0]!.elements).toMatchObject([
    { sourceId: '3', left: 370, top: 370, width: 40, height: 20, rotate: 90, groupId: expect.any(String) },
    { sourceId: '2', left: 0, width: 40 },
  ]);
  expect(convertPptxJsonToSlides({ slides: [] }).viewportRatio).toBe(0.5625);
});

// `&amp;amp;` must be decoded once only. Wide spaces stay as an indent, but notes made of nothing
// else count as empty.
test.each([
  ['<p>a</p><p> b<br/>c </p>', 'a\nb\nc'],
  ['<ul><li><p style="x">a</p></li></ul><p></p><p></p><p></p><p>b</p>', '• a\n\nb'],
  ['<p>&lt;word&gt; &amp;amp;</p>', '<word> &amp;'],
  ['<p> </p>', ''],
  ['<p>\u3000\u3000甲 </p><p>\u3000</p>', '\u3000\u3000甲\n\u3000'],
  ['<p>\u3000</p>', ''],
])('the notes %s become plain text', (html, text) => {
  expect(noteHtmlToText(html)).toBe(text);
});

test.each([
  ['cut', null, 'no'],
  ['wipe', 'r', 'slideX'],
  ['cover', 'd', 'slideY'],
  ['push', 'lu', undefined],
  ['zoom', 'l', undefined],
])('the transition %s %s is %s', (type, direction, mode) => {
  expect(transitionToTurningMode({ type, direction, duration: 1 })).toBe(mode);
});

test("a text's colour and font are those of its first words, not of a blank line before them", () => {
  const line = (style: string, text: string) => `<p><span style="${style}">${text}</span></p>`;
  // The first paragraph holds only a space, so its black Arial must lose to the second one's
  // style.
  const content = line('color: #000000; font-family: Arial', ' ') + line('color: #ff0000; font-family: 宋体', '字');
  const box = { ...chart('2', 0), type: 'text', content } as unknown as ParsedElement;
  const [slide] = convertPptxJsonToSlides({ slides: [{ elements: [box] }] }).slides;
  expect(slide!.elements).toMatchObject([{ defaultColor: '#ff0000', defaultFontName: '宋体' }]);
});

test('a gradient keeps its outer colours, and needs two', () => {
  const gradient = (...colors: string[]): Fill => ({
    type: 'gradient',
    value: { path: 'circle', rot: 0, colors: colors.map((color) => ({ color, pos: '' })) },
  });
  // The middle colour is dropped, and so is the alpha of the last one.
  expect(convertFillToBackground(gradient('#000', '#888', '#ffffff80'))).toMatchObject({
    gradientType: 'radial',
    gradientColor: ['#000000', '#ffffff'],
  });
  expect(convertFillToBackground(gradient('#000'))).toBeUndefined();
});

test('point lengths are converted in styles but not in the text', () => {
  // 12.5 * 1000 / 960 is 13.0208, rounded to 13.02. The `width` stays in points because it is not
  // among the converted properties.
  const html = convertCssUnits('<p style="font-size : 12.5PT; width: 3pt">font-size: 9pt</p>', 1000 / 960);
  expect(html).toBe('<p style="font-size : 13.02px; width: 3pt">font-size: 9pt</p>');
  expect(minFontSizeFromHtml(html)).toBe(13.02);
});
