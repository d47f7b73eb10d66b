import type { CronRun, CronTask, CronTaskInput, CronTaskPatch } from '#shared/cron/cron';
import { localTimeZone, zonedDate } from '#shared/cron/cron-expression';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { twoDigits } from '#shared/lib/format-time';
import { cloudScheduleToTaskSchedule } from './cloud-schedules.ts';
import { CRON_QUERY_HEADER, type CronQueryRequest } from './queries.ts';
import { paginate, toProtocolJob, toProtocolRunEntry } from './records.ts';

const RUNS_READ = 500;

/** The scheduled tasks of this computer. */
export interface QueriedTasks {
  /** Newest first. */
  list(): Promise<CronTask[]>;
  create(task: CronTaskInput): Promise<CronTask>;
  update(taskId: string, patch: CronTaskPatch): Promise<CronTask>;
  remove(taskId: string): Promise<void>;
  runNow(taskId: string): Promise<void>;
  /** Newest first. Omit `taskId` to list the runs of all tasks. */
  listRuns(taskId?: string, limit?: number): Promise<CronRun[]>;
}

/** Handles one of the phone's queries. Rejects if the query is invalid or the operation fails. */
export async function cronQueryResponder(
  tasks: QueriedTasks,
  query: CronQueryRequest,
): Promise<{ status: boolean; ans: object }> {
  return { status: true, ans: await answer(tasks, query) };
}

/** Wraps an outcome as a command of an agent-event reply. */
export function buildCronQueryCommand({ action, status, ans }: { action: string; status: boolean; ans: unknown }) {
  return { header: CRON_QUERY_HEADER, payload: { action, status, ans } };
}

async function answer(tasks: QueriedTasks, { action, jobId, params = {} }: CronQueryRequest): Promise<object> {
  const requireId = () => {
    if (!jobId) throw new Error('缺少 jobId');
    return jobId;
  };
  switch (action) {
    case 'list':
      return listJobs(tasks, params);
    case 'add': {
      const { name, prompt, schedule, enabled } = readJobFields(fieldsOf(params.job));
      if (!name || !prompt || !schedule) throw new Error('任务名称、内容和执行频率不能为空');
      return toProtocolJob(await tasks.create({ name, prompt, schedule, enabled }));
    }
    case 'update':
      return toProtocolJob(await tasks.update(requireId(), readJobFields(fieldsOf(params.patch))));
    case 'remove':
      await tasks.remove(requireId());
      return { ok: true, removed: true };
    case 'run':
      await tasks.runNow(requireId());
      return { ok: true };
    case 'runs': {
      const { page, ...paging } = paginate(await tasks.listRuns(jobId, RUNS_READ), params);
      return { entries: page.map(toProtocolRunEntry), ...paging };
    }
    case 'queryTimeList': {
      const days: Record<string, object[]> = {};
      for (const run of await tasks.listRuns(undefined, RUNS_READ)) {
        (days[dayOf(run.startedAt)] ??= []).push(toProtocolRunEntry(run));
      }
      return Object.entries(days).map(([day, entries]) => ({ [day]: entries }));
    }
    default:
      throw new Error(`不支持的定时任务操作: ${action}`);
  }
}

async function listJobs(tasks: QueriedTasks, params: Fields): Promise<object> {
  // The list is still useful without the last runs.
  const [all, runs] = await Promise.all([tasks.list(), tasks.listRuns(undefined, RUNS_READ).catch(() => [])]);
  const wanted = textOf(params.enabled) ?? (params.includeDisabled === false ? 'enabled' : 'all');
  const search = textOf(params.query)?.toLowerCase() ?? '';
  const matching = all
    .filter(({ enabled }) => wanted !== (enabled ? 'disabled' : 'enabled'))
    .filter(({ name, prompt }) => `${name}\n${prompt}`.toLowerCase().includes(search));
  const rows = matching.map((task) =>
    toProtocolJob(
      task,
      runs.find(({ taskId }) => taskId === task.id),
    ),
  );
  if (params.sortBy === 'nextRunAtMs') {
    const due = ({ state }: (typeof rows)[number]) => state.nextRunAtMs ?? Number.MAX_SAFE_INTEGER;
    rows.sort((a, b) => due(a) - due(b));
  }
  const { page: jobs, ...paging } = paginate(rows, params);
  return { jobs, ...paging };
}

function readJobFields(job: Fields): CronTaskPatch {
  const [name, prompt] = [textOf(job.name), textOf(fieldsOf(job.payload).message)];
  const hints = { deleteAfterRun: job.deleteAfterRun === true, timezone: localTimeZone() };
  const schedule = isFields(job.schedule) ? cloudScheduleToTaskSchedule(job.schedule, hints) : undefined;
  if (schedule?.kind === 'cron' && !schedule.expr) throw new Error('执行频率无效');
  return {
    ...(name && { name: stripCronScheduleNameSuffix(name) }),
    ...(prompt && { prompt }),
    ...(schedule && { schedule }),
    ...(typeof job.enabled === 'boolean' && { enabled: job.enabled }),
  };
}

function dayOf(instant: number): string {
  const { year, month, day } = zonedDate(instant, localTimeZone());
  return [year, month, day].map(twoDigits).join('-');
}
