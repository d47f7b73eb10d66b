import type { CronTask, TaskSchedule } from '#shared/cron/cron';
import { ONCE_SCHEDULE_PAST_CODE, ONCE_SCHEDULE_PAST_MESSAGE, fixedDateExpression } from '#shared/cron/write-cron';
import { errorCode, errorMessage } from '#shared/lib/errors';
import {
  type Flavour,
  type ScheduleForm,
  buildSchedule,
  isShownByForm,
  validateIntervalValue,
} from './schedule-form.ts';

/** Returns the message for a schedule that would not fire as the form says. */
export function scheduleProblem(form: ScheduleForm, flavour: Flavour, now = Date.now()): string | undefined {
  if (form.kind === 'interval') {
    const { value, unit, windowStart, windowEnd } = form;
    const isReversed = flavour === 'cloud' && windowStart && windowEnd && windowEnd <= windowStart;
    return validateIntervalValue(value, unit) ?? (isReversed ? '结束时间须晚于开始时间' : undefined);
  }
  const schedule = buildSchedule(form, flavour);
  return schedule?.kind === 'once' ? validateOnceSchedulePast(schedule.runAt, flavour, now) : undefined;
}

function validateOnceSchedulePast(runAt: number, flavour: Flavour, now: number): string | undefined {
  if (runAt <= now) return ONCE_SCHEDULE_PAST_MESSAGE;
  try {
    if (flavour === 'local') fixedDateExpression(runAt, now);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}

/** Whether the task's only run is due. After it, the task is gone, and with it what was changed meanwhile. */
export function isOnlyRunDue({ enabled, schedule }: Pick<CronTask, 'enabled' | 'schedule'>): boolean {
  return enabled && schedule.kind === 'once' && schedule.runAt <= Date.now();
}

export function isOnceSchedulePastError(error: unknown): boolean {
  return errorCode(error) === ONCE_SCHEDULE_PAST_CODE;
}

/** Says what the form still lacks. */
export function missingInput(form: ScheduleForm): string | undefined {
  if ('weekdays' in form && form.weekdays?.length === 0) return '请至少选择一天';
  if (form.kind === 'once') return buildSchedule(form) ? undefined : '请选择日期';
  if (form.kind !== 'interval') return undefined;
  if (!(form.value >= 1)) return '间隔时间至少为 1';
  if (!Number.isInteger(form.value)) return '间隔时间须为整数';
  return !form.windowStart === !form.windowEnd ? undefined : '请同时选择开始时间和结束时间';
}

/** Returns undefined for a cloud task's schedule that has a form which can't be written back. */
export function writableSchedule({ schedule }: Pick<CronTask, 'schedule'>): TaskSchedule | undefined {
  const isWritable = schedule.kind === 'cron' ? schedule.expr.trim() : isShownByForm(schedule, 'cloud');
  return isWritable ? schedule : undefined;
}
