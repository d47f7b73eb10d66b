import { StormGuard } from './storm-guard.ts';

const REPORT_MIN_INTERVAL_MS = 1_000;
const REPORT_MIN_GROWTH_CHARS = 400;
const REPORT_KEEPALIVE_INTERVAL_MS = 15_000;
const REPORT_KEEPALIVE_MAX_MS = 10 * 60_000;

export interface KeepaliveOptions {
  keepaliveIntervalMs?: number;
  keepaliveMaxMs?: number;
}

/** Decides when the next snapshot of a turn is due. */
export class SnapshotPace {
  readonly keepaliveMaxMs: number;
  readonly #keepaliveIntervalMs: number;
  readonly #storm = new StormGuard();
  /** The changes since the last snapshot. The beginning of the turn is one. */
  #changes: 'none' | 'some' | 'urgent' = 'some';
  #last = { at: 0, changedAt: 0, textLength: 0 };

  constructor({ keepaliveIntervalMs, keepaliveMaxMs }: KeepaliveOptions) {
    this.#keepaliveIntervalMs = keepaliveIntervalMs ?? REPORT_KEEPALIVE_INTERVAL_MS;
    this.keepaliveMaxMs = keepaliveMaxMs ?? REPORT_KEEPALIVE_MAX_MS;
  }

  noteChange(isUrgent: boolean): void {
    if (isUrgent) this.#changes = 'urgent';
    else if (this.#changes === 'none') this.#changes = 'some';
  }

  get hasChanges(): boolean {
    return this.#changes !== 'none';
  }

  /** Call it for every snapshot. */
  noteSnapshot(textLength: number, bytes: number): void {
    const at = Date.now();
    this.#last = { at, changedAt: this.#changes === 'none' ? this.#last.changedAt : at, textLength };
    this.#changes = 'none';
    this.#storm.count(bytes, at);
  }

  changesDueAt(textLength: number): number {
    if (this.#changes === 'none') return Infinity;
    const isUrgent = this.#changes === 'urgent' || textLength - this.#last.textLength >= REPORT_MIN_GROWTH_CHARS;
    return Math.max(isUrgent ? 0 : this.#last.at + REPORT_MIN_INTERVAL_MS, this.#storm.quietUntil);
  }

  /** Without changes, the last snapshot is repeated for a while, so that the service keeps the connection open. */
  keepaliveDueAt(): number {
    return this.idleMs < this.keepaliveMaxMs ? this.#last.at + this.#keepaliveIntervalMs : Infinity;
  }

  /** How long the last snapshot has been the same. */
  get idleMs(): number {
    return this.#last.at - this.#last.changedAt;
  }
}
