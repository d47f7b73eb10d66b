import { expect, test } from 'vitest';
import {
  a1ToRowColumn,
  buildPptElementRef,
  buildSheetCellRef,
  buildWordRangeRef,
  parseEditorElementRef,
} from './element-refs.ts';
import { textMatches } from './text-match.ts';

test.each([
  ['docv1:p:1A2B3C4D:', { kind: 'word-paragraph', docVersion: 1, paraId: '1A2B3C4D', textHash: '' }],
  ['docv007:p:00AA:1F', { kind: 'word-paragraph', docVersion: 7, paraId: '00AA', textHash: '1F' }],
  ['docv2:r:00AA::0:3', { kind: 'word-range', docVersion: 2, paraId: '00AA', textHash: '', start: 0, end: 3 }],
  ['docv2:o:1:4:ab', { kind: 'word-ordinal', docVersion: 2, page: 1, ordinal: 4, textHash: 'ab' }],
  ['docv3:s:Sheet1!b7', { kind: 'sheet-cell', docVersion: 3, sheet: 'Sheet1', a1: 'B7' }],
  ['docv4:ps:2:abc:r0c2', { kind: 'ppt-element', docVersion: 4, slide: 2, elementId: 'abc' }],
  ['docv4:ps:2:a:b', { kind: 'ppt-element', docVersion: 4, slide: 2, elementId: 'a:b' }],
])('parses %s', (ref, parsed) => expect(parseEditorElementRef(ref)).toStrictEqual(parsed));

test.each([
  'docv1:p:1A2B3C4D:123456789',
  'docv0:p:00AA:1f',
  'docv2:r:00AA:1f:5:5',
  'docv2:p:ab:cd:ef',
  'docv2:o:0:1:',
  'docv3:s:Sheet1!B07',
  'docv3:s:Sheet1!AAAA1',
  'docv4:ps:0:abc',
  'docv5:p3:Hello',
])('rejects %s', (ref) => expect(parseEditorElementRef(ref)).toBeUndefined());

test('reads back what the builders write', () => {
  const sheet = '销售! 100%21 `x` & (2)';
  expect(buildSheetCellRef(2, sheet, 'C3')).toMatch(/^[\p{L}\d:%!]+$/u);
  expect(parseEditorElementRef(buildSheetCellRef(2, sheet, 'C3'))).toMatchObject({ sheet, a1: 'C3' });
  expect(parseEditorElementRef(buildWordRangeRef(2, '0A', '你好', 1, 3))).toMatchObject({ start: 1, end: 3 });
  const cell = { row: 1, col: 2 };
  expect(parseEditorElementRef(buildPptElementRef(2, 3, 'e', cell))).toMatchObject({ slide: 3, elementId: 'e', cell });
});

test('converts A1 addresses', () => {
  expect(['aa10', 'A0', 'ABCD1'].map(a1ToRowColumn)).toEqual([{ row: 9, column: 26 }, undefined, undefined]);
});

test('compares texts without regard to the kind of white space', () => {
  expect([' 甲\r\n乙', undefined, '甲丙', ''].map((text) => textMatches('甲 乙', text))).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(textMatches('长'.repeat(5000), '长'.repeat(4000))).toBe(true);
});
