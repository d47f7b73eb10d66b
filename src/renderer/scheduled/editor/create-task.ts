import type { CronTask, CronTaskInput } from '#shared/cron/cron';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { errorCode } from '#shared/lib/errors';
import type { zarn } from '../../bridge/zarn.ts';

const MAY_EXIST = '没有收到回应，任务可能已经创建，请先查看列表再重试';
const LOST_RESPONSE_CODES = ['FRAMEWORK_RPC_TIMEOUT', 'FRAMEWORK_CRON_QUERY_TIMEOUT', 'FRAMEWORK_DISCONNECTED'];

/**
 * Returns the function with which a dialog creates its task. A request that fails may still have created the task, so a
 * retry must not create a second one: both would run.
 *
 * @param listed The tasks that existed before, if they are known.
 */
export function taskCreator(cron: Pick<typeof zarn.cron, 'list' | 'create' | 'update'>, listed?: readonly CronTask[]) {
  const knownIds = new Set(listed?.map(({ id }) => id));
  let unconfirmed: CronTaskInput | undefined;

  async function findUnconfirmed(): Promise<CronTask | undefined> {
    if (!listed || !unconfirmed) return undefined;
    const { name, prompt, scope } = unconfirmed;
    const tasks = await cron.list(scope);
    return tasks.find(
      (task) => !knownIds.has(task.id) && task.prompt === prompt && stripCronScheduleNameSuffix(task.name) === name,
    );
  }

  return async (task: CronTaskInput): Promise<CronTask> => {
    const earlier = await findUnconfirmed();
    // The user may have changed the form since.
    if (earlier) {
      const { name, prompt, schedule, scope } = task;
      return cron.update(earlier.id, { name, prompt, schedule }, scope);
    }
    try {
      return await cron.create(task);
    } catch (error) {
      unconfirmed = task;
      if (!LOST_RESPONSE_CODES.includes(errorCode(error) ?? '')) throw error;
      const created = await findUnconfirmed().catch(() => undefined);
      if (created) return created;
      throw new Error(MAY_EXIST, { cause: error });
    }
  };
}
