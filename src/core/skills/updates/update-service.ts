import { type UserScope, formatError } from '#core/base';
import { singleFlight } from '#shared/lib/async';
import type { SkillUpdateState } from '#shared/skills/skills';
import { type SkillLog, causeText, skillDir } from '../folders.ts';
import { scanInstalledSkills } from '../install/installed.ts';
import type { Downloader } from '../install/market-install.ts';
import type { WhileUnused } from '../install/swap.ts';
import { changeSkillOrigin, isAdapted } from '../packs/origin.ts';
import { applyUpdate } from './apply-update.ts';
import { type SkillCatalogEntry, type SkillUpdateItem, planSkillUpdates } from './catalog.ts';

const HOUR_MS = 3_600_000;
const SKILL_UPDATE_INITIAL_DELAY_MS = 60_000;
const SKILL_UPDATE_INTERVAL_MS = 6 * HOUR_MS;
const IDLE_POLL_MS = 1000;
const FAIL_PAUSE_THRESHOLD = 3;
const FAIL_PAUSE_MS = 24 * HOUR_MS;

export interface SkillUpdateDeps {
  /** The stored switch. */
  enabled: boolean;
  setSkillAutoUpdate(enabled: boolean): Promise<void>;
  /** Throws if nobody is signed in. */
  user(): UserScope;
  fetchCatalog(): Promise<ReadonlyMap<string, SkillCatalogEntry>>;
  downloader: Downloader;
  whileUnused?: WhileUnused;
  /** Whether a task is at work. One that only waits for the user is not. */
  isWorking(): boolean;
  /** Makes the agent read the skills folder again. */
  refreshSkills(): Promise<unknown>;
  onChanged(state: SkillUpdateState): void;
  onSkillUpdated(skill: Pick<SkillUpdateItem, 'slug' | 'name' | 'reason'>): void;
  log: SkillLog;
}

/** Replaces the installed skills whose market pack has changed. */
export class SkillUpdateService {
  readonly #deps: SkillUpdateDeps;
  readonly #failures = new Map<string, { fails: number; pausedUntil: number }>();
  #state: SkillUpdateState;
  #timers: NodeJS.Timeout[] = [];
  /** Checks again once no task is at work. */
  #idleTimer: NodeJS.Timeout | undefined;
  /** Whether the check in progress was the last one. */
  #isStopped = false;

  constructor(deps: SkillUpdateDeps) {
    this.#deps = deps;
    this.#state = { enabled: deps.enabled, checking: false, updated: [], failed: [], adapted: [], postponed: 0 };
  }

