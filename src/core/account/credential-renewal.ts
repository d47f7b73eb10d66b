/*
 * Keeps one timer that leads from check to check: the first is due 30 seconds after the start, and
 * a check that ends while the service runs sets the next for midnight. Waking from sleep triggers
 * a check at once. `#stopWatching` also marks the service as running, so a check that ends after
 * `stop` schedules nothing.
 */
import { type Log, formatError, watchResume } from '#core/base';
import type { CredentialLocker } from './credential-locker.ts';

const FIRST_CHECK_MS = 30_000;

export interface CredentialRenewalDeps {
  locker: Pick<CredentialLocker, 'renewIfNeeded' | 'getRemainingMs'>;
  log: Log;
}

/** Renews the credential before it expires. Checks shortly after startup, at midnight and on resume from sleep. */
export class CredentialRenewalService {
  readonly #deps: CredentialRenewalDeps;
  #stopWatching: (() => void) | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isChecking = false;

  constructor(deps: CredentialRenewalDeps) {
    this.#deps = deps;
  }

  start(): void {
    if (this.#stopWatching) return;
    this.#stopWatching = watchResume(() => void this.#check('resume'));
    this.#deps.log.info('[credential-renewal] 主动续期调度已启动（启动首查 +30s、每日 0 点、睡眠唤醒补查）');
    this.#schedule(FIRST_CHECK_MS);
  }

  stop(): void {
    this.#stopWatching?.();
    this.#stopWatching = undefined;
    clearTimeout(this.#timer);
  }

  async #check(trigger: 'midnight' | 'resume'): Promise<void> {
    clearTimeout(this.#timer);
    // A trigger during a slow check starts no second renewal, but still sets the timer that was
    // cleared above. `#renew` catches its errors, so the flag is lowered again.
    if (!this.#isChecking) {
      this.#isChecking = true;
      await this.#renew(`[credential-renewal] (${trigger}) `);
      this.#isChecking = false;
    }
    if (this.#stopWatching) this.#schedule(msUntilMidnight());
  }

  async #renew(prefix: string): Promise<void> {
    const { locker, log } = this.#deps;
    try {
      const before = locker.getRemainingMs();
      const credential = await locker.renewIfNeeded();
      const after = locker.getRemainingMs();
      // An unknown time before counts as lowest, so a newly created credential with a known expiry
      // is logged as a renewal.
      if (credential && after !== undefined && after > (before ?? -Infinity)) {
        log.info(`${prefix}续期完成：剩余 ${formatRemaining(before)} → ${formatRemaining(after)}`);
      } else if (credential) {
        log.info(`${prefix}检查完成：剩余 ${formatRemaining(after)}，无需续期`);
      } else {
        log.info(`${prefix}无凭据，跳过（创建由登录链负责）`);
      }
    } catch (error) {
      log.warn(`${prefix}检查异常: ${formatError(error)}`);
    }
  }

  #schedule(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#check('midnight'), ms);
  }
}

function msUntilMidnight(): number {
  const midnight = new Date();
  // Hour 24 rolls over to 00:00 of the next local day: at 22:00 the result is two hours.
  midnight.setHours(24, 0, 0, 0);
  return midnight.getTime() - Date.now();
}

function formatRemaining(ms: number | undefined): string {
  return ms === undefined ? '未知' : `${(ms / 3600_000).toFixed(1)} 小时`;
}
