import { LITERAL } from './formulas/shift-formula.ts';

const MS_PER_DAY = 86_400_000;
/** The serial number of 1970-01-01 in each date system. */
const EXCEL_EPOCH_OFFSET_DAYS = 25_569;
const EXCEL_1904_EPOCH_OFFSET_DAYS = 24_107;

const epochOffset = (date1904: boolean) => (date1904 ? EXCEL_1904_EPOCH_OFFSET_DAYS : EXCEL_EPOCH_OFFSET_DAYS);

/** Takes a UTC time in milliseconds. */
export function utcToSerial(time: number, date1904: boolean): number {
  return time / MS_PER_DAY + epochOffset(date1904);
}

/** Returns the date whose UTC day and time are those of the serial number. */
export function serialToUtcDate(serial: number, date1904: boolean): Date {
  return new Date(Math.round((serial - epochOffset(date1904)) * MS_PER_DAY));
}

const DATE_OF_TODAY = /\b(?:TODAY|NOW)\(/i;
const WORD = new RegExp(String.raw`${LITERAL}|[\p{L}_][\p{L}\p{M}\d_.]*(?![\p{L}\p{M}\d_.!])`, 'gu');

/**
 * Returns what tells whether a formula's stored result holds only for the day on which the file was saved. A name in it can
 * stand for that day, too.
 */
export function findDatesOfToday(names: { name: string; formula: string }[]): (formula: string) => boolean {
  const found = new Set<string>();
  const isForToday = (formula: string) =>
    DATE_OF_TODAY.test(formula) ||
    (found.size > 0 && (formula.match(WORD)?.some((word) => found.has(word.toLowerCase())) ?? false));
  let count: number;
  do {
    count = found.size;
    for (const { name, formula } of names) if (isForToday(formula)) found.add(name.toLowerCase());
  } while (found.size > count);
  return isForToday;
}
