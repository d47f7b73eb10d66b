import { type CellAddress, isInsideSheet, matchCellAddress } from '#shared/workbook/address';
import type { PreviewWorkbook } from '#shared/workbook/preview-model';

export function parseA1Address(text: string): CellAddress | undefined {
  const address = text.includes('$') ? undefined : matchCellAddress(text.trim());
  return address && isInsideSheet(address) ? address : undefined;
}

/** Returns a workbook that shares everything but the changed path, or the same one if there is no such cell. */
export function setCellValueInWorkbook(
  workbook: PreviewWorkbook,
  sheetName: string,
  addressText: string,
  text: string,
): PreviewWorkbook {
  const address = parseA1Address(addressText);
  const sheet = workbook.sheets.find(({ name, isChart }) => name === sheetName && !isChart);
  if (!address || !sheet) return workbook;
  const row = sheet.rows.find(({ index }) => index === address.row);
  const cell = row?.cells.find(({ column }) => column === address.column);
  const next = { ...address, alignRight: false, styleId: 0, ...cell, text, number: undefined };
  const cells = replaceOrAppend(row?.cells ?? [], cell, next);
  const changed = {
    ...sheet,
    rowCount: Math.max(sheet.rowCount, address.row),
    columnCount: Math.max(sheet.columnCount, address.column),
    rows: replaceOrAppend(sheet.rows, row, { index: address.row, styleId: 0, ...row, cells }),
  };
  return { ...workbook, sheets: replaceOrAppend(workbook.sheets, sheet, changed) };
}

function replaceOrAppend<T>(items: T[], old: T | undefined, next: T): T[] {
  return old ? items.with(items.indexOf(old), next) : [...items, next];
}
