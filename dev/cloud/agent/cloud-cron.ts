/*
 * Keeps a table of jobs and runs per user in one stored file and starts due jobs from a timer. A
 * query reads or edits the table; an edit also works out the job's next time, which is all that
 * the timer looks at. A run is recorded as running first, then played as an agent turn, and its
 * record is completed from the frames that the turn sends. Changes are made in place on the stored
 * objects, so a change in a table needs a `saveSoon` to reach the disk.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { nextCronFireAt } from '#shared/cron/cron-expression';
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { Stored } from '../stored.ts';
import type { CloudAgent } from './cloud-agent.ts';

const TICK_MS = 250;
const RUNS_LIMIT = 1000;
const SUMMARY_LENGTH = 500;

interface Job {
  id: string;
  name: string;
  enabled: boolean;
  deleteAfterRun?: boolean;
  schedule: { kind?: string; at?: string; everyMs?: number; expr?: string; tz?: string };
  payload: { message?: string };
  createdAtMs: number;
  updatedAtMs: number;
  state: { nextRunAtMs?: number; lastRunAtMs?: number; lastRunStatus?: string };
}

interface Run {
  ts: number;
  jobId: string;
  runId: string;
  name: string;
  status: 'running' | 'ok' | 'error';
  runAtMs: number;
  durationMs?: number;
  summary?: string;
  error?: string;
}

interface Table {
  jobs: Job[];
  /** Newest first. */
  runs: Run[];
}

/**
 * Returns undefined if there is no future time: an `at` that has passed or can't be parsed (NaN
 * compares as false), or an `every` without a positive interval. Any other kind is read as a cron
 * expression.
 */
function nextRun({ kind, at = '', everyMs = 0, expr = '', tz }: Job['schedule']): number | undefined {
  if (kind === 'at') return Date.parse(at) > Date.now() ? Date.parse(at) : undefined;
  if (kind === 'every') return everyMs > 0 ? Date.now() + everyMs : undefined;
  return nextCronFireAt(expr, tz);
}

/** Stores every user's cloud tasks and runs them on the cloud agent. */
export class CloudCron {
  readonly #stored: Stored<Record<string, Table>>;
  readonly #agent: CloudAgent;
  /**
   * Unreferenced, so the timer alone doesn't keep the process alive.
   */
  readonly #timer = setInterval(() => this.fireDue(), TICK_MS).unref();

