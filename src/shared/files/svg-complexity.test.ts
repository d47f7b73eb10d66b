import { expect, test } from 'vitest';
import { isSvgTooComplex } from './svg-complexity.ts';

/** Each level draws the one below ten times. */
function nested(levels: number, use = (id: string) => `<use href="#${id}"/>`): string {
  const groups = Array.from(
    { length: levels },
    (_, level) => `<g id="a${level + 1}">${use(`a${level}`).repeat(10)}</g>`,
  );
  return `<svg xmlns="http://www.w3.org/2000/svg"><!-- > --><rect id="a0" title="a > b"/>${groups.join('')}</svg>`;
}

test.each([
  ['without "use"', '<svg><rect/></svg>', false],
  ['a few thousand elements', nested(3), false],
  ['millions of elements', nested(7), true],
  ['with prefixes and escapes', nested(7, (id) => `<s:use\nxlink:href='&#35;${id}'></s:use>`), true],
  ['with entities of its own', nested(1, () => '<use href="&a;"/>'), true],
  ['a group that contains itself', '<svg><g id="a"><use href="#a"/></g></svg>', false],
])('%s: %#', (_, svg, expected) => expect(isSvgTooComplex(svg)).toBe(expected));
