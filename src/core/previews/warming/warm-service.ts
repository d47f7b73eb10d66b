import { opendir, stat } from 'node:fs/promises';
import { checkOnDrive, realPath } from '#core/base';
import { mapLimited, singleFlight } from '#shared/lib/async';
import { canonicalizeRoots, pathKey } from './roots.ts';
import { WarmQueue, type WarmQueueDeps, emptyCounts } from './warm-queue.ts';

export interface WarmServiceDeps extends WarmQueueDeps {
  roots(): Promise<string[]>;
}

export const DOCX_WARM_SCAN_INTERVAL_MS = 60_000;
const MAX_SCAN_DEPTH = 8;
const MAX_WARM_ROOTS = 64;
/** Bounds the work of walking a large folder, such as a whole drive, again and again. */
const MAX_ENTRIES_PER_INTERVAL = 20_000;
const ROOT_FAILURE_THRESHOLD = 2;
const ROOT_CHECK_CONCURRENCY = 8;
const SKIP_DIRS = new Set(['.git', 'node_modules', '.zarn-thumb', 'preview-docx-cache']);

/**
 * Converts the documents in the user's folders in the background, so that a preview finds its PDF in the cache. It looks
 * for them again and again instead of watching the folders. On Windows, a watched folder can't be moved with the one
 * above it, nor can its drive be ejected.
 */
export class DocxWarmService {
  readonly #deps: WarmServiceDeps;
  readonly #stopped = new AbortController();
  readonly #queue: WarmQueue;
  readonly #rootFailures = new Map<string, number>();
  #lastCanonicalRootKeys = '';
  /** The number of rounds to leave out after a long one. */
  #pausedRounds = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: WarmServiceDeps) {
    this.#deps = deps;
    this.#queue = new WarmQueue(deps, this.#stopped.signal);
  }

  get #isStopped(): boolean {
    return this.#stopped.signal.aborted;
  }

  start(): void {
    if (this.#timer || this.#isStopped) return;
    this.#timer = setInterval(() => void this.refresh(), DOCX_WARM_SCAN_INTERVAL_MS).unref();
    void this.refresh();
  }

  /** A stopped service can't be started again. */
  stop(): void {
    this.#stopped.abort();
    clearInterval(this.#timer);
  }

  /** Updates the roots and warms them. Concurrent calls share one round. A failure is left to the next round. */
  readonly refresh = singleFlight(() => this.#refresh().catch(() => undefined));

  async #refresh(): Promise<void> {
    this.#log('roots-refresh-start');
    // Previews look up the PDF by the document's real path.
    const real = await mapLimited(await this.#deps.roots(), ROOT_CHECK_CONCURRENCY, (root) =>
      checkOnDrive(root, () => realPath(root)).catch(() => root),
    );
    const { roots, merged } = canonicalizeRoots(this.#deps.folders, real);
    if (this.#isStopped) return;
    const eligible = this.#dropFailing(roots);
    const kept = eligible.slice(0, MAX_WARM_ROOTS);
    const valid = await mapLimited(kept, ROOT_CHECK_CONCURRENCY, (root) => this.#validate(root));
    if (this.#isStopped) return;

    const [capped, unavailable] = [eligible.length - kept.length, roots.length - eligible.length];
    const skipped = valid.filter((isValid) => !isValid).length;
    if (capped > 0) this.#log('roots-capped', { dropped: capped, max: MAX_WARM_ROOTS });
    this.#log('roots-refresh-complete', { roots: kept.length, merged, capped, unavailable, skipped });
    if (this.#pausedRounds > 0) {
      this.#pausedRounds -= 1;
      return;
    }
    const readable = kept.filter((_, index) => valid[index]);
    await this.#runRound(readable, {
      roots: kept.length,
      rootsMerged: merged,
      rootsCapped: capped,
      rootsUnavailable: unavailable,
      rootsSkipped: skipped,
    });
  }

  /** A root that keeps failing is tried again only when the set of roots changes. */
  #dropFailing(roots: string[]): string[] {
    const keyOf = (root: string) => pathKey(this.#deps.folders, root);
    const keys = roots.map(keyOf).toSorted().join('\0');
    if (keys !== this.#lastCanonicalRootKeys) {
      this.#rootFailures.clear();
      this.#pausedRounds = 0;
    }
    this.#lastCanonicalRootKeys = keys;
    return roots.filter((root) => (this.#rootFailures.get(keyOf(root)) ?? 0) < ROOT_FAILURE_THRESHOLD);
  }

  async #validate(root: string): Promise<boolean> {
    const key = pathKey(this.#deps.folders, root);
    try {
      if (!(await checkOnDrive(root, () => stat(root))).isDirectory()) throw new Error('not a folder');
      this.#rootFailures.delete(key);
      return true;
    } catch {
      this.#rootFailures.set(key, (this.#rootFailures.get(key) ?? 0) + 1);
      return false;
    }
  }

  async #runRound(roots: string[], rootFigures: Record<string, number>): Promise<void> {
    const startedAt = performance.now();
    const queue = this.#queue;
    queue.counts = emptyCounts();
    let entries = 0;
    for (const root of roots) entries += await this.#scanDir(root, 0);
    this.#pausedRounds = Math.floor(entries / MAX_ENTRIES_PER_INTERVAL);
    await queue.drained();
    if (this.#isStopped) return;
    const elapsedMs = Math.round(performance.now() - startedAt);
    this.#log('warm-round', { ...rootFigures, entries, ...queue.counts, pending: queue.size, elapsedMs });
    const intervalMs = DOCX_WARM_SCAN_INTERVAL_MS;
    if (elapsedMs > intervalMs) this.#log('warm-scan-overrun', { elapsedMs, intervalMs });
  }

  /** Returns the number of entries seen. */
  async #scanDir(dir: string, level: number): Promise<number> {
    if (this.#isStopped || level > MAX_SCAN_DEPTH) return 0;
    let entries = 0;
    try {
      for await (const entry of await opendir(dir)) {
        if (this.#isStopped) break;
        entries += 1;
        const path = this.#deps.folders.path.join(dir, entry.name);
        if (entry.isFile()) await this.#queue.enqueue(path);
        else if (entry.isDirectory() && !SKIP_DIRS.has(entry.name)) entries += await this.#scanDir(path, level + 1);
      }
    } catch {
      // An unreadable folder is skipped.
    }
    return entries;
  }

  #log(event: string, fields: Record<string, string | number> = {}): void {
    this.#deps.log([event, ...Object.entries(fields).map(([name, value]) => `${name}=${value}`)].join(' '));
  }
}