  constructor(dir: string, agent: CloudAgent) {
    this.#stored = new Stored(join(dir, 'cron.json'), {});
    this.#agent = agent;
    // Runs saved as running belong to an earlier process, and nothing would ever complete them.
    for (const run of Object.values(this.#stored.value).flatMap(({ runs }) => runs)) {
      if (run.status === 'running') Object.assign(run, { status: 'error', error: '云端已重启' });
    }
  }

  close(): void {
    clearInterval(this.#timer);
    this.#stored.flush();
  }

  /** Runs the jobs that are due at `now`. Tests pass a later time instead of waiting. */
  fireDue(now = Date.now()): void {
    for (const [uid, table] of Object.entries(this.#stored.value)) {
      // The filter makes a new array, so dropping a job from `table.jobs` below doesn't disturb
      // the loop. Jobs without a next time, such as disabled ones, count as Infinity and are never
      // due.
      for (const job of table.jobs.filter(({ state }) => (state.nextRunAtMs ?? Infinity) <= now)) {
        // Set before the run starts, because the next tick would otherwise start the same job
        // again. An `at` job gets no next time and so fires once.
        job.state.nextRunAtMs = job.schedule.kind === 'at' ? undefined : nextRun(job.schedule);
        if (job.deleteAfterRun) table.jobs = table.jobs.filter((other) => other !== job);
        void this.#run(uid, job);
      }
    }
  }

  /** Returns the `ans` of a query. Throws an error whose message is meant for the user. */
  query(uid: string, { action, jobId, params: rawParams }: Fields, maxPageSize = Infinity): unknown {
    const table = this.#table(uid);
    const params = fieldsOf(rawParams);
    const find = () => {
      const job = table.jobs.find(({ id }) => id === jobId);
      if (!job) throw new Error('定时任务不存在');
      return job;
    };
    switch (action) {
      case 'list': {
        const offset = Number(params.offset) || 0;
        // With offset 20, limit 10 and a page size of at most 5, `end` is 25 and the page holds
        // jobs 20 to 24. If there are 30 jobs, `nextOffset` is then 25. A missing or zero limit
        // means no limit of its own.
        const end = offset + Math.min(Number(params.limit) || Infinity, maxPageSize);
        const due = ({ state }: Job) => state.nextRunAtMs ?? Number.MAX_SAFE_INTEGER;
        const jobs = table.jobs.toSorted((a, b) => due(a) - due(b)).slice(offset, end);
        const hasMore = table.jobs.length > end;
        return { jobs, total: table.jobs.length, hasMore, nextOffset: hasMore ? end : null };
      }
      case 'add': {
        const blank = { id: randomUUID(), name: '', enabled: true, schedule: {}, payload: {}, state: {} };
        const job: Job = { ...blank, createdAtMs: Date.now(), updatedAtMs: 0 };
        // The edit runs before the push, so a job that fails its checks is never added. The empty
        // default schedule makes an add without a schedule go through the check of the next time
        // too.
        table.jobs.push(this.#edit(job, { schedule: {}, ...fieldsOf(params.job) }));
        return job;
      }
      case 'update':
        return this.#edit(find(), fieldsOf(params.patch));
      // An unknown ID is no error here, unlike in `update` and `run`: `removed` is then false.
      case 'remove': {
        const removed = table.jobs.some(({ id }) => id === jobId);
        table.jobs = table.jobs.filter(({ id }) => id !== jobId);
        table.runs = table.runs.filter((run) => run.jobId !== jobId);
        this.#stored.saveSoon();
        return { ok: true, removed };
      }
      case 'run':
        void this.#run(uid, find());
        return { ok: true };
      case 'runs':
        // Runs are stored newest first, so the limit keeps the latest. Without one, or with zero,
        // all are returned.
        return { entries: table.runs.filter((run) => run.jobId === jobId).slice(0, Number(params.limit) || undefined) };
      case 'queryTimeList': {
        // Days are counted in UTC, so a run at 07:00 in Shanghai belongs to the day before.
        const dayOf = (run: Run) => new Date(run.ts).toISOString().slice(0, 10);
        const days = [...new Set(table.runs.map(dayOf))];
        return days.map((day) => ({ [day]: table.runs.filter((run) => dayOf(run) === day) }));
      }
      default:
        throw new Error('不支持的操作');
    }
  }

  #table(uid: string): Table {
    return (this.#stored.value[uid] ??= { jobs: [], runs: [] });
  }

  /**
   * Checks a copy and only then writes it back into the same object, so a rejected patch changes
   * nothing and references to the job, such as that of a run in progress, stay valid. A patch can
   * replace neither the ID nor the state.
   */
  #edit(job: Job, patch: Fields): Job {
    const edited: Job = { ...job, ...patch, id: job.id, updatedAtMs: Date.now() };
    if (!textOf(edited.name) || !textOf(edited.payload.message)) throw new Error('任务名称和内容不能为空');
    const next = nextRun(edited.schedule);
    // Only a patch with a schedule needs a future time, so a one-time job that has already fired
    // can still be renamed.
    if (patch.schedule && next === undefined) throw new Error('执行时间无效或已经过去');
    edited.state = { ...job.state, nextRunAtMs: edited.enabled ? next : undefined };
    this.#stored.saveSoon();
    return Object.assign(job, edited);
  }

  async #run(uid: string, job: Job): Promise<void> {
    const now = Date.now();
    const run: Run = { ts: now, jobId: job.id, runId: randomUUID(), name: job.name, status: 'running', runAtMs: now };
    const table = this.#table(uid);
    table.runs = [run, ...table.runs].slice(0, RUNS_LIMIT);
    Object.assign(job.state, { lastRunAtMs: now, lastRunStatus: run.status });
    this.#stored.saveSoon();

    let text = '';
    // Stands until a final frame clears it or a failure replaces it, so a turn that just stops is
    // recorded as an error.
    let error: string | undefined = '任务没有完成';
    // With the job's ID as the session, a later run finds the files of an earlier one. The host
    // can be empty because only text parts are kept from the reply.
    const request = { uid, sessionId: job.id, taskId: run.runId, question: job.payload.message ?? '', host: '' };
    await this.#agent.run(request, {
      result({ artifact, append, final }) {
        for (const part of itemsOf(fieldsOf(artifact).parts)) {
          // A frame that doesn't append starts the text again: 初稿 followed by a restated 初稿还在写
          // leaves only the latter.
          if (typeof part.text === 'string') text = (append ? text : '') + part.text;
        }
        if (final) error = undefined;
      },
      fail: (_code, message) => void (error = message),
    });
    const outcome = error ? { status: 'error', error } : { status: 'ok', summary: text.slice(0, SUMMARY_LENGTH) };
    Object.assign(run, outcome, { ts: Date.now(), durationMs: Date.now() - now });
    // Looked up again through `job`, because an edit during the run replaces the state object.
    job.state.lastRunStatus = run.status;
    this.#stored.saveSoon();
  }
}
