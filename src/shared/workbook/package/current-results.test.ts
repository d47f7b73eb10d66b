import { strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { openOfficeArchive } from '../../files/office-archive.ts';
import { xlsxOf } from '../testing/xlsx.ts';
import { markResults } from './current-results.ts';
import { loadWorkbook } from './load-workbook.ts';

const SHEET = 'xl/worksheets/sheet0.xml';

test('marked results are used until a script changes the file, even if it copies the mark along', () => {
  const fileOf = (result: number) =>
    xlsxOf([{ rows: [[`<c><f>1+1</f><v>${result}</v></c>`]] }], {
      head: '<calcPr fullCalcOnLoad="1"/>',
      parts: { 'docProps/app.xml': '<Properties/>' },
    });
  const resultIn = (bytes: Uint8Array) =>
    loadWorkbook(openOfficeArchive(bytes)).worksheets[0]!.rows.get(1)!.cells[0]!.value;
  expect(resultIn(fileOf(5))).toBeUndefined();
  const marked = markResults(markResults(fileOf(5)));
  expect(resultIn(marked)).toBe(5);
  const changed = { ...unzipSync(marked), [SHEET]: unzipSync(fileOf(6))[SHEET]! };
  expect(resultIn(zipSync(changed))).toBeUndefined();
});

test('a file whose properties are in another encoding is left as it is', () => {
  const properties = new Uint8Array([0xff, 0xfe, ...strToU8('<\0P\0/\0>\0')]);
  const file = xlsxOf([{ rows: [[1]] }], { parts: { 'docProps/app.xml': properties } });
  expect(markResults(file)).toBe(file);
});
