import { expect, test } from 'vitest';
import { buildPresentationPageElements, type GroupTextEntry, type SlideNode } from './page-elements.ts';
import { extractFillColor, serializeElementSemantic, type XmlElement } from './semantic.ts';

const node = (id: string, nodeType: string, rest?: Partial<SlideNode>): SlideNode => ({
  id,
  name: id,
  nodeType,
  position: { x: 10.5, y: -2.5 },
  size: { w: 60, h: 20 },
  ...rest,
});
const elementsOf = (nodes: SlideNode[], groupTextEntries: GroupTextEntry[] = []) =>
  buildPresentationPageElements({ slideIndex: 0, slidePart: 'slide1.xml', nodes, groupTextEntries });

test('merged table cells span their grid, scaled into the frame', () => {
  const cell = (text: string, rest = {}) => ({ text, gridSpan: 1, rowSpan: 1, hMerge: false, vMerge: false, ...rest });
  const top = [cell('a', { gridSpan: 2, rowSpan: 2 }), cell('', { hMerge: true }), cell('b')];
  const bottom = [cell('', { gridSpan: 2, vMerge: true }), cell('', { hMerge: true, vMerge: true }), cell('c')];
  const rows = [top, bottom].map((cells) => ({ height: 5, cells }));
  const cells = elementsOf([node('t', 'table', { columns: [10, 10, 10], rows })]).slice(1);
  expect(
    cells.map(({ text, rowIndex, cellIndex, bounds }) => [text, rowIndex, cellIndex, ...Object.values(bounds)]),
  ).toEqual([
    ['a', 0, 0, 10.5, -2.5, 40, 20],
    ['b', 0, 2, 50.5, -2.5, 20, 10],
    ['c', 1, 2, 50.5, 7.5, 20, 10],
  ]);
  expect(elementsOf([node('t', 'table', { columns: [0, 0, 0], rows })])).toHaveLength(1);
});

test('a grouped text is stacked at the position of its group', () => {
  const bounds = { x: 0, y: 0, w: 1, h: 1 };
  const text = (group: string) => ({
    nodeId: 'x',
    nodePath: `slides/0/nodes/${group}/children/0/x`,
    text: '文',
    bounds,
  });
  const elements = elementsOf(
    [node('u', 'unknown'), node('g', 'group'), node('p', 'picture')],
    [text('g'), text('no')],
  );
  expect(elements.map(({ zIndex }) => zIndex)).toEqual([2, 1, 0]);
});

test('the description rounds the bounds and leaves out what is empty', () => {
  const description = serializeElementSemantic(elementsOf([node('p', 'picture')])[0]!, { fill: '', line: '无' });
  expect(JSON.parse(description)).toEqual({
    slide: { index: 0, part: 'slide1.xml' },
    node: { id: 'p', name: 'p', type: 'picture', bounds: { x: 11, y: -2, w: 60, h: 20 }, zIndex: 0, line: '无' },
  });
});

const xml = (localName: string, children: XmlElement[] = [], val?: string): XmlElement => ({
  localName,
  children: (name) => children.filter((child) => child.localName === name),
  allChildren: () => children,
  attr: () => val,
});
const solid = (kind: string, value: string) => xml('solidFill', [xml(kind, [], value)]);

test.each([
  [solid('srgbClr', 'ff8800'), '#FF8800'],
  [solid('schemeClr', 'accent1'), '主题色:accent1'],
  [solid('sysClr', 'window'), undefined],
  [xml('noFill'), '无'],
  [xml('ln', [solid('srgbClr', 'ff0000')]), '#FF0000'],
  [xml('outer', [xml('ln', [solid('srgbClr', 'ff0000')])]), undefined],
])('fill colour %#', (child, color) => {
  expect(extractFillColor(xml('spPr', [child]))).toBe(color);
});
