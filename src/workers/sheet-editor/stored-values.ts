import { ZarnError } from '#shared/lib/errors';
import { columnLabel } from '#shared/workbook/address';
import { SHEET_REFUSED } from '#shared/workbook/grid/protocol';
import { CELL_TYPE, type GridCell, type GridColor, valueOf } from '#shared/workbook/grid/records';
import type { CellValue } from '#shared/workbook/model';

/** Newer errors, such as "#SPILL!", need metadata in a file, so they are stored as texts. */
const ERROR_CODES = new Set('#NULL! #DIV/0! #VALUE! #REF! #NAME? #NUM! #N/A'.split(' '));

const MAX_TEXT_LENGTH = 32_767;

/** Spreadsheet programs take a file with a longer text for damaged. The row and column count from 0. */
export function refuseLongText(cell: GridCell, row: number, column: number): void {
  if (typeof cell.v !== 'string' || cell.v.length <= MAX_TEXT_LENGTH) return;
  const address = columnLabel(column + 1) + (row + 1);
  throw new ZarnError(`单元格 ${address} 的文字超过 ${MAX_TEXT_LENGTH} 个字符，请缩短后再保存`, SHEET_REFUSED);
}

/** The grid holds an error as its text. */
export function storedValue(cell: GridCell): CellValue | undefined {
  const value = valueOf(cell);
  if (typeof value === 'number' && !Number.isFinite(value)) return { error: '#NUM!' };
  return typeof value === 'string' && cell.t !== CELL_TYPE.forcedText && ERROR_CODES.has(value)
    ? { error: value }
    : value;
}

/** Returns "FF" and six hex digits, since spreadsheet programs take any other form for damage. */
export function toArgb(color: GridColor | null | undefined): string | undefined {
  const text = color?.rgb?.trim() ?? '';
  const channels = /^rgba?\(/i.test(text) ? text.match(/[\d.]+/g)?.map(Number) : undefined;
  if (channels?.[3] === 0) return undefined;
  const hex = channels
    ? channels
        .slice(0, 3)
        .map((channel) => Math.round(channel).toString(16).padStart(2, '0'))
        .join('')
    : text
        .replace('#', '')
        .replace(/^(.)(.)(.)$/, '$1$1$2$2$3$3')
        .slice(0, 6);
  return /^[\da-f]{6}$/i.test(hex) ? `FF${hex.toUpperCase()}` : undefined;
}
