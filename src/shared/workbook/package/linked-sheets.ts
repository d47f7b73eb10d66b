import { type OfficeArchive, readArchiveText } from '../../files/office-archive.ts';
import { attributeOf, contentOf, findElements } from '../../files/xml-text.ts';
import type { LinkedSheet } from '../model.ts';
import { extentOf, readRows } from './cells.ts';

/** Reads the copies of cells in other workbooks. `links` are the parts that hold them, in the order of their numbers. */
export function readLinkedSheets(archive: OfficeArchive, links: string[]): LinkedSheet[] {
  return links.flatMap((path, link) => {
    const xml = readArchiveText(archive, path) ?? '';
    const names = Array.from(findElements(xml, 'sheetName'), (sheet) => attributeOf(sheet.xml, 'val') ?? '');
    return Array.from(findElements(xml, 'sheetData')).flatMap((sheet): LinkedSheet[] => {
      const name = names[Number(attributeOf(sheet.xml, 'sheetId'))] ?? '';
      const cells = contentOf(sheet.xml).replace(/<cell(?=[\s/>])/g, '<c');
      const rows = readRows(cells, name, { texts: [], formats: [], date1904: false, needsCalculation: false });
      if (rows.length === 0) return [];
      return [{ book: link + 1, name, rows: new Map(rows.map((row) => [row.index, row])), ...extentOf(rows) }];
    });
  });
}
