import { expect, test, vi } from 'vitest';
import { fuzz } from '#shared/testing/fuzz';
import { mutatedBytes, mutatedPackage } from '#shared/testing/mutate';
import { chartOf, seriesOf, xlsxOf } from '#shared/workbook/testing/xlsx';
import { importXlsxToGridSheets } from './sheet-editor/import/import-workbook.ts';
import { parseSpreadsheetWorkbook } from './spreadsheet/parse-workbook.ts';

const workbook = xlsxOf(
  [
    {
      head: '<dimension ref="A1:C3"/><cols><col min="1" max="2" width="12" style="1"/></cols>',
      rows: [
        ['名', 1, '=SUM(B1:B2)'],
        ['<c s="1"><v>45000</v></c>', 2, '<c><f t="array" ref="C2:C3">B1:B2</f><v>1</v></c>'],
      ],
      tail: `<autoFilter ref="A1:C2"/><mergeCells><mergeCell ref="A4:B5"/></mergeCells>
<conditionalFormatting sqref="B1:B2"><cfRule type="top10" rank="1" priority="1" dxfId="0"/></conditionalFormatting>
<dataValidations><dataValidation type="list" sqref="A1:A2"><formula1>"a,b"</formula1></dataValidation></dataValidations>
<hyperlinks><hyperlink ref="A1" location="S1!B2"/></hyperlinks>`,
      comments: '<comments><commentList><comment ref="A1"><text><t>注</t></text></comment></commentList></comments>',
      charts: [chartOf('barChart', '图', seriesOf('S1!A1', 'S1!A1:A2', 'S1!B1:B2'))],
    },
  ],
  {
    styles: `<numFmts><numFmt numFmtId="164" formatCode="yyyy-mm-dd"/></numFmts><fonts><font><sz val="11"/></font></fonts>
<cellXfs><xf/><xf numFmtId="164" fontId="0"/></cellXfs><dxfs><dxf><font><color rgb="FFFF0000"/></font></dxf></dxfs>`,
  },
);

// The readers warn about every part that they skip.
vi.spyOn(console, 'warn').mockReturnValue();

const READERS = [
  ['preview', (bytes: Uint8Array) => parseSpreadsheetWorkbook(bytes.slice().buffer)],
  ['editor', importXlsxToGridSheets],
] as const;

for (const [name, read] of READERS) {
  test(`the ${name} reads the sample`, () => expect(read(workbook)).resolves.toBeDefined());
  // The worker reports any error as a damaged file, so these look for inputs that take too long.
  const options = { runs: 25, refuses: (error: unknown) => error instanceof Error };
  fuzz(`workbook parts in the ${name}`, mutatedPackage(workbook), read, options);
  fuzz(`workbook archives in the ${name}`, mutatedBytes(workbook), read, options);
}