  getState(): SkillUpdateState {
    return structuredClone(this.#state);
  }

  async setEnabled(enabled: boolean): Promise<void> {
    await this.#deps.setSkillAutoUpdate(enabled);
    this.#setState({ enabled });
    if (enabled) this.start();
    else this.stop();
  }

  start({ initialDelayMs = SKILL_UPDATE_INITIAL_DELAY_MS, intervalMs = SKILL_UPDATE_INTERVAL_MS } = {}): void {
    const { log } = this.#deps;
    if (process.env.ZARN_SKILL_UPDATE?.trim() === 'off') {
      return log.info('[skill-update] ZARN_SKILL_UPDATE=off，自动更新已禁用');
    }
    if (!this.#state.enabled) return;
    this.stop();
    const check = () => void this.checkNow();
    this.#timers = [setTimeout(check, initialDelayMs), setInterval(check, intervalMs)];
    const every =
      intervalMs % HOUR_MS === 0 ? `${intervalMs / HOUR_MS} 小时` : `${Math.round(intervalMs / 60_000)} 分钟`;
    log.info(`[skill-update] 已安排检查：${Math.round(initialDelayMs / 1000)}s 后首次，之后每 ${every}`);
  }

  /** A check in progress runs to its end. */
  stop(): void {
    for (const timer of this.#timers.splice(0)) clearTimeout(timer);
    this.#isStopped = true;
    this.#postpone(0);
  }

  /** Forgets the results, so that the next user doesn't see which skills this one has. */
  forgetUser(): void {
    this.#failures.clear();
    this.#setState({ updated: [], failed: [], adapted: [], lastCheckedAt: undefined });
  }

  /** Concurrent calls share one check. Never rejects. */
  readonly checkNow = singleFlight(async () => {
    this.#isStopped = false;
    this.#setState({ checking: true });
    try {
      await this.#runRound(this.#deps.user());
    } catch (error) {
      this.#deps.log.warn(`[skill-update] 本轮检查失败: ${formatError(error)}`);
    } finally {
      this.#setState({ checking: false });
    }
  });

  async #runRound(user: UserScope): Promise<void> {
    const { log } = this.#deps;
    const catalog = await this.#deps.fetchCatalog();
    const locals = await scanInstalledSkills(user.root);
    if (locals.length === 0) return log.info('[skill-update] 本机无可参与更新的 skill，本轮结束');

    const { updates, baselines } = planSkillUpdates({ catalog, locals, log });
    for (const { slug, origin } of baselines) {
      user.signal.throwIfAborted();
      await changeSkillOrigin(skillDir(user.root, slug), origin);
    }
    const adapted: string[] = [];
    for (const { slug, origin } of updates) {
      if (await isAdapted(skillDir(user.root, slug), origin)) adapted.push(slug);
    }
    if (adapted.length > 0) log.info(`[skill-update] 用户已修改，不自动更新: ${adapted.join(',')}`);
    const wanted = updates.filter(({ slug }) => !adapted.includes(slug));
    const failed = this.#state.failed.filter((failure) => wanted.some(({ slug }) => slug === failure.slug));
    this.#setState({ adapted, failed });

    const due = wanted.filter(({ slug }) => (this.#failures.get(slug)?.pausedUntil ?? 0) <= Date.now());
    const isBusy = due.length > 0 && this.#deps.isWorking();
    if (isBusy) log.info('[skill-update] 有任务正在进行，更新等任务结束后安装');
    else await this.#applyAll(user, due);
    user.signal.throwIfAborted();
    this.#postpone(isBusy && !this.#isStopped ? due.length : 0);
    this.#setState({ lastCheckedAt: new Date().toISOString() });
  }

  async #applyAll(user: UserScope, items: SkillUpdateItem[]): Promise<void> {
    const { downloader, whileUnused, log } = this.#deps;
    const { signal } = user;
    let isReplaced = false;
    for (const item of items) {
      const { slug, name, reason } = item;
      try {
        signal.throwIfAborted();
        const outcome = await applyUpdate(user, item, downloader, log, whileUnused);
        signal.throwIfAborted();
        this.#forgetFailure(slug);
        if (outcome === 'unchanged') continue;
        isReplaced = true;
        this.#setState({ updated: [...this.#state.updated, { slug, name, at: new Date().toISOString(), reason }] });
        this.#deps.onSkillUpdated({ slug, name, reason });
      } catch (error) {
        signal.throwIfAborted();
        this.#markFailed(item, error);
      }
    }
    if (!isReplaced) return;
    await this.#deps
      .refreshSkills()
      .catch((error: unknown) => log.warn(`[skill-update] 热重扫技能列表失败: ${formatError(error)}`));
  }

  #forgetFailure(slug: string): void {
    if (!this.#failures.delete(slug)) return;
    this.#setState({ failed: this.#state.failed.filter((failure) => failure.slug !== slug) });
  }

  #markFailed({ slug, name }: SkillUpdateItem, error: unknown): void {
    const fails = (this.#failures.get(slug)?.fails ?? 0) + 1;
    this.#failures.set(slug, { fails, pausedUntil: fails >= FAIL_PAUSE_THRESHOLD ? Date.now() + FAIL_PAUSE_MS : 0 });
    this.#deps.log.warn(`[skill-update] 更新失败 ${slug}: ${formatError(error)}`);
    const others = this.#state.failed.filter((failure) => failure.slug !== slug);
    this.#setState({ failed: [...others, { slug, name, error: causeText(error), at: new Date().toISOString() }] });
  }

  /** A pack's address may expire during a long task, so the market is asked again afterwards. */
  #postpone(count: number): void {
    clearInterval(this.#idleTimer);
    const checkOnceIdle = () => {
      if (this.#deps.isWorking()) return;
      this.#postpone(0);
      void this.checkNow();
    };
    if (count > 0) this.#idleTimer = setInterval(checkOnceIdle, IDLE_POLL_MS);
    if (count !== this.#state.postponed) this.#setState({ postponed: count });
  }

  #setState(change: Partial<SkillUpdateState>): void {
    this.#state = { ...this.#state, ...change };
    this.#deps.onChanged(this.getState());
  }
}
