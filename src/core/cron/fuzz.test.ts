import { cronMatchesMinute, nextCronFireAt } from '#shared/cron/cron-expression';
import { fuzz } from '#shared/testing/fuzz';
import { mutatedText } from '#shared/testing/mutate';
import { cronExprToSchedule, parseCronExprToTaskSchedule, toGatewayFiveFieldCron } from './schedules.ts';

const NOW = Date.UTC(2026, 0, 1);

fuzz(
  'cron expressions',
  mutatedText('*/15 9-18 * * MON-FRI', '0 30 8 1,15 * ?', '0 0 9 24 12 ? 2027', '0 */2 * * 1,3', '30 8 29 2 *'),
  (expression) => {
    nextCronFireAt(expression, 'Europe/Berlin', NOW, 40);
    cronMatchesMinute(expression, NOW, 'Europe/Berlin');
    toGatewayFiveFieldCron(expression);
    cronExprToSchedule({ expression });
    parseCronExprToTaskSchedule({ expression });
  },
);
