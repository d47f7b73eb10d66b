import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { repairPptxContentTypes } from './content-types.ts';
import { extractNoWrapSlideTexts } from './no-wrap-texts.ts';
import {
  extractPptxNodeRects,
  extractPptxShapeColors,
  extractPptxShapeName,
  findSmallestContainingNode,
} from './shapes.ts';
import zipReader from './zip-reader.ts';

const archiveOf = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)]))).slice().buffer;

test('content types of missing parts are removed, in both spellings', async () => {
  const kept = '<Override PartName="/a.xml"/><Override ContentType="x"/>';
  const list = `${kept}<Override PartName="/b.xml"/><Override PartName="/c.xml"></Override>`;
  const repaired = (await repairPptxContentTypes(archiveOf({ '[Content_Types].xml': list, 'a.xml': '' })))!;
  expect(repaired.removed).toEqual(['b.xml', 'c.xml']);
  expect(strFromU8(unzipSync(new Uint8Array(repaired.buffer))['[Content_Types].xml']!)).toBe(kept);
  expect(await repairPptxContentTypes(repaired.buffer)).toBeUndefined();
});

test('single-line texts are joined and decoded', () => {
  const slide = `<p:spTree><p:sp><a:t>wraps</a:t></p:sp>
    <p:sp><a:bodyPr wrap="none"/><a:t> R&amp;</a:t><a:t>D</a:t><a:t>&#x90E8;&#38376; </a:t></p:sp></p:spTree>`;
  expect(extractNoWrapSlideTexts(slide)).toEqual(['R&D部门']);
});

test('a part is read as text or bytes, unless its size is not what the archive declares', async () => {
  const archive = archiveOf({ 'ppt/幻灯片.xml': '季度'.repeat(50) });
  const part = async () => (await zipReader.loadAsync(archive)).files['ppt/幻灯片.xml']!;
  expect(await (await part()).async('string')).toBe('季度'.repeat(50));
  expect((await (await part()).async('uint8array')).length).toBe(300);

  const view = new DataView(archive);
  const declaredSize = view.getUint32(archive.byteLength - 6, true) + 24;
  for (const size of [299, 301]) {
    view.setUint32(declaredSize, size, true);
    await expect((await part()).async('string')).rejects.toThrow('declares');
  }
});

test('the smallest shape under a point wins, then the earlier one', () => {
  const node = (w: number, h: number) => ({ offset: { x: 0, y: 0 }, extent: { w, h } });
  const rects = extractPptxNodeRects([null, node(0, 5), node(100, 100), node(10, 20), node(20, 10)], 'slide');
  const hits = [10, 50, 101].map((at) => findSmallestContainingNode(rects, at, at)?.index);
  expect(hits).toEqual([3, 2, undefined]);
});

test("a shape's name and colours are read from its source", () => {
  const fill = (name: string, val: string) => ({ 'a:solidFill': { [name]: { attrs: { val } } } });
  const source = {
    'p:nvPicPr': { 'p:cNvPr': { attrs: { name: ' 标志 ' } } },
    'p:spPr': { 'a:noFill': {}, ...fill('a:srgbClr', '000000'), 'a:ln': fill('a:schemeClr', 'accent2') },
    'p:txBody': { 'a:p': [{}, { 'a:r': { 'a:rPr': fill('a:srgbClr', '1f2329') } }] },
  };
  expect(extractPptxShapeName(source)).toBe('标志');
  expect(extractPptxShapeColors(source)).toEqual({ fill: '无', line: '主题色:accent2', font: '#1F2329' });
});
