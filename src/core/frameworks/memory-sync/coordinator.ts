import { randomUUID } from 'node:crypto';
import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { type DeviceSummary, isCount, isSha256Hash, MEMORY_LIMITS, type MemoryCloudAdapter } from './cloud-adapter.ts';
import type { FusedMemoryFileStore } from './fused-file.ts';
import type { Direction, MemorySyncSettingsStore, ThrottleState } from './settings.ts';

const POLL_INTERVAL_MS = 30 * 60_000;
const REQUEST_TIMEOUT_MS = 15_000;
/** A longer timer would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;
const UNTHROTTLED: ThrottleState = { push: { cycleMs: 0, lastMs: 0 }, fetch: { cycleMs: 0, lastMs: 0 } };

type RunReason = 'startup' | 'timer' | 'rerun';

interface RuntimeStats {
  lastObservedSourceHash?: string;
  lastPushedSourceHash?: string;
  lastPushSuccessAtMs?: number;
  lastFetchSuccessAtMs?: number;
  lastFetchedContentHash?: string;
}

export interface MemorySyncDeps {
  userId: string;
  cloud: Pick<MemoryCloudAdapter, 'isReady' | 'pushSnapshot' | 'fetchFused' | 'cancel'>;
  fusedFile: Pick<FusedMemoryFileStore, 'replace'>;
  settings: Pick<MemorySyncSettingsStore, 'ensureThrottleConfig' | 'readThrottleState' | 'writeLastTime'>;
  /** Reads this device's summary from the memory sidecar. */
  load(request: { userId: string; traceId: string; signal: AbortSignal }): Promise<DeviceSummary & { userId: string }>;
  log: Pick<Log, 'info' | 'warn'>;
}

/** Pushes this device's summary and fetches the fused one on a timer, for one user. It is started once. */
export class MemorySyncCoordinator {
  readonly #deps: MemorySyncDeps;
  readonly #controller = new AbortController();
  #pollIntervalMs = POLL_INTERVAL_MS;
  #timer: NodeJS.Timeout | undefined;
  #running: Promise<void> | undefined;
  #rerunRequested = false;
  readonly #stats: RuntimeStats = {};

  constructor(deps: MemorySyncDeps) {
    this.#deps = deps;
  }

  /** Resolves once the first cycle has ended. */
  start(): Promise<void> {
    const { settings } = this.#deps;
    const prepare = async () => {
      await settings.ensureThrottleConfig();
      this.#adoptCycles(await settings.readThrottleState());
    };
    this.#running = this.#attempt('节流配置初始化失败', prepare).then(() => this.#run('startup'));
    return this.#running;
  }

