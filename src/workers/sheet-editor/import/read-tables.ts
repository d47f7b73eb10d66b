import { attributeOf, findElement, findElements } from '#shared/files/xml-text';
import { matchCellRange } from '#shared/workbook/address';
import { type Table, bracketed } from '#shared/workbook/grid/table-references';
import type { WorkbookPackage } from '../workbook-package.ts';

export function readTables(file: WorkbookPackage): Table[] {
  return Array.from(file.sheetTargets()).flatMap(([sheetName, sheet]) =>
    file.relationships(sheet.target).flatMap(({ type, target }): Table[] => {
      const xml = type.endsWith('/table') ? findElement(file.read(target) ?? '', 'table')?.xml : undefined;
      const range = matchCellRange(attributeOf(xml, 'ref') ?? '');
      if (!xml || !range) return [];
      const columns = Array.from(findElements(xml, 'tableColumn'), (column) => attributeOf(column.xml, 'name') ?? '');
      return [
        {
          name: attributeOf(xml, 'displayName') ?? '',
          sheetName,
          range,
          columns: columns.map(bracketed),
          headerRows: Number(attributeOf(xml, 'headerRowCount') ?? 1),
          totalRows: Number(attributeOf(xml, 'totalsRowCount') ?? 0),
        },
      ];
    }),
  );
}
