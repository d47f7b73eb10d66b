import { cronMatchesMinute, localTimeZone, zonedDate } from '#shared/cron/cron-expression';
import { type GatewayCronJobRow, isDesktopParkedCronExpr, isUserCronJob } from '../job-rows.ts';

const TICK_MS = 15_000;
const FIRED_KEYS_MAX = 2000;
const FIRED_KEYS_KEPT = 500;

export interface DesktopCronSchedulerOptions {
  /** Returns the jobs with their real expressions. */
  list(): Promise<GatewayCronJobRow[]>;
  fire(job: GatewayCronJobRow): Promise<void>;
  /** Fires a job before its minute begins. Longer than a tick, so that none is late. */
  leadMs?: number;
  onError(error: unknown, job?: GatewayCronJobRow): void;
}

/** Fires parked jobs from the core. A minute in which no tick ran is not made up. */
export class DesktopCronScheduler {
  readonly #options: DesktopCronSchedulerOptions;
  #timer: NodeJS.Timeout | undefined;
  /** Survives `stop`, so a restart within a minute doesn't fire a job twice. */
  #fired = new Set<string>();
  #isTicking = false;

  constructor(options: DesktopCronSchedulerOptions) {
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
        await this.#fireIfDue(job, now).catch((error) => onError(error, job));
    } catch (error) {
      onError(error);
    } finally {
      this.#isTicking = false;
    }
  }

  async #fireIfDue(job: GatewayCronJobRow, now: number): Promise<void> {
    const { enabled, expired, cron_expr: expression = '' } = job;
    if (!isUserCronJob(job) || enabled === false || expired === true || isDesktopParkedCronExpr(expression)) return;
    const zone = job.timezone || localTimeZone();
    for (const instant of new Set([now, now + (this.#options.leadMs ?? 0)])) {
      if (!cronMatchesMinute(expression, instant, zone)) continue;
      const key = JSON.stringify([job.id, zonedDate(instant, zone)]);
      if (this.#fired.has(key)) continue;
      this.#fired.add(key);
      if (this.#fired.size > FIRED_KEYS_MAX) this.#fired = new Set([...this.#fired].slice(-FIRED_KEYS_KEPT));
      await this.#options.fire(job);
    }
  }
}
