/*
 * Keeps the signed-in account's points and membership in one snapshot, and fetches order records
 * and checkout URLs for it. `refresh` runs the queries, merges their results into the previous
 * snapshot with `nextSnapshot` and hands each new snapshot to the change handlers. `reset` empties
 * the state at sign-out and makes a refresh that is still running discard its result. Requests
 * share one helper that supplies the credential and the network route.
 */
import type { Agent } from 'node:http';
import { type Log, type NetworkRoutes, formatError } from '#core/base';
import type { BillingSnapshot, OrderRecordsPage } from '#shared/account/billing';
import { membershipModeOf } from '#shared/account/membership';
import { TAMSEL_PREMIUM_AGENT_ID } from '#shared/account/protocol';
import { type MarketAccount, type MarketAuth, callWithMarketAuth } from '../market/market-auth.ts';
import type { AccountServices } from '../services.ts';
import { type SkuInfoResult, queryAgentSkuInfo, queryMembershipControl, queryOrderOperate } from './points-queries.ts';
import { nextSnapshot } from './snapshot.ts';
import { type Handler, emit, subscribe } from './subscribers.ts';

const FRESH_FOR_MS = 60_000;

export interface PointsAccountDeps {
  log: Log;
  locker: MarketAccount;
  routes: NetworkRoutes;
  services(): AccountServices;
  appVersion: string;
}

/** The signed-in account's points and membership. */
export class PointsAccount {
  protected readonly deps: PointsAccountDeps;
  protected readonly prdVer: string;
  readonly #changeHandlers = new Set<Handler<BillingSnapshot>>();
  /**
   * Running queries by page and size, so that identical requests share one promise.
   */
  readonly #orderQueries = new Map<string, Promise<OrderRecordsPage>>();
  /**
   * `updatedAt: 0` makes the initial state outdated, so the first balance request triggers a
   * refresh.
   */
  #snapshot: BillingSnapshot = { points: 0, loading: false, updatedAt: 0 };
  #refreshing: Promise<BillingSnapshot> | undefined;
  /**
   * Set when a checkout URL is handed out, since nothing here learns whether a payment followed.
   */
  #mayHavePaid = false;
  /** Incremented on reset, so that pending results for the previous user are discarded. */
  #generation = 0;

  constructor(deps: PointsAccountDeps) {
    const version = deps.appVersion.trim();
    this.deps = deps;
    this.prdVer = version && `1.${version}`;
  }

  getSnapshot(): BillingSnapshot {
    // A copy, so callers can't change the stored state.
    return structuredClone(this.#snapshot);
  }

  onChanged(handler: Handler<BillingSnapshot>): () => void {
    return subscribe(this.#changeHandlers, handler);
  }

  /** Whether the balance may have changed since it was loaded. */
  isOutdated(): boolean {
    const { error, updatedAt } = this.#snapshot;
    // An age of exactly 60,000 ms is still fresh. An error makes the snapshot outdated at any age.
    return this.#mayHavePaid || error !== undefined || Date.now() - updatedAt > FRESH_FOR_MS;
  }

  /** Never rejects. Concurrent callers share one refresh. */
  refresh(): Promise<BillingSnapshot> {
    this.#refreshing ??= this.#reload();
    return this.#refreshing;
  }

  /** Clears the state of the account that signed out. */
  reset(): void {
    // Must change along with `#refreshing`: the next `refresh` then starts its own run, while the
    // old one sees a different number and stops.
    this.#generation += 1;
    this.#refreshing = undefined;
    this.#orderQueries.clear();
    this.#publish({
      points: 0,
      loading: false,
      updatedAt: Date.now(),
      privilegeList: [],
      membershipMode: 'none',
      memberActive: false,
      legacyPoints: 0,
      tamselPoints: 0,
      displayPoints: 0,
    });
  }

  async #reload(): Promise<BillingSnapshot> {
    const { log } = this.deps;
    const generation = this.#generation;
    // Cleared before the queries, not after, so a checkout opened while they run still marks the
    // balance as outdated.
    this.#mayHavePaid = false;
    // Drops the old error but keeps the known points on display during loading.
    const { error: _previousError, ...known } = this.#snapshot;
    this.#publish({ ...known, loading: true });

