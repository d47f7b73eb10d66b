import { expect, test } from 'vitest';
import { resolveShapeGuides } from './shape-guides.ts';

test('the outline of a free shape gets the results of its formulas', () => {
  const guide = (name: string, formula: string) => `<a:gd name="${name}" fmla="${formula}"/>`;
  const guides = [
    guide('x1', '*/ ss adj 100000'),
    guide('x2', '+- r 0 x1'),
    guide('x3', '?: adj x2 0'),
    guide('y', 'pin 0 h 50'),
    guide('turn', 'at2 1 1'),
    guide('side', 'cos 100 3600000'),
  ];
  const shape = (path: string) =>
    `<a:xfrm><a:off x="1" y="1"/><a:ext cx="400" cy="200"/></a:xfrm><a:custGeom><a:avLst>${guide('adj', 'val 25000')}</a:avLst>
    <a:gdLst>${guides.join('')}</a:gdLst><a:pathLst>${path}</a:pathLst></a:custGeom>`;
  const path = `<a:path><a:pt x="x3" y="vc"/><a:pt x="7" y="y"/><a:arcTo wR="wd4" hR="side" stAng="3cd4" swAng="turn"/></a:path>`;
  const drawn = /<a:path .*<\/a:path>/.exec(resolveShapeGuides(shape(path)))?.[0];
  expect(drawn?.replace(/\d+\.\d+/g, (value) => String(Math.round(Number(value))))).toBe(
    '<a:path w="400" h="200"><a:pt x="350" y="100"/><a:pt x="7" y="50"/><a:arcTo wR="100" hR="50" stAng="16200000" swAng="2700000"/></a:path>',
  );
  const plain = shape('<a:path w="9" h="9"><a:pt x="1" y="2"/></a:path>');
  expect(resolveShapeGuides(plain)).toBe(plain);
});
