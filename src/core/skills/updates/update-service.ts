import { type UserScope, formatError } from '#core/base';
import { delay, singleFlight } from '#shared/lib/async';
import type { SkillUpdateState } from '#shared/skills/skills';
import { builtinSkillSlugs } from '../builtin/manifest.ts';
import { type SkillLog, skillDir } from '../folders.ts';
import { scanInstalledSkills } from '../install/installed.ts';
import type { Downloader } from '../install/market-install.ts';
import type { WhileUnused } from '../install/swap.ts';
import { writeSkillOrigin } from '../packs/origin.ts';
import { applyUpdate } from './apply-update.ts';
import { type SkillCatalogEntry, type SkillUpdateItem, planSkillUpdates } from './catalog.ts';

const HOUR_MS = 3_600_000;
const SKILL_UPDATE_INITIAL_DELAY_MS = 60_000;
const SKILL_UPDATE_INTERVAL_MS = 6 * HOUR_MS;
const RUN_IDLE_WAIT_MAX_MS = 10 * 60_000;
const RUN_IDLE_POLL_MS = 500;
const FAIL_PAUSE_THRESHOLD = 3;
const FAIL_PAUSE_MS = 24 * HOUR_MS;

export interface SkillUpdateDeps {
  /** The stored switch. */
  enabled: boolean;
  setSkillAutoUpdate(enabled: boolean): Promise<void>;
  /** Throws if nobody is signed in. */
  user(): UserScope;
  resourcesDir: string;
  fetchCatalog(): Promise<ReadonlyMap<string, SkillCatalogEntry>>;
  downloader: Downloader;
  whileUnused?: WhileUnused;
  hasActiveRun(): boolean;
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

  constructor(deps: SkillUpdateDeps) {
    this.#deps = deps;
    this.#state = { enabled: deps.enabled, checking: false, updated: [], failed: [] };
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
  }

  /** Forgets the results, so that the next user doesn't see which skills this one has. */
  forgetUser(): void {
    this.#failures.clear();
    this.#setState({ updated: [], failed: [], lastCheckedAt: undefined });
  }

  /** Concurrent calls share one check. Never rejects. */
  readonly checkNow = singleFlight(async () => {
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
    const { resourcesDir, log } = this.#deps;
    const catalog = await this.#deps.fetchCatalog();
    const builtinSlugs = await builtinSkillSlugs(resourcesDir);
    const locals = await scanInstalledSkills(user.root);
    if (locals.length === 0) return log.info('[skill-update] 本机无可参与更新的 skill，本轮结束');

    const { updates, baselines } = planSkillUpdates({ catalog, locals, builtinSlugs, log });
    for (const { slug, sourceUrl } of baselines) {
      user.signal.throwIfAborted();
      const { source = 'builtin', packMd5, signed } = locals.find((local) => local.slug === slug)?.origin ?? {};
      await writeSkillOrigin(skillDir(user.root, slug), { source, sourceUrl, packMd5, signed });
    }
    const due = updates.filter(({ slug }) => (this.#failures.get(slug)?.pausedUntil ?? 0) <= Date.now());
    if (due.length > 0) {
      if (await this.#waitForIdleRun(user.signal)) await this.#applyAll(user, due);
      else log.info('[skill-update] 对话持续繁忙，本轮更新顺延到下个周期');
    }
    user.signal.throwIfAborted();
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
        this.#markFailed(item, formatError(error));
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

  #markFailed({ slug, name }: SkillUpdateItem, error: string): void {
    const fails = (this.#failures.get(slug)?.fails ?? 0) + 1;
    this.#failures.set(slug, { fails, pausedUntil: fails >= FAIL_PAUSE_THRESHOLD ? Date.now() + FAIL_PAUSE_MS : 0 });
    this.#deps.log.warn(`[skill-update] 更新失败 ${slug}: ${error}`);
    const others = this.#state.failed.filter((failure) => failure.slug !== slug);
    this.#setState({ failed: [...others, { slug, name, error, at: new Date().toISOString() }] });
  }

  async #waitForIdleRun(signal: AbortSignal): Promise<boolean> {
    const deadline = Date.now() + RUN_IDLE_WAIT_MAX_MS;
    while (this.#deps.hasActiveRun()) {
      if (Date.now() > deadline) return false;
      await delay(RUN_IDLE_POLL_MS, signal);
    }
    return true;
  }

  #setState(change: Partial<SkillUpdateState>): void {
    this.#state = { ...this.#state, ...change };
    this.#deps.onChanged(this.getState());
  }
}
