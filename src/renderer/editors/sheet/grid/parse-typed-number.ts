import { DateSystem, getNumfmtParseValueFilter, numfmt } from '@univerjs/presets';
import { serialToUtcDate } from '#shared/workbook/dates';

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
  if (numfmt.isDateFormat(format)) {
    const number = parse(text);
    return number?.isDate ? { v: number.v } : undefined;
  }
  const shown = showProbe(format);
  if (!shown) return undefined;
  // Only the whole unit counts: "500元" is not 500 in units of "万元".
  const units = [...(shown.match(UNITS) ?? []), '¥', '￥'].map((unit) => unit.trim());
  const number = parse(text.replace(UNITS, (unit) => (units.includes(unit.trim()) ? '' : unit)));
  if (!number || number.isDate) return undefined;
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
