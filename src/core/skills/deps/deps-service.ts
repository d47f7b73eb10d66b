import { type UserScope, formatError } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import type { SkillDepsState } from '#shared/skills/skills';
import { loadSkillsManifest } from '../builtin/manifest.ts';
import { looksLikeSkillDir, skillDir } from '../folders.ts';
import { scanInstalledSkills } from '../install/installed.ts';
import { ensureNodeDeps } from './node-deps.ts';
import { PythonCooldownError, PythonInstaller } from './python-deps.ts';
import { type SkillDepsScan, buildUnionRequirements, scanSkillDeps } from './scan.ts';
import { openDepsStamp } from './stamp.ts';
import type { DepsTools } from './tools.ts';

const RETRY_DELAYS_MS = [30_000, 2 * 60_000, 10 * 60_000];
const RELEASE_TIMEOUT_MS = 10_000;

export interface SkillDepsDeps extends DepsTools {
  /** Its signal ends a running npm or pip. */
  user(): UserScope | undefined;
  resourcesDir: string;
  /** Called after Python packages were installed. */
  onPythonInstalled(): void;
  /** Receives all states after each change. */
  onChanged?(states: Record<string, SkillDepsState>): void;
}

/** Installs the dependencies that skills declare, one skill at a time. */
export class SkillDepsService {
  readonly #deps: SkillDepsDeps;
  readonly #python: PythonInstaller;
  /** The waiting slugs in order, and whether each is a manual request. */
  readonly #queue = new Map<string, boolean>();
  readonly #failCounts = new Map<string, number>();
  readonly #retryTimers = new Map<string, NodeJS.Timeout>();
  readonly #states = new Map<string, SkillDepsState>();
  /** The skill whose npm packages are being installed. */
  #npm: { slug: string; abort: AbortController; ended: Promise<unknown> } | undefined;
  #draining = false;
  #fullScanQueued = false;
  /** The Python install that all skills of the current drain share. */
  #pyRound: { key: string; promise: Promise<boolean> } | undefined;

  constructor(deps: SkillDepsDeps) {
    this.#deps = deps;
    this.#python = new PythonInstaller(deps);
  }

