import type { CronRunStatus } from './cron.ts';

const STATUS_LABELS: Record<CronRunStatus, string> = {
  success: '成功',
  failed: '失败',
  running: '执行中',
  pending: '等待中',
};

export function runStatusLabel(status: CronRunStatus): string {
  return STATUS_LABELS[status] ?? STATUS_LABELS.pending;
}

export function twoDigits(value: number | string): string {
  return String(value).padStart(2, '0');
}

export function clockText(hour: number | string, minute: number | string): string {
  return `${twoDigits(hour)}:${twoDigits(minute)}`;
}

/** For example "06-15 09:05", in local time. */
export function formatRunClock(instant: number): string {
  const date = new Date(instant);
  return `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())} ${clockText(date.getHours(), date.getMinutes())}`;
}
