/*
 * Checks on single text runs when `nameEasternFont` names the font for Chinese text.
 */
import { expect, test } from 'vitest';
import { nameEasternFont } from './eastern-font.ts';

const run = (fonts: string, text: string) => `<a:r><a:rPr>${fonts}</a:rPr><a:t>${text}</a:t></a:r>`;
const latin = (name: string) => `<a:latin typeface="${name}"/>`;
const eastern = (name: string) => `<a:ea typeface="${name}"/>`;

// A row with `undefined` expects its XML back unchanged, through the default of `shown`.
test.each([
  ['a Chinese font for Latin letters', run(latin('微软雅黑'), '标题'), run(latin('宋体'), '标题')],
  ['a Latin font', run(latin('Arial'), 'A 股'), run(latin('Arial') + eastern('宋体'), 'A 股')],
  ['a font for both', run(latin('黑体') + eastern('黑体'), '标题'), undefined],
  ['Latin text', run(latin('微软雅黑'), 'Title'), undefined],
])('%s', (_, xml, shown = xml) => {
  // "+mn-ea" refers to the theme's font, so it doesn't count as a named one.
  expect(nameEasternFont(xml, '宋体', [eastern('+mn-ea')])).toBe(shown);
  expect(nameEasternFont(xml, '宋体', [eastern('楷体')])).toBe(xml);
});