  /** Resolves once a running cycle has ended. */
  async stop(): Promise<void> {
    this.#controller.abort();
    clearTimeout(this.#timer);
    this.#deps.cloud.cancel('memory sync coordinator stopped');
    await this.#running;
  }

  /** Runs a cycle now. Requests during a cycle fold into one further cycle. */
  requestRun(reason: RunReason): void {
    if (this.#controller.signal.aborted) return;
    clearTimeout(this.#timer);
    if (this.#running) this.#rerunRequested = true;
    else this.#running = this.#run(reason);
  }

  getRuntimeStats(): RuntimeStats {
    return { ...this.#stats };
  }

  async #run(first: RunReason): Promise<void> {
    let reason = first;
    do {
      this.#rerunRequested = false;
      await this.#attempt('周期失败', () => this.#runCycle(reason));
      reason = 'rerun';
    } while (this.#rerunRequested);
    this.#running = undefined;
    if (this.#controller.signal.aborted) return;
    this.#timer = setTimeout(() => this.requestRun('timer'), Math.min(this.#pollIntervalMs, MAX_TIMER_MS));
  }

  async #runCycle(reason: RunReason): Promise<void> {
    if (!this.#deps.cloud.isReady()) return;
    const state =
      (await this.#attempt('读取节流状态失败', () => this.#deps.settings.readThrottleState())) ?? UNTHROTTLED;
    this.#controller.signal.throwIfAborted();
    this.#adoptCycles(state);
    if (reason === 'startup') this.#logCycles(state);
    const [mayPush, mayFetch] = [isDue(state.push), isDue(state.fetch)];
    if (mayPush) await this.#attempt(`Push 跳过或失败 reason=${reason}`, () => this.#push());
    if (mayFetch) await this.#attempt('Fetch 失败，保留本地融合文件', () => this.#fetch());
  }

  async #push(): Promise<void> {
    const { summaryMarkdown, sourceHash, generatedAtMs } = await this.#loadLocal();
    this.#controller.signal.throwIfAborted();
    this.#stats.lastObservedSourceHash = sourceHash;
    if (sourceHash === this.#stats.lastPushedSourceHash) return;
    await this.#deps.cloud.pushSnapshot({ summaryMarkdown, sourceHash, generatedAtMs }, this.#requestOptions());
    this.#stats.lastPushedSourceHash = sourceHash;
    this.#stats.lastPushSuccessAtMs = Date.now();
    await this.#recordThrottleTime('push');
  }

  async #fetch(): Promise<void> {
    const { cloud, fusedFile, log } = this.#deps;
    const fused = await cloud.fetchFused(this.#requestOptions());
    this.#controller.signal.throwIfAborted();
    this.#stats.lastFetchSuccessAtMs = Date.now();
    const result = fused.kind === 'found' ? await fusedFile.replace(fused.summaryMarkdown) : undefined;
    if (result) this.#stats.lastFetchedContentHash = result.contentHash;
    await this.#recordThrottleTime('fetch');
    if (result?.kind !== 'replaced' || this.#controller.signal.aborted) return;
    log.info(`[memory-sync] 融合文件已替换 hash=${result.contentHash.slice(0, 8)}… bytes=${result.contentBytes}`);
  }

  async #loadLocal(): Promise<DeviceSummary> {
    const { userId } = this.#deps;
    const local = await this.#deps.load({
      userId,
      traceId: `memory-sync-${randomUUID()}`,
      signal: this.#controller.signal,
    });
    if (local.userId !== userId) throw new Error('Ostrum global summary userId 不匹配');
    if (!isSha256Hash(local.sourceHash)) throw new Error('Ostrum global summary sourceHash 非法');
    if (!isCount(local.generatedAtMs)) throw new Error('Ostrum global summary generatedAtMs 非法');
    const limit = MEMORY_LIMITS.localSummary;
    if (Buffer.byteLength(local.summaryMarkdown) > limit) throw new Error(`本地摘要超过上限 ${limit} bytes`);
    return local;
  }

  #recordThrottleTime(direction: Direction): Promise<void> {
    return this.#attempt(`记录 ${direction} 节流时间失败`, () =>
      this.#deps.settings.writeLastTime(direction, Date.now()),
    );
  }

  #requestOptions() {
    return { timeoutMs: REQUEST_TIMEOUT_MS, requestId: randomUUID(), signal: this.#controller.signal };
  }

  #adoptCycles({ push, fetch }: ThrottleState): void {
    if (push.cycleMs > 0 && fetch.cycleMs > 0) this.#pollIntervalMs = Math.min(push.cycleMs, fetch.cycleMs);
  }

  #logCycles({ push, fetch }: ThrottleState): void {
    const minutes = (ms: number) => `${Math.round(ms / 60_000)}分钟`;
    const cycles = `globalSummaryPushCycleTime=${minutes(push.cycleMs)} globalSummaryFetchCycleTime=${minutes(fetch.cycleMs)}`;
    this.#deps.log.info(`[memory-sync] 节流配置已加载：${cycles} 轮询间隔=${minutes(this.#pollIntervalMs)}`);
  }

  /** Runs a step and logs its failure. After `stop`, it does neither. */
  async #attempt<T>(failure: string, step: () => Promise<T>): Promise<T | undefined> {
    const { signal } = this.#controller;
    try {
      return signal.aborted ? undefined : await step();
    } catch (error) {
      if (!signal.aborted) this.#deps.log.warn(`[memory-sync] ${failure}: ${errorMessage(error)}`);
      return undefined;
    }
  }
}

/** A last time in the future means that the clock was set back, and counts as none. */
function isDue({ cycleMs, lastMs }: ThrottleState[Direction]): boolean {
  const elapsed = Date.now() - lastMs;
  return elapsed < 0 || elapsed >= cycleMs;
}
