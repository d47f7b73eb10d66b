import { DateSystem, getNumfmtParseValueFilter, numfmt } from '@univerjs/presets';
import { serialToUtcDate } from '#shared/workbook/dates';
import { formatAsTyped, toGridText } from './grid-text.ts';

const DATE = /^(?:(\d{4})年)?(\d{1,2})月(?:(\d{1,2})日)?/;
const PROBE = 1e8;
/** What stands before and after a number. */
const UNITS = /^[^\d(.-]+|[^\d).%]+$/g;

export interface TypedCell {
  format: string;
  /** What the cell held before. */
  value?: unknown;
  dateSystem: DateSystem;
}

/** Whether the grid reads the text, but not as other spreadsheet programs do. */
export function isMisread(typed: string, { format, value }: TypedCell): boolean {
  if (gridTextFor(typed, format) !== typed.trim()) return true;
  // The grid would replace the currency of the cell by the format of "2,500".
  if (hasFormat(format) && /^[+-]?\d[\d,]*,\d{3}(?:\.\d+)?$/.test(typed.trim())) return true;
  // It would keep a time that the cell doesn't show.
  return typeof value === 'number' && value % 1 !== 0 && numfmt.isDateFormat(format) && !/[hs]/i.test(format);
}

const hasFormat = (format: string) => format !== '' && format !== 'General';

/** In a cell that shows the day first, the first number is the day. */
const gridTextFor = (typed: string, format: string) =>
  numfmt.isDateFormat(format) && /^(?:\[[^\]]*\])?d+[/-]m/i.test(format) ? typed.trim() : toGridText(typed);

/**
 * Reads "2024年3月1日", and a number that is written as the cell's format shows it, such as "1,200元". The grid takes
 * both for texts. Returns the cell's new value, and its format if it had none.
 */
export function parseTypedNumber(typed: string, { format, value, dateSystem }: TypedCell) {
  const parse = (text: string) => {
    const { v, z = '' } = getNumfmtParseValueFilter(text, { dateSystem, locale: 'zh-CN' }) ?? {};
    return typeof v === 'number' ? { v: Number(v.toPrecision(15)), z, isDate: numfmt.isDateFormat(z) } : undefined;
  };
  const text = gridTextFor(typed, format);
  const isFormatted = hasFormat(format);
  const [date, year, month, day] = DATE.exec(text) ?? [];
  // "3月" alone is a heading.
  if (date && (year || day)) {
    // A cell that shows no year keeps its own.
    const isOldDate = typeof value === 'number' && numfmt.isDateFormat(format);
    const oldYear = isOldDate ? serialToUtcDate(value, dateSystem === DateSystem.Date1904).getUTCFullYear() : undefined;
    const parts = [year ?? oldYear, month, day ?? 1].filter(Boolean);
    const number = parse(parts.join('/') + text.slice(date.length));
    const pattern = `${year ? 'yyyy"年"' : ''}m"月"${day ? 'd"日"' : ''}`;
    return number && { v: number.v, pattern: isFormatted ? undefined : pattern };
  }
  if (!isFormatted) {
    const number = text === typed.trim() ? undefined : parse(text);
    return number && { v: number.v, pattern: formatAsTyped(number.z, typed) };
  }
  // With a condition, the unit tells how large the number is.
  if (/\[[<>=]/.test(format)) return undefined;
  if (numfmt.isDateFormat(format)) {
    const number = parse(text);
    return number?.isDate ? { v: number.v } : undefined;
  }
  const shown = showProbe(format);
  if (!shown) return undefined;
  // Only the whole unit counts: "500元" is not 500 in units of "万元".
  const units = [...(shown.match(UNITS) ?? []), '¥', '￥'].map((unit) => unit.trim());
  const number = parse(text.replace(UNITS, (unit) => (units.includes(unit.trim()) ? '' : unit)));
  if (!number) return undefined;
  // The grid gives the cell a date's format, but would take the month for the day.
  if (number.isDate)
    return text === typed.trim() ? undefined : { v: number.v, pattern: formatAsTyped(number.z, typed) };
  // A format can show 123000 as "12.3万". Without the unit, a number means what it says.
  const hasUnit = /[^\d).%]$/.test(text);
  const scale = hasUnit ? PROBE / (parse(shown.replace(UNITS, ''))?.v ?? PROBE) : 1;
  return { v: number.v * scale };
}

/** Returns undefined for a format that the grid doesn't understand. */
function showProbe(format: string): string | undefined {
  try {
    return numfmt.format(format, PROBE);
  } catch {
    return undefined;
  }
}
