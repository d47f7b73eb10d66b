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

/** Formats the day as a person would say it: 今天, 昨天 or the date, with the year only if it isn't the present one. */
export function formatDay(instant: number, now = Date.now()): string {
  const [date, today] = [new Date(instant), new Date(now)];
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (date.toDateString() === today.toDateString()) return '今天';
  if (date.toDateString() === yesterday.toDateString()) return '昨天';
  const year = date.getFullYear() === today.getFullYear() ? '' : `${date.getFullYear()}年`;
  return `${year}${date.getMonth() + 1}月${date.getDate()}日`;
}
