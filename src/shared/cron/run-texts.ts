import { START_ERRORS, friendlyModelError } from '../chat/model-errors.ts';
import { formatTime, twoDigits } from '../lib/format-time.ts';
import type { CronRun, CronRunStatus } from './cron.ts';

/** What a run's records show as its state. */
export type RunState = CronRunStatus | 'stopped';

const STATE_LABELS: Record<RunState, string> = {
  success: '成功',
  failed: '失败',
  stopped: '已停止',
  running: '执行中',
  pending: '等待中',
};

export function runStateOf({ status, isStopped }: Pick<CronRun, 'status' | 'isStopped'>): RunState {
  return isStopped ? 'stopped' : status;
}

export function runStatusLabel(state: RunState): string {
  return STATE_LABELS[state] ?? STATE_LABELS.pending;
}

/** The summary of a failed run may be a raw error. */
export function runSummaryOf({ status, summary = '' }: Pick<CronRun, 'status' | 'summary'>): string {
  const text = summary.trim();
  const isRawError = status === 'failed' && (text in START_ERRORS || /^[ -~]{1,200}$/.test(text));
  return isRawError ? friendlyModelError(text) : text;
}

export function clockText(hour: number | string, minute: number | string): string {
  return `${twoDigits(hour)}:${twoDigits(minute)}`;
}

export function formatRunClock(instant: number): string {
  return formatTime(instant);
}