    let failure: string | undefined;
    const fail = (text: string) => (error: unknown) => {
      // Only the first failure reaches the snapshot; each one is logged. The handler returns
      // nothing, so a failed query yields `undefined`.
      failure ??= formatError(error);
      log.warn(`[billing] ${text}: ${formatError(error)}`);
    };
    // Runs ahead of the other two because the benefit query is skipped when this one fails.
    const probe = await this.#querySkuInfo(TAMSEL_PREMIUM_AGENT_ID).catch(fail('新Pelvo会员探测失败'));
    const [isBenefitOn, legacy] = await Promise.all([
      probe && this.#queryTamselBenefit().catch(fail('新会员权益开关查询失败')),
      this.#querySkuInfo(this.deps.services().platformAgentId).catch(fail('积分查询失败')),
    ]);
    // Returns before touching `#refreshing`, which may by now hold the next user's refresh.
    if (generation !== this.#generation) return this.getSnapshot();

    // An undefined field means that the query failed or was skipped, which `nextSnapshot` must
    // tell apart from `false` or zero points.
    const results = {
      premium: probe?.tamselPremium,
      isBenefitOn: isBenefitOn ?? undefined,
      legacy: legacy ?? undefined,
      error: failure,
    };
    const snapshot = nextSnapshot(this.#snapshot, results);
    // Cleared before publishing, so a handler that calls `refresh` starts a new run instead of
    // receiving this finished one.
    this.#refreshing = undefined;
    this.#publish(snapshot);
    if (failure === undefined) {
      const { points, membershipMode = 'legacy', memberActive } = snapshot;
      const { tamselPoints = 0, legacyPoints = 0, displayPoints = 0 } = snapshot;
      const parts = `tamselPoints=${tamselPoints} legacyPoints=${legacyPoints} displayPoints=${displayPoints}`;
      log.info(`[billing] 刷新完成 points=${points} mode=${membershipMode} active=${memberActive} ${parts}`);
    }
    return this.getSnapshot();
  }

  #publish(snapshot: BillingSnapshot): void {
    this.#snapshot = snapshot;
    emit(this.#changeHandlers, snapshot);
  }

  /** Fetches one page of the points history. */
  fetchOrderRecords(pageNo = 1, pageSize = 50, source = ''): Promise<OrderRecordsPage> {
    // `source` is not part of the key because it only prefixes log lines. A caller that joins a
    // running query is logged under the first caller's source.
    const key = `${pageNo}:${pageSize}`;
    const running = this.#orderQueries.get(key);
    if (running) return running;
    const query = this.#queryOrderRecords(pageNo, pageSize, source).finally(() => {
      // After `reset` the same key may hold a newer query, which the old one must not delete when
      // it settles.
      if (this.#orderQueries.get(key) === query) this.#orderQueries.delete(key);
    });
    this.#orderQueries.set(key, query);
    return query;
  }

  /** Returns the URL of the membership checkout page and marks the balance as outdated. */
  checkoutUrl(): string {
    const { billing, platformAgentId } = this.deps.services();
    // Set as soon as the URL is built, so the next balance request reloads even within the 60
    // seconds.
    this.#mayHavePaid = true;
    return `${billing.checkout}&agentId=${platformAgentId}&uid=${encodeURIComponent(this.deps.locker.getUid() ?? '')}`;
  }

  #queryOrderRecords(pageNo: number, pageSize: number, source: string): Promise<OrderRecordsPage> {
    const { orderOperate: url, mediaIds } = this.deps.services().billing;
    // Legacy packages have their own records, which the "all" search would omit.
    const isPremiumOnly = membershipModeOf(this.#snapshot) === 'tamsel' && !this.#snapshot.legacyPoints;
    const prefix = source && `[${source}] `;
    return this.request(url, (auth, agent) =>
      queryOrderOperate(auth, {
        url,
        agent,
        pageNo,
        pageSize,
        prdVer: this.prdVer,
        ...(isPremiumOnly && { searchType: 'all', mediaIds }),
        onLog: (line) => this.deps.log.info(prefix + line),
      }),
    );
  }

  #querySkuInfo(agentId: string): Promise<SkuInfoResult> {
    const url = this.deps.services().billing.privilegeQuery;
    return this.request(url, (auth, agent) => queryAgentSkuInfo(auth, { ...this.#queryOptions(url, agent), agentId }));
  }

  #queryTamselBenefit(): Promise<boolean> {
    const url = this.deps.services().billing.membershipControl;
    return this.request(url, (auth, agent) => queryMembershipControl(auth, this.#queryOptions(url, agent)));
  }

  #queryOptions(url: string, agent?: Agent) {
    return { url, agent, prdVer: this.prdVer, onLog: (line: string) => this.deps.log.info(line) };
  }

  /**
   * `run` receives the credential as an argument and should read the account from it, not from the
   * locker, which may have changed since.
   */
  protected request<T>(url: string, run: (auth: MarketAuth, agent?: Agent) => Promise<T>): Promise<T> {
    const { locker, routes } = this.deps;
    return callWithMarketAuth(locker, url, (auth) => routes.requestWithProxyFallback(url, (agent) => run(auth, agent)));
  }
}
