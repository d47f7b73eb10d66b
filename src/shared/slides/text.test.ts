/*
 * Checks that htmlToText breaks lines between paragraphs and list items, trims blanks and decodes
 * entities only once.
 */
import { expect, test } from 'vitest';
import { htmlToText } from './text.ts';

test.each([
  ['<p> a </p> <p>b<br/>c</p><p></p>', 'a\nb\nc'],
  ['<ul><li><p>a</p></li><li><p>b</p></li></ul><p>c</p>', 'a\nb\nc'],
  ['<p>&amp;lt;&nbsp;&#x4E2D;&#25991;</p>', '&lt; 中文'],
])('the plain text of %s', (html, text) => {
  expect(htmlToText(html)).toBe(text);
});
