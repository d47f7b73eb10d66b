/*
 * Runs isSvgTooComplex on generated SVGs on both sides of its limits. The cases cover nested "use"
 * elements, costly or animated filters, and filters within each other.
 */
import { expect, test } from 'vitest';
import { isSvgTooComplex } from './svg-complexity.ts';

/** Each level draws the one below ten times. */
function nested(levels: number, use = (id: string) => `<use href="#${id}"/>`): string {
  // With the "use" elements counted too, the groups cost 21, 221, 2221 and so on, so three levels
  // stay far below 100,000 and seven exceed it.
  const groups = Array.from(
    { length: levels },
    (_, level) => `<g id="a${level + 1}">${use(`a${level}`).repeat(10)}</g>`,
  );
  // The ">" in the comment and in the title must not upset the search for tags.
  return `<svg xmlns="http://www.w3.org/2000/svg"><!-- > --><rect id="a0" title="a > b"/>${groups.join('')}</svg>`;
}

const filtered = (count: number, steps: string) =>
  `<svg><filter id="f">${steps}</filter>${'<rect filter="url(#f)"/>'.repeat(count)}</svg>`;
/**
 * Costs 704: 500 for the blur, 50 for each of the other four steps, and 2 ** 2 for the two merge
 * nodes. A hundred make about 70,400, below the usual limit, but fifty exceed the 20,000 for
 * animated files.
 */
const SHADOW = '<feGaussianBlur/><feOffset/><feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge>';

test.each([
  ['without "use"', '<svg><rect/></svg>', false],
  ['a few thousand elements', nested(3), false],
  ['millions of elements', nested(7), true],
  ['with prefixes and escapes', nested(7, (id) => `<s:use\nxlink:href='&#35;${id}'></s:use>`), true],
  ['with entities of its own', nested(1, () => '<use href="&a;"/>'), true],
  ['a group that contains itself', '<svg><g id="a"><use href="#a"/></g></svg>', false],
  ['a hundred shadows', filtered(100, SHADOW), false],
  ['many blurs in a row', filtered(6, '<feGaussianBlur/>'.repeat(40)), true],
  ['a dozen animated shadows', filtered(12, SHADOW).replace('</svg>', '<animate/></svg>'), false],
  ['many animated shadows', filtered(50, SHADOW).replace('</svg>', '<animate/></svg>'), true],
  ['a slow filter', filtered(15, '<feMorphology radius="100"/>'), true],
  [
    'a filter that computes its steps again and again',
    filtered(1, '<feComposite in="a" in2="a" result="a"/>'.repeat(24)),
    true,
  ],
  [
    'a filter in a style sheet',
    filtered(0, '<feMorphology/>').replace(
      '</svg>',
      `<style>g .a{filter:url(#f)}</style>${'<g class="a"/>'.repeat(15)}</svg>`,
    ),
    true,
  ],
  ['filters in a style', `<svg>${`<g style="filter:${'blur(9px) '.repeat(50)}"/>`.repeat(5)}</svg>`, true],
  ['filters around filters', `<svg>${'<g style="filter:blur(90px)">'.repeat(6)}${'</g>'.repeat(6)}</svg>`, true],
  [
    'a shadow around shadows',
    `<svg><g style="filter:blur(9px)">${'<g style="filter:blur(9px)"/>'.repeat(9)}</g></svg>`,
    false,
  ],
])('%s: %#', (_, svg, expected) => expect(isSvgTooComplex(svg)).toBe(expected));
