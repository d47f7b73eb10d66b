// Logs use China Standard Time regardless of the local time zone. It has no daylight saving time.
const OFFSET_MS = 8 * 60 * 60 * 1000;

function shifted(time: Date): string {
  return new Date(time.getTime() + OFFSET_MS).toISOString();
}

/** "2024-03-07" */
export function logDayKey(time: Date): string {
  return shifted(time).slice(0, 10);
}

/** Returns the start of the day in epoch milliseconds, or undefined for an invalid key. */
export function logDayStartMs(key: string): number | undefined {
  const start = Date.parse(`${key}T00:00:00+08:00`);
  return !Number.isNaN(start) && logDayKey(new Date(start)) === key ? start : undefined;
}

/** "2024-03-07 00:00:00.000" */
export function formatLogTime(time = new Date()): string {
  return shifted(time).slice(0, 23).replace('T', ' ');
}

/** "20240307T000000" */
export function formatLogPipeTime(time = new Date()): string {
  return shifted(time).slice(0, 19).replaceAll(/[-:]/g, '');
}
