import { type Log, measureAsync } from '#core/base';
import type { CronQueryRequest } from '#core/cron';
import { type Fields, isFields } from '#shared/lib/fields';

const CRON_LIST_FALLBACK_MS = 5 * 60_000;
const CRON_LIST_DEBOUNCE_MS = 2000;
const CRON_LIST_MIN_INTERVAL_MS = 10_000;
const CRON_LIST_FIRST_DELAY_MS = 3000;
const SLOW_REFRESH_MS = 5000;
const LIST_QUERY = { action: 'list', params: { includeDisabled: true, limit: 200 } };

export type CronQueryResponder = (query: CronQueryRequest) => Promise<{ status: boolean; ans: object }>;

/** The scheduled tasks that every heartbeat tells the phone about. */
export class CronListCache {
  readonly #responder: CronQueryResponder;
  readonly #log: Log;
  /** Undefined until a refresh has succeeded. */
  list: Fields | undefined;
  /** The next refresh. Undefined while stopped. */
  #next: NodeJS.Timeout | undefined;
  #lastRefreshAt = -Infinity;
  #isRefreshing = false;

  constructor(responder: CronQueryResponder, log: Log) {
    this.#responder = responder;
    this.#log = log;
  }

  startRefreshing(): void {
    this.#refreshAfter(CRON_LIST_FIRST_DELAY_MS, 'first');
  }

  /** Keeps the list. */
  stopRefreshing(): void {
    clearTimeout(this.#next);
    this.#next = undefined;
  }

  notifyChanged(): void {
    // The next start reads the list anyway.
    if (!this.#next) return;
    const waitMs = Math.max(
      CRON_LIST_DEBOUNCE_MS,
      CRON_LIST_MIN_INTERVAL_MS - (performance.now() - this.#lastRefreshAt),
    );
    this.#refreshAfter(waitMs, 'event');
  }

  #refreshAfter(waitMs: number, reason: string): void {
    clearTimeout(this.#next);
    this.#next = setTimeout(() => void this.#refresh(reason), waitMs);
  }

  async #refresh(reason: string): Promise<void> {
    if (this.#isRefreshing) return this.notifyChanged();
    this.#isRefreshing = true;
    const current = this.#next;
    const startedAt = performance.now();
    const answer = await measureAsync('cron.snapshot', reason, () => this.#responder(LIST_QUERY)).catch(() => {});
    if (answer?.status && isFields(answer.ans)) this.list = answer.ans;
    this.#lastRefreshAt = performance.now();
    this.#isRefreshing = false;

    const elapsedMs = Math.round(this.#lastRefreshAt - startedAt);
    if (answer && elapsedMs >= SLOW_REFRESH_MS) {
      this.#log.warn(`[cloud-relay] cronList 快照刷新耗时 ${elapsedMs}ms（reason=${reason}）`);
    }
    // Otherwise it was stopped, or a change has already set the next refresh.
    if (this.#next === current) this.#refreshAfter(CRON_LIST_FALLBACK_MS, 'fallback');
  }
}
