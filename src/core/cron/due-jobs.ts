import { cronMatchesMinute, localTimeZone, zonedDate } from '#shared/cron/cron-expression';
import { type GatewayCronJobRow, isDesktopParkedCronExpr, isUserCronJob } from './job-rows.ts';

const TICK_MS = 15_000;
const REPORTED_KEYS_MAX = 2000;
const REPORTED_KEYS_KEPT = 500;

export interface DueJobsOptions {
  /** Returns the jobs with their real expressions. */
  list(): Promise<GatewayCronJobRow[]>;
  /** Called once for each minute in which a job is due. */
  onDue(job: GatewayCronJobRow): Promise<void>;
  /** Calls `onDue` before the minute begins. Longer than a tick, so that it is never late. */
  leadMs?: number;
  onError(error: unknown, job?: GatewayCronJobRow): void;
}

/** Tells when jobs are due. A minute in which no tick ran is not made up. */
export class DueJobs {
  readonly #options: DueJobsOptions;
  #timer: NodeJS.Timeout | undefined;
  /** Survives `stop`, so a restart within a minute doesn't report a job twice. */
  #reported = new Set<string>();
  #isTicking = false;

  constructor(options: DueJobsOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#timer) return;
    this.#timer = setInterval(() => void this.tick(), TICK_MS).unref();
    void this.tick();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Never rejects. Does nothing while another tick is running. */
  async tick(now = Date.now()): Promise<void> {
    if (this.#isTicking) return;
    this.#isTicking = true;
    const { onError } = this.#options;
    try {
      for (const job of await this.#options.list())
        await this.#reportIfDue(job, now).catch((error) => onError(error, job));
    } catch (error) {
      onError(error);
    } finally {
      this.#isTicking = false;
    }
  }

  async #reportIfDue(job: GatewayCronJobRow, now: number): Promise<void> {
    const { enabled, expired, cron_expr: expression = '' } = job;
    if (!isUserCronJob(job) || enabled === false || expired === true || isDesktopParkedCronExpr(expression)) return;
    const zone = job.timezone || localTimeZone();
    for (const instant of new Set([now, now + (this.#options.leadMs ?? 0)])) {
      if (!cronMatchesMinute(expression, instant, zone)) continue;
      const key = JSON.stringify([job.id, zonedDate(instant, zone)]);
      if (this.#reported.has(key)) continue;
      this.#reported.add(key);
      if (this.#reported.size > REPORTED_KEYS_MAX)
        this.#reported = new Set([...this.#reported].slice(-REPORTED_KEYS_KEPT));
      await this.#options.onDue(job);
    }
  }
}
