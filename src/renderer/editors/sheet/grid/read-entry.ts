import { DateSystem, getNumfmtParseValueFilter, numfmt } from '@univerjs/presets';
import { serialToUtcDate } from '#shared/workbook/dates';
import { formatAsTyped, toGridText } from './grid-text.ts';

/** As numbers, those of accounts and cards would lose their last digits. */
const ACCOUNT = /^\d{16,}$/;
/** More hours than a day has. */
const HOURS = /^(\d{3,4}|2[4-9]|[3-9]\d):([0-5]\d)(?::([0-5]\d))?$/;
const DATE = /^(?:(\d{4})年)?(\d{1,2})月(?:(\d{1,2})日)?/;
const PROBE = 1e8;
/** What stands before and after a number. */
const UNITS = /^[^\d(.-]+|[^\d).%]+$/g;

export interface EnteredCell {
  /** "" or "General" if it has none. */
  format: string;
  /** What the cell held before. */
  value?: unknown;
  dateSystem: DateSystem;
}

/** The cell's new value, and its format if that changes. Digits in a string stay a text. */
export interface Entry {
  v: string | number;
  pattern?: string;
}

const round = (value: number) => Number(value.toPrecision(15));

/**
 * Reads a text that is typed, pasted or written into a cell as other spreadsheet programs do: also a number that is
 * written as the cell's format shows it, such as "1,200元". Returns undefined if it says nothing but itself.
 */
export function readEntry(entered: string, { format, value, dateSystem }: EnteredCell): Entry | undefined {
  if (format === '@' || ACCOUNT.test(entered)) return { v: entered };
  const isFormatted = format !== '' && format !== 'General';
  const isDateCell = numfmt.isDateFormat(format);
  // In a cell that shows the day first, the first number is the day.
  const isDayFirst = isDateCell && /^(?:\[[^\]]*\])?d+[/-]m/i.test(format);
  const text = isDayFirst ? entered.trim() : toGridText(entered);
  const parse = (number: string) => {
    const { v, z = '' } = getNumfmtParseValueFilter(number, { dateSystem, locale: 'zh-CN' }) ?? {};
    return typeof v === 'number' ? { v: round(v), z: formatAsTyped(z, entered) } : undefined;
  };

  const [, hours, minutes, seconds = 0] = HOURS.exec(text) ?? [];
  if (hours) {
    const v = round((Number(hours) + Number(minutes) / 60 + Number(seconds) / 3600) / 24);
    return { v, pattern: isDateCell ? undefined : '[h]:mm:ss' };
  }
  const [date, year, month, day] = DATE.exec(text) ?? [];
  // "3月" alone is a heading.
  if (date && (year || day)) {
    // A cell that shows no year keeps its own.
    const isOldDate = typeof value === 'number' && isDateCell;
    const oldYear = isOldDate ? serialToUtcDate(value, dateSystem === DateSystem.Date1904).getUTCFullYear() : undefined;
    const parts = [year ?? oldYear, month, day ?? 1].filter(Boolean);
    const number = parse(parts.join('/') + text.slice(date.length));
    const pattern = `${year ? 'yyyy"年"' : ''}m"月"${day ? 'd"日"' : ''}`;
    return number && { v: number.v, pattern: isFormatted ? undefined : pattern };
  }
  const number = parse(text);
  if (!isFormatted) return number && { v: number.v, pattern: number.z };
  // Such a text has a meaning of its own, such as "5%" in a cell for amounts.
  if (number && kindOf(number.z) && kindOf(number.z) !== kindOf(format)) return { v: number.v, pattern: number.z };
  // With a condition, the unit tells how large the number is.
  if (isDateCell || /\[[<>=]/.test(format)) return number && { v: number.v };
  return readAmount(text, format, parse);
}

/** What a number says beyond its digits. Separators of thousands alone are nothing. */
function kindOf(pattern: string): string | undefined {
  const { type = '' } = pattern ? numfmt.getFormatInfo(pattern) : {};
  if (/^(?:date|time|percent|scientific)/.test(type)) return type.replace('datetime', 'date');
  // "[$¥-804]" is a sign, too.
  return /[$¥￥€£]/.exec(pattern.replaceAll('[$', ''))?.[0].replace('￥', '¥');
}

function readAmount(text: string, format: string, parse: (number: string) => Entry | undefined): Entry | undefined {
  const shown = showProbe(format);
  // Only the whole unit counts: "500元" is not 500 in units of "万元".
  const units = [...(shown.match(UNITS) ?? []), '¥', '￥'].map((unit) => unit.trim());
  const number = parse(text.replace(UNITS, (unit) => (units.includes(unit.trim()) ? '' : unit)));
  if (typeof number?.v !== 'number') return undefined;
  // Both 13 and 0.13 mean 13 %.
  if (numfmt.isPercentFormat(format) && !text.includes('%') && Math.abs(number.v) >= 1)
    return { v: round(number.v / 100) };
  // A format can show 123000 as "12.3万". Without the unit, a number means what it says.
  const hasUnit = /[^\d).%]$/.test(text);
  const scale = hasUnit ? PROBE / Number(parse(shown.replace(UNITS, ''))?.v ?? PROBE) : 1;
  return { v: number.v * scale };
}

/** Returns an empty text for a format that the grid doesn't understand. */
function showProbe(format: string): string {
  try {
    return numfmt.format(format, PROBE);
  } catch {
    return '';
  }
}