  /**
   * Queues the user's built-in skills, and those whose npm packages may be missing: a market skill may still have been
   * waiting when its user left, and any other install may have been cut off.
   */
  async scanAll(): Promise<void> {
    const user = this.#deps.user();
    if (!user || (this.#fullScanQueued && this.#queue.size > 0)) return;
    this.#fullScanQueued = true;
    const { skills } = await openDepsStamp(user.root)
      .read()
      .catch(() => ({ skills: {} }));
    const installed = await scanInstalledSkills(user.root);
    const market = installed.filter(({ origin }) => origin?.source === 'market').map(({ slug }) => slug);
    const slugs: string[] = [];
    for (const slug of new Set([...(await this.#builtinSlugs()), ...market, ...Object.keys(skills)]))
      if (await looksLikeSkillDir(skillDir(user.root, slug))) slugs.push(slug);
    // `stop` may have been called meanwhile.
    if (this.#fullScanQueued) for (const slug of slugs) this.enqueue(slug);
  }

  enqueue(slug: string, { retry, reason }: { retry?: boolean; reason?: string } = {}): void {
    const isManual = retry === true || reason === 'user';
    if (isManual) {
      this.#failCounts.delete(slug);
      clearTimeout(this.#retryTimers.get(slug));
      this.#setState(slug, { status: 'installing' });
    }
    this.#queue.set(slug, isManual || this.#queue.get(slug) === true);
    void this.#drain();
  }

  /**
   * Cancels the skill's install before its folder is moved, which Windows refuses while npm runs in it. Returns whether
   * the skill was waiting or npm was running.
   */
  async release(slug: string): Promise<boolean> {
    const wasQueued = this.#queue.delete(slug);
    if (wasQueued) this.#setState(slug);
    if (this.#npm?.slug !== slug) return wasQueued;
    this.#npm.abort.abort();
    await withTimeout(this.#npm.ended, RELEASE_TIMEOUT_MS, () => undefined);
    return true;
  }

  /** The skill in hand is finished. */
  stop(): void {
    this.#queue.clear();
    this.#states.clear();
    this.#failCounts.clear();
    this.#deps.onChanged?.({});
    this.#fullScanQueued = false;
    this.#pyRound = undefined;
    for (const timer of this.#retryTimers.values()) clearTimeout(timer);
    this.#retryTimers.clear();
  }

  getState(): Record<string, SkillDepsState> {
    return structuredClone(Object.fromEntries(this.#states));
  }

  async #drain(): Promise<void> {
    if (this.#draining) return;
    this.#draining = true;
    // The iterator also yields the slugs that are queued meanwhile.
    for (const [slug, isManual] of this.#queue) {
      this.#queue.delete(slug);
      const user = this.#deps.user();
      if (user) await this.#process(slug, user, isManual).catch((error: unknown) => this.#fail(slug, [error]));
    }
    this.#draining = false;
    this.#pyRound = undefined;
  }

  async #process(slug: string, user: UserScope, isManual: boolean): Promise<void> {
    const scan = await scanSkillDeps(slug, skillDir(user.root, slug));
    if (!scan) return this.#setState(slug, { status: 'ok' });
    this.#setState(slug, { status: 'installing' });
    const errors: unknown[] = [];
    const failed = (error: unknown) => void errors.push(error);
    const abort = new AbortController();
    const signal = AbortSignal.any([user.signal, abort.signal]);
    const ended = ensureNodeDeps(scan, { ...user, signal }, this.#deps).catch(failed);
    this.#npm = { slug, abort, ended };
    const didNode = await ended;
    this.#npm = undefined;
    if (abort.signal.aborted) return this.#setState(slug);
    const didPython =
      scan.python && !user.signal.aborted && (await this.#ensurePythonDeps(user, isManual).catch(failed));
    if (user.signal.aborted) return this.#setState(slug);
    if (errors.length > 0) return this.#fail(slug, errors);
    this.#failCounts.delete(slug);
    this.#setState(slug, { status: 'ok', updatedAt: new Date().toISOString() });
    if (didNode || didPython) this.#deps.log.info(`[skill-deps] ${slug} 依赖已就绪`);
  }

  /** All skills share one environment, so only the built-in ones may add packages to it. */
  async #ensurePythonDeps(user: UserScope, isManual: boolean): Promise<boolean> {
    const { programs, log, onPythonInstalled } = this.#deps;
    const union = buildUnionRequirements(await this.#collectSkillDeps(user.root));
    if (union.lines.length === 0) return false;
    for (const conflict of union.conflicts) log.warn(`[skill-deps] requirements 冲突: ${conflict}`);
    const key = `${user.root}|${union.unionHash}|${programs.python}`;
    if (this.#pyRound?.key !== key) {
      const promise = this.#python.runPythonDeps(union, user, isManual).then((didWork) => {
        if (didWork) onPythonInstalled();
        return didWork;
      });
      this.#pyRound = { key, promise };
    }
    return this.#pyRound.promise;
  }

  async #collectSkillDeps(userRoot: string): Promise<SkillDepsScan[]> {
    const scans = (await this.#builtinSlugs()).map((slug) => scanSkillDeps(slug, skillDir(userRoot, slug)));
    return (await Promise.all(scans)).filter((scan) => scan !== null);
  }

  async #builtinSlugs(): Promise<string[]> {
    return (await loadSkillsManifest(this.#deps.resourcesDir))?.skills.map(({ slug }) => slug) ?? [];
  }

  #fail(slug: string, errors: unknown[]): void {
    const isCooldown = (error: unknown) => error instanceof PythonCooldownError;
    const message = errors.map((error) => (isCooldown(error) ? error.message : formatError(error))).join('；');
    this.#setState(slug, { status: 'failed', error: message, updatedAt: new Date().toISOString() });
    if (errors.every(isCooldown)) return;
    this.#deps.log.warn(`[skill-deps] ${slug} 依赖安装失败: ${message}`);
    this.#scheduleRetry(slug);
  }

  #scheduleRetry(slug: string): void {
    const count = (this.#failCounts.get(slug) ?? 0) + 1;
    this.#failCounts.set(slug, count);
    clearTimeout(this.#retryTimers.get(slug));
    const delayMs = RETRY_DELAYS_MS[count - 1];
    if (delayMs)
      this.#retryTimers.set(
        slug,
        setTimeout(() => this.enqueue(slug), delayMs),
      );
    else this.#deps.log.warn(`[skill-deps] ${slug} 依赖安装连续失败 ${count} 次，暂停重试直至下次触发`);
  }

  #setState(slug: string, state?: SkillDepsState): void {
    if (state) this.#states.set(slug, state);
    else this.#states.delete(slug);
    this.#deps.onChanged?.(this.getState());
  }
}
