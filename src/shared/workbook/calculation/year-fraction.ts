const MS_PER_DAY = 86_400_000;
const isLeap = (year: number) => new Date(Date.UTC(year, 1, 29)).getUTCMonth() === 1;
const placeInYear = (date: Date) => date.getUTCMonth() * 31 + date.getUTCDate();

/** Returns the time between two dates in years of their actual length, as `YEARFRAC(A1,B1,1)` does in office programs. */
export function actualYears(start: Date, end: Date): number {
  const [first, last] = [start.getUTCFullYear(), end.getUTCFullYear()];
  const isWithinYear = first === last || (first + 1 === last && placeInYear(start) >= placeInYear(end));
  const hasLeapDay = (year: number) =>
    isLeap(year) && (first === last || (Date.UTC(year, 1, 29) >= +start && Date.UTC(year, 1, 29) <= +end));
  const length = isWithinYear
    ? 365 + Number(hasLeapDay(first) || hasLeapDay(last))
    : (Date.UTC(last + 1, 0) - Date.UTC(first, 0)) / MS_PER_DAY / (last + 1 - first);
  return (+end - +start) / MS_PER_DAY / length;
}
