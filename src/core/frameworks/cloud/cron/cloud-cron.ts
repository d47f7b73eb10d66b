/*
 * Offers the cloud's scheduled tasks as a `CronFacet`: operations become queries, and the `ans` of
 * each reply is mapped to the program's own types. Failures reported by the query pass through
 * unchanged, while an answer that can't be mapped or that denies success is turned into an error
 * here. Nothing is cached, so each call asks the cloud again.
 */
import {
  flattenQueryTimeListAns,
  mapCloudCronJob,
  mapCloudCronRun,
  toCloudJobDefinition,
  toCloudPatch,
} from '#core/cron';
import type { CronTask } from '#shared/cron/cron';
import { isOver, oncePastError } from '#shared/cron/write-cron';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import type { CronFacet } from '../../contract.ts';
import { FrameworkError } from '../../errors.ts';
import type { CloudCronQuery, CronQueryAction } from './cron-query.ts';

const LIST_PARAMS = {
  enabled: 'all',
  includeDisabled: true,
  limit: 100,
  query: '',
  sortBy: 'nextRunAtMs',
  sortDir: 'asc',
};
const DEFAULT_RUNS = 100;

/** The scheduled tasks of the cloud computer. */
export function createCloudCron(query: Pick<CloudCronQuery, 'exec'>): CronFacet {
  const ask = async (action: CronQueryAction, fields: Fields) => fieldsOf((await query.exec(action, fields)).ans);
  // The return type `never` lets `?? fail(…)` stand where a task is expected.
  const fail = (message: string): never => {
    throw new FrameworkError(message, 'CRON_QUERY_FAILED');
  };
  const cron: CronFacet = {
    async list() {
      // By id, because a job that fires between two pages moves in the order.
      const tasks = new Map<string, CronTask>();
      for (let offset = 0; ;) {
        const { jobs, hasMore, nextOffset } = await ask('list', { params: { ...LIST_PARAMS, offset } });
        const rows = itemsOf(jobs);
        // Rows that can't be mapped are skipped. A task seen twice keeps its first place in the
        // list but takes the later data.
        for (const task of rows.flatMap((row) => mapCloudCronJob(row) ?? [])) tasks.set(task.id, task);
        // The offset has to grow, or a repeated page would keep the loop running: after offset 0,
        // a `nextOffset` of 100 leads to another query, and 100 once more ends the list.
        if (hasMore !== true || rows.length === 0 || typeof nextOffset !== 'number' || nextOffset <= offset) break;
        offset = nextOffset;
      }
      return [...tasks.values()];
    },
    async create(task) {
      const row = await ask('add', { params: { job: toCloudJobDefinition(task) } });
      return mapCloudCronJob(row) ?? fail('云端定时任务创建响应异常');
    },
    async update(jobId, patch) {
      // Switching a task on without a new schedule relies on the stored one, which has to be
      // fetched to see whether its time is over. A job that isn't in the list is left for the
      // cloud to judge.
      if (patch.enabled && !patch.schedule) {
        const task = (await cron.list()).find(({ id }) => id === jobId);
        if (task && isOver(task.schedule)) throw oncePastError();
      }
      const row = await ask('update', { jobId, params: { patch: toCloudPatch(patch) } });
      return mapCloudCronJob(row) ?? fail('云端定时任务更新响应异常');
    },
    async remove(jobId) {
      const { ok, removed } = await ask('remove', { jobId });
      // Only an explicit `false` is a failure; an answer with neither field counts as success.
      if (ok === false || removed === false) fail(`云端定时任务删除失败: ${jobId}`);
    },
    async runNow(jobId) {
      if ((await ask('run', { jobId })).ok === false) fail(`云端定时任务触发失败: ${jobId}`);
    },
    async listRuns(jobId, limit = DEFAULT_RUNS) {
      const toRuns = (rows: Fields[]) => rows.flatMap((row) => mapCloudCronRun(row) ?? []);
      if (jobId) return toRuns(itemsOf((await ask('runs', { jobId, params: { limit } })).entries));
      // This query is sent without a limit, so the result is cut here, whereas for a single job
      // the cloud receives the limit.
      return toRuns(flattenQueryTimeListAns((await query.exec('queryTimeList')).ans)).slice(0, limit);
    },
    async annotate() {
      // Since the method is async, callers get a rejected promise, not an immediate throw.
      throw new FrameworkError('云端定时任务不支持打标', 'NOT_SUPPORTED');
    },
  };
  return cron;
}
