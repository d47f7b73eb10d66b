/*
 * Keeps the scheduled jobs going and lets clients manage them over a local pipe. A client greets
 * with the token and from then on gets replies to its requests and the results of finished runs. A
 * timer looks once a second for jobs that are due, and these take the same path as jobs run on
 * demand: the run is listed, its session gets the question and the answer, and the result is
 * pushed to all greeted clients. Jobs, runs and sessions are kept in files of the workspace, so
 * they outlive the process.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type Socket, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Fields, readFrames, writeFrame } from './frames.ts';
import { JobTable } from './job-table.ts';
import { asksForCommands } from './permissions.ts';
import { Sessions, now } from './sessions.ts';

/** Serves the scheduled jobs on the pipe that the secrets name, and runs them. */
export function startGateway(workspace: string, secrets: Fields): void {
  // Holds greeted sockets only. Membership is what entitles a socket to replies and events.
  const clients = new Set<Socket>();
  const gateway = new Gateway(workspace, (event) => {
    for (const client of clients) writeFrame(client, event);
  });
  const server = createServer((socket) => {
    // Node throws an `error` event that nobody listens to, so without this handler one broken
    // connection would end the whole gateway.
    socket.on('error', () => socket.destroy());
    socket.on('close', () => clients.delete(socket));
    void readFrames(socket, (frame) => {
      // Other frames from a socket that hasn't been greeted are dropped without a reply.
      if (frame.type === 'auth') void greet(socket, frame.token === secrets.e2aToken);
      else if (clients.has(socket)) writeFrame(socket, gateway.answer(frame));
    }).catch(() => socket.destroy());
  });
  const { cron } = secrets.pipes as { cron: string };
  // Outside Windows, the pipe is a file that a killed gateway leaves behind.
  if (process.platform !== 'win32') rmSync(cron, { force: true });
  server.listen(cron);
  setInterval(() => gateway.runDue(), 1000);

  async function greet(socket: Socket, isAllowed: boolean): Promise<void> {
    if (!isAllowed) return void socket.destroy();
    await delay(200);
    // Added before the acknowledgement goes out, so that a request sent right after it is already
    // answered.
    clients.add(socket);
    writeFrame(socket, { type: 'event', event: 'connection.ack' });
  }
}

class Gateway {
  readonly #workspace: string;
  readonly #jobs: JobTable;
  readonly #sessions: Sessions;
  readonly #push: (event: Fields) => void;
  readonly #runsFile: string;
  readonly #runs: Fields[];
  /**
   * Begins with the current minute, which therefore counts as handled: a gateway started at
   * 10:05:30 first looks for due jobs at 10:06.
   */
  #minute = Math.floor(Date.now() / 60_000);

  constructor(workspace: string, push: (event: Fields) => void) {
    this.#workspace = workspace;
    this.#push = push;
    this.#jobs = new JobTable(workspace);
    this.#sessions = new Sessions(workspace);
    this.#runsFile = join(workspace, 'runs.json');
    this.#runs = existsSync(this.#runsFile) ? JSON.parse(readFileSync(this.#runsFile, 'utf8')) : [];
  }

