/*
 * Checks that symbolText converts codes with and without the private-use offset, ignores the case
 * of the font name and keeps other text.
 */
import { expect, test } from 'vitest';
import { symbolText } from './symbol-fonts.ts';

test.each([
  ['Symbol', '\uf0b7 \uf061', '• α'],
  ['Wingdings', '\uf0a7§\uf0fe', '▪▪☑'],
  ['Wingdings', '\uf0d8 中文', '➢ 中文'],
  ['wingdings 3', '}', '▶'],
])('%s shows %j as %j', (font, text, shown) => {
  expect(symbolText(text, font)).toBe(shown);
});
