import { formatTime, twoDigits } from '../lib/format-time.ts';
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

export function clockText(hour: number | string, minute: number | string): string {
  return `${twoDigits(hour)}:${twoDigits(minute)}`;
}

export function formatRunClock(instant: number): string {
  return formatTime(instant);
}