  /** A reply that succeeds has no `ok`. */
  answer({ id, method, params }: Fields): Fields {
    try {
      return { type: 'res', id, payload: this.#call(String(method), params as Fields) };
    } catch (error) {
      return { type: 'res', id, ok: false, code: 'JOB_NOT_FOUND', error: (error as Error).message };
    }
  }

  #call(method: string, params: Fields): Fields | undefined {
    const id = String(params.id);
    switch (method) {
      case 'cron.job.list':
        return { jobs: this.#jobs.list() };
      case 'cron.run.list':
        return { runs: this.#runs };
      case 'cron.job.create':
        return { job: this.#jobs.add(params) };
      case 'cron.job.get':
        return { job: this.#jobs.get(id) };
      case 'cron.job.update':
        return { job: this.#jobs.update(id, params.patch as Fields) };
      case 'cron.job.delete':
        this.#jobs.delete(id);
        // JSON omits an undefined payload, so the reply holds just the type and the id.
        return undefined;
      case 'cron.job.run_now':
        // `get` throws for an unknown job before anything starts. Otherwise the reply goes out at
        // once and the result follows as an event.
        void this.#run(this.#jobs.get(id));
        return undefined;
      default:
        throw new Error(`unknown method ${method}`);
    }
  }

  /** Runs a job only when its minute begins, in the job's time zone. */
  runDue(): void {
    const minute = Math.floor(Date.now() / 60_000);
    // Most ticks end here. Minutes that pass while the process is suspended aren't made up for.
    if (minute === this.#minute) return;
    this.#minute = minute;
    for (const job of this.#jobs.list()) {
      // A job without an `enabled` field counts as enabled.
      if (job.enabled !== false && isDue(String(job.cron_expr), String(job.timezone))) void this.#run(job);
    }
  }

  /** Only the result is pushed. It names the session but not the run, and the list of runs has no sessions. */
  async #run(job: Fields): Promise<void> {
    // Prefers the delivery session to that of the last run. A missing field becomes the text
    // `undefined`, which names no session folder and so drops out.
    const used = [job.delivery_session_id, job.last_session_id].map(String).find((id) => this.#sessions.has(id));
    const session = used ?? this.#sessions.create({ label: job.name, cron_id: job.id });
    const run: Fields = { id: randomUUID(), taskId: job.id, startedAt: Date.now(), status: 'running' };
    this.#runs.push(run);
    // Saved before the work begins, so the list of runs shows this one as running.
    this.#saveRuns();
    this.#sessions.record(session, { id: `${run.id}:user`, role: 'user', content: job.description });
    await delay(2000);
    // Nobody is there to approve a command during a scheduled run, so a job that mentions one
    // fails if the settings ask. They are read anew for each such job.
    const isAllowed = !String(job.description).includes('命令') || !asksForCommands(this.#workspace);
    const content = isAllowed ? `定时完成：${job.description}` : '没有人能批准这条命令';
    this.#sessions.record(session, { role: 'assistant', content });
    this.#sessions.change(session, { last_message_text: content, last_message_at: now() });
    Object.assign(run, { finishedAt: Date.now(), status: isAllowed ? 'success' : 'failed' });
    this.#saveRuns();
    // Remembering the session lets the next run continue in it instead of creating another.
    if (job.delete_after_run) this.#jobs.delete(String(job.id));
    else this.#jobs.update(String(job.id), { last_session_id: session });
    // The table keeps ids as text, but the event gives a number: `'1001'` becomes 1001.
    const cron = { job_id: Number(job.id), exec_session_id: session };
    this.#push({ type: 'event', event: 'chat.final', payload: { content, cron } });
  }

  #saveRuns(): void {
    writeFileSync(this.#runsFile, JSON.stringify(this.#runs));
  }
}

function isDue(expression: string, timeZone: string): boolean {
  // British short style gives day, month, year and a 24-hour time in this order, such as
  // `05/03/2026, 14:07`, which the next step reads as 5, 3, 2026, 14 and 7.
  const format = new Intl.DateTimeFormat('en-GB', { timeZone, dateStyle: 'short', timeStyle: 'short' });
  const [day, month, year, hour, minute] = format.format().match(/\d+/g)!.map(Number);
  // Computed wholly in UTC, so the machine's own time zone can't shift the day. 5 March 2026 gives
  // 4, a Thursday.
  const weekday = new Date(Date.UTC(year!, month! - 1, day)).getUTCDay();
  const fields = expression.split(' ');
  // The order is that of a cron expression. All five fields must match, even when both the day and
  // the weekday are restricted.
  return [minute!, hour!, day!, month!, weekday].every((value, index) => matches(fields[index]!, value));
}

function matches(field: string, value: number): boolean {
  return field.split(',').some((part) => {
    const [range, step = '1'] = part.split('/');
    const [from, to = from] = range === '*' ? [0, 59] : range!.split('-').map(Number);
    return value >= from! && value <= to! && (value - from!) % Number(step) === 0;
  });
}
