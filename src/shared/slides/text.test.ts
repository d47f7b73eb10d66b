import { expect, test } from 'vitest';
import { alignParagraphs, htmlToText } from './text.ts';

test.each([
  ['<p> a </p> <p>b<br/>c</p><p></p>', 'a\nb\nc'],
  ['<ul><li><p>a</p></li><li><p>b</p></li></ul><p>c</p>', 'a\nb\nc'],
  ['<p>&amp;lt;&nbsp;&#x4E2D;&#25991;</p>', '&lt; 中文'],
])('the plain text of %s', (html, text) => {
  expect(htmlToText(html)).toBe(text);
});

// "|" separates paragraphs and "/" the lines of one. In the result, "x:1" is the line x in the format of paragraph 1.
test.each([
  ['a|b|c', 'x|y', 'x:0 y:1'],
  ['a|b', 'x|y|z', 'x:0 y:1 z:1'],
  ['a|b|c', 'x|b|y', 'x:0 1 y:2'],
  ['a|b|c', 'a|x|b|c', '0 x:0 1 2'],
  ['a|b|c', 'x|y|b|z', 'x:0 y:0 1 z:2'],
  ['a|b|c', 'a|c', '0 2'],
  ['a/b|c', 'a|b|x', '0 x:1'],
  ['|a||b|', 'x||b', '0 x:1 2 3 4'],
  [' |a| ', ' |a|x| ', '0 1 x:1 2'],
  ['a|b', '', ':0'],
  ['', 'x', 'x:0'],
  ['a\tb|c', 'a    b|x', '0 x:1'],
  ['a|b', '\u3000a|b', '\u3000a:0 1'],
])('the paragraphs %j with the text %j become %s', (old, text, expected) => {
  const aligned = alignParagraphs(
    old.split('|').map((paragraph) => paragraph.split('/')),
    text.replaceAll('|', '\n'),
  );
  expect(aligned.map((entry) => ('kept' in entry ? entry.kept : `${entry.line}:${entry.template}`)).join(' ')).toBe(
    expected,
  );
});
