import { attributeOf, childrenOf, contentOf, element, findElement, withAttributes } from '#shared/files/xml-text';
import { type CellRange, columnLabel, matchCellRange } from '#shared/workbook/address';
import type { KeptSheets, SheetCopy } from '#shared/workbook/grid/protocol';
import { shiftRange } from '#shared/workbook/grid/shift-range';
import type { WorkbookPackage } from './workbook-package.ts';

export interface SheetFilter {
  range: CellRange;
  xml: string;
}

/** Reads the filters of a sheet and its tables. The sheet's own one comes first. */
export function readFilters(
  file: WorkbookPackage,
  sheetPath: string,
  sheet = file.read(sheetPath) ?? '',
): SheetFilter[] {
  // The views that come after the sheet's own filter have filters, too.
  const own = findElement(sheet.slice(sheet.lastIndexOf('</sheetData>')), ['autoFilter', 'customSheetViews']);
  const tables = file.relationships(sheetPath).filter(({ type }) => type.endsWith('/table'));
  const found = [
    own?.name === 'autoFilter' ? own : undefined,
    ...tables.map(({ target }) => findElement(file.read(target) ?? '', 'autoFilter')),
  ];
  return found.flatMap((filter) => {
    const range = matchCellRange(attributeOf(filter?.xml, 'ref') ?? '');
    return filter && range ? { range, xml: filter.xml } : [];
  });
}

const columnsOf = ({ xml }: SheetFilter) => childrenOf(xml).filter(({ name }) => name === 'filterColumn');
/** Whether it can hide rows. Otherwise it only shows its buttons. */
export const isActive = (filter: SheetFilter) => columnsOf(filter).some(({ xml }) => contentOf(xml));
/** Filters by colour or icon refer to styles that an export doesn't have. */
const isPortable = ({ xml }: SheetFilter) => !/<(?:\w+:|colorFilter|iconFilter|extLst)/.test(xml);

export interface ExportedFilters {
  /** By the present name of the sheet. An export has no tables, and so one filter for each sheet. */
  kept: Map<string, SheetFilter>;
  /** Whether a filter is lost that can hide rows. */
  isLossy: boolean;
}

/** Finds the filters of the loaded file that an export can hold, at their present places. */
export function exportFilters(file: WorkbookPackage, sheets: KeptSheets, copies: SheetCopy[]): ExportedFilters {
  const result: ExportedFilters = { kept: new Map(), isLossy: false };
  const targets = file.sheetTargets();
  const places = Array.from(sheets, ([original, place]) => ({ original, ...place }));
  for (const { original, name, shifts } of [...places, ...copies]) {
    const sheet = targets.get(original);
    if (!sheet) continue;
    const filters = readFilters(file, sheet.target);
    const active = filters.filter(isActive);
    const chosen = active.length > 0 ? active.find(isPortable) : filters[0];
    const shifted = chosen && shiftFilter(chosen, shifts);
    if (shifted) result.kept.set(name, shifted);
    if (active.length > (shifted ? 1 : 0)) result.isLossy = true;
  }
  return result;
}

/** Returns undefined if the filter's first row, or the column that it goes by, was deleted or moved away. */
function shiftFilter(filter: SheetFilter, shifts: readonly string[]): SheetFilter | undefined {
  const range = shiftRange(filter.range, shifts);
  const header = { ...filter.range, bottom: filter.range.top };
  if (!range || shiftRange(header, shifts)?.top !== range.top) return undefined;
  const columns = columnsOf(filter).flatMap(({ xml }) => {
    const column = header.left + Number(attributeOf(xml, 'colId'));
    const place = shiftRange({ ...header, left: column, right: column }, shifts);
    return place ? withAttributes(xml, { colId: place.left - range.left }) : [];
  });
  const ref = `${columnLabel(range.left)}${range.top}:${columnLabel(range.right)}${range.bottom}`;
  const shifted = { range, xml: element('autoFilter', { ref }, columns.join('')) };
  return isActive(shifted) === isActive(filter) ? shifted : undefined;
}
