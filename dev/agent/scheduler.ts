/*
 * Starts jobs when they fall due or on request, and runs each as a chat turn on the agent server.
 * A timer looks for due jobs, while `methods` lets clients manage the same job table. Both ways of
 * starting lead to the same run path: record the run, get a session, ask the agent, save the
 * outcome, then push it to the desktop clients. A failed request becomes the run's summary, so
 * clients get a final event for it too.
 */
import { randomUUID } from 'node:crypto';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import type { Dialect } from '../dialect.ts';
import type { AgentLink } from './agent-link.ts';
import { numericId } from './alternate-jobs.ts';
import { JobTable, type Job, type Run } from './job-table.ts';

const TICK_MS = 200;

export interface SchedulerOptions {
  workspace: string;
  agent: AgentLink;
  /**
   * In the alternate dialect, the start of a run isn't pushed, its end doesn't name the run, and only the list of runs
   * tells their conversations.
   */
  dialect: Dialect;
  /** Sends an event to all connected desktop clients. */
  push(event: string, payload: object): void;
}

/** Runs scheduled jobs, each run as one agent turn. */
export class Scheduler {
  readonly #options: SchedulerOptions;
  readonly #table: JobTable;

  readonly methods: Record<string, (params: Record<string, unknown>) => object> = {
    'cron.job.list': () => ({ jobs: this.#table.jobs }),
    'cron.job.get': ({ id }) => ({ job: this.#find(id) }),
    'cron.job.create': (params) => ({ job: this.#table.create(params) }),
    'cron.job.update': ({ id, patch }) => {
      const job = this.#find(id);
      this.#table.update(job, patch as object as Record<string, unknown>);
      return { job };
    },
    'cron.job.delete': ({ id }) => {
      // Looking the job up first makes an unknown id throw, and passes the id on in the form the
      // table holds.
      this.#table.delete(this.#find(id).id);
      return {};
    },
    'cron.job.run_now': ({ id }) => {
      // Returns without waiting for the run. It ignores whether the job is enabled or due, and
      // doesn't remove a job marked `delete_after_run`.
      void this.#run(this.#find(id));
      return {};
    },
    'cron.run.list': () => ({ runs: this.#table.runs }),
  };

  constructor(options: SchedulerOptions) {
    this.#options = options;
    // The dialect getter reads `#options`, so that field has to be set before this line.
    this.#table = new JobTable(options.workspace, this.#isUsual ? randomUUID : numericId);
    setInterval(() => this.#fireDue(), TICK_MS);
  }

  #fireDue(): void {
    // `next_run_at` is in seconds: 1000 is due once the clock reads 1,000,000 ms. A job without an
    // `enabled` field counts as enabled.
    const isDue = ({ enabled, expired, next_run_at: at }: Job) =>
      enabled !== false && !expired && at !== undefined && at * 1000 <= Date.now();
    for (const job of this.#table.jobs.filter(isDue)) {
      // The due time has to change before the run starts, or the next tick would find the job
      // still due and start it again.
      if (job.delete_after_run) job.next_run_at = undefined;
      else this.#table.schedule(job);
      void this.#run(job).then(() => {
        // A one-time job that was given a new time while it ran is kept for that next run.
        if (!job.delete_after_run || job.next_run_at) return;
        this.#table.jobs = this.#table.jobs.filter((each) => each !== job);
        this.#table.save();
      });
    }
  }

  async #run(job: Job): Promise<void> {
    const run: Run = {
      id: randomUUID(),
      taskId: job.id,
      taskName: job.name,
      startedAt: Date.now(),
      status: 'running',
    };
    // Recorded before the first await, so the list shows the run as running while its session is
    // still being opened.
    this.#table.runs.push(run);
    this.#table.save();
    let sessionId = job.delivery_session_id as string | undefined;
    // Reads `sessionId` and `run.status` at the time of each call, so the same helper reports the
    // start, the files and the outcome. If opening the session failed, the session id is still
    // undefined here.
    const push = (event: string, payload: object, isPlaceholder = false) => {
      const names = { job_name: job.name, run_id: run.id, exec_session_id: sessionId, is_placeholder: isPlaceholder };
      const cron = { job_id: job.id, status: run.status, ...(this.#isUsual && names) };
      this.#options.push(event, { session_id: sessionId, ...payload, cron });
    };
    let content: string;
    try {
      // A job with a delivery session reuses it for its runs; otherwise each run opens a new one.
      sessionId ||= await this.#openSession(job);
      if (this.#isUsual) push('chat.final', { content: '' }, true);
      else run.sessionId = sessionId;
      content = await this.#ask(job, run.id, sessionId, (files) => push('chat.file', { files }));
      run.status = 'success';
    } catch (error) {
      content = errorMessage(error);
      run.status = 'failed';
    }
    Object.assign(run, { finishedAt: Date.now(), summary: content });
    // If the job was deleted meanwhile, its runs are no longer in the table and aren't saved.
    this.#table.save();
    push('chat.final', { content });
    // As for each further conversation that receives the result.
    if (!this.#isUsual) push('chat.final', { content });
  }

  get #isUsual(): boolean {
    return this.#options.dialect === 'usual';
  }

  async #openSession(job: Job): Promise<string> {
    const params = { channel_id: 'desktop', cron_id: String(job.id), devu_mode: job.devu_mode };
    return String((await this.#options.agent.request('session.create', params)).session_id);
  }

  async #ask(job: Job, runId: string, sessionId: string, onFiles: (files: unknown) => void): Promise<string> {
    const params = {
      session_id: sessionId,
      query: job.description,
      content: job.description,
      mode: job.mode,
      cron_id: String(job.id),
      cron: { job_id: job.id, job_name: job.name, run_id: runId },
      ...(job.project_dir ? { project_dir: job.project_dir, cwd: job.project_dir } : {}),
    };
    // Only file events are passed on while the turn runs. The answer's text is taken from the
    // final result.
    const result = await this.#options.agent.request('chat.send', params, {
      requestId: runId,
      onEvent: (type, data) => type === 'chat.file' && onFiles((data as { files?: unknown }).files),
    });
    // The question ended the request, and closing the connection stopped the turn.
    if (result.event_type === 'chat.waiting') throw new Error('定时执行时没有人能确认这一步，已停止');
    return String(result.content ?? '');
  }

  #find(id: unknown): Job {
    // Compared as strings, so 7 and "7" find the same job.
    const job = this.#table.jobs.find((each) => String(each.id) === String(id));
    if (!job) throw new ZarnError(`job ${String(id)} not found`, 'JOB_NOT_FOUND');
    return job;
  }
}
