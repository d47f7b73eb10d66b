import type { TaskSchedule } from '#shared/cron/cron';
import { HOUR_MS } from '#shared/cron/cron-expression';

/** For a task that a test starts itself. An hourly one would also run on its own if the test passes a full hour. */
export const NOT_TODAY: TaskSchedule = {
  kind: 'interval',
  everyMs: HOUR_MS,
  weekdays: [(new Date().getDay() + 3) % 7],
};
