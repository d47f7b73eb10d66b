import { DateSystem, getNumfmtParseValueFilter, numfmt } from '@univerjs/presets';
import { serialToUtcDate } from '#shared/workbook/dates';

const DATE = /^(?:(\d{4})年)?(\d{1,2})月(?:(\d{1,2})日)?/;
const PROBE = 1e8;

export interface TypedCell {
  format: string;
  /** What the cell held before. */
  value?: unknown;
  dateSystem: DateSystem;
}

/**
 * Reads "2024年3月1日", and a number that is written as the cell's format shows it, such as "1,200元". The grid takes
 * both for texts. Returns the cell's new value, and its format if it had none.
 */
export function parseTypedNumber(typed: string, { format, value, dateSystem }: TypedCell) {
  const parse = (text: string) => {
    const { v, z = '' } = getNumfmtParseValueFilter(text, { dateSystem }) ?? {};
    return typeof v === 'number' ? { v: Number(v.toPrecision(15)), isDate: numfmt.isDateFormat(z) } : undefined;
  };
  const text = typed.trim();
  const hasFormat = format !== '' && format !== 'General';
  const [date, year, month, day] = DATE.exec(text) ?? [];
  // "3月" alone is a heading.
  if (date && (year || day)) {
    // A cell that shows no year keeps its own.
    const isOldDate = typeof value === 'number' && numfmt.isDateFormat(format);
    const oldYear = isOldDate ? serialToUtcDate(value, dateSystem === DateSystem.Date1904).getUTCFullYear() : undefined;
    const parts = [year ?? oldYear, month, day ?? 1].filter(Boolean);
    const number = parse(parts.join('/') + text.slice(date.length));
    const pattern = `${year ? 'yyyy"年"' : ''}m"月"${day ? 'd"日"' : ''}`;
    return number && { v: number.v, pattern: hasFormat ? undefined : pattern };
  }
  // With a condition, the unit tells how large the number is.
  if (!hasFormat || /\[[<>=]/.test(format)) return undefined;
  const withoutUnits = (shown: string) =>
    shown.replace(/^[^\d(.-]+|[^\d).%]+$/g, (unit) => (format.includes(unit.trim()) || /[¥￥]/.test(unit) ? '' : unit));
  const number = parse(withoutUnits(text));
  const isDate = numfmt.isDateFormat(format);
  if (!number || number.isDate !== isDate) return undefined;
  if (isDate) return { v: number.v };
  // A format can show 123000 as "12.3万".
  const scale = PROBE / (parse(withoutUnits(numfmt.format(format, PROBE)))?.v ?? PROBE);
  return { v: number.v * scale };
}
