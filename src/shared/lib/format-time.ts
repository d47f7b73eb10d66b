export const twoDigits = (value: number | string) => String(value).padStart(2, '0');

/** Formats an instant in local time, as in "2026-12-27 16:05". */
export function formatTime(instant: Date | number): string {
  const time = new Date(instant);
  const day = [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('-');
  return `${day} ${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

/** The same with seconds, as in "2026-12-27 16:05:09", for files and other programs. */
export function formatTimestamp(instant: Date | number): string {
  return `${formatTime(instant)}:${twoDigits(new Date(instant).getSeconds())}`;
}
