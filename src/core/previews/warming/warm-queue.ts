import { stat } from 'node:fs/promises';
import type { FolderRules } from '#core/workspaces';
import type { ConversionOutcome } from '#shared/files/office-messages';
import { BoundedMap } from '#shared/lib/bounded-map';
import { pathKey } from './roots.ts';

export interface WarmQueueDeps {
  folders: FolderRules;
  convert(file: string, mtimeMs: number): Promise<ConversionOutcome>;
  isFromWeb(file: string): Promise<boolean>;
  log(line: string): void;
}

export const emptyCounts = () => ({ docx: 0, warmedSkips: 0, hits: 0, converted: 0, failed: 0, skipped: 0 });

const QUEUE_CAPACITY = 32;
const WARMED_LIMIT = 20_000;
/** A name that begins with "~$" is Word's owner file for an open document. */
const DOCX_RE = /^(?!~\$).*\.doc[xm]$/is;

/** Converts documents one at a time, and remembers the versions that are in the cache. */
export class WarmQueue {
  counts = emptyCounts();
  readonly #deps: WarmQueueDeps;
  readonly #stopped: AbortSignal;
  readonly #pending = new Set<string>();
  /** Maps a path key to the rounded mtime of the version that was last warmed. */
  readonly #warmed = new BoundedMap<number>(WARMED_LIMIT);
  readonly #capacityWaiters: (() => void)[] = [];
  #pumping: Promise<void> | undefined;

  constructor(deps: WarmQueueDeps, stopped: AbortSignal) {
    this.#deps = deps;
    this.#stopped = stopped;
    stopped.addEventListener('abort', () => {
      this.#pending.clear();
      this.#wakeWaiters();
    });
  }

  get size(): number {
    return this.#pending.size;
  }

  /** Waits for room in the queue. Files other than documents are ignored. */
  async enqueue(file: string): Promise<void> {
    if (!DOCX_RE.test(this.#deps.folders.path.basename(file))) return;
    while (this.#pending.size >= QUEUE_CAPACITY) {
      await new Promise<void>((resolve) => this.#capacityWaiters.push(resolve));
    }
    if (this.#stopped.aborted) return;
    this.#pending.add(file);
    this.counts.docx += 1;
    this.#pumping ??= this.#drainPending();
  }

  async drained(): Promise<void> {
    await this.#pumping;
  }

  async #drainPending(): Promise<void> {
    // The iteration also visits the files that are added meanwhile.
    for (const file of this.#pending) {
      this.#pending.delete(file);
      this.#wakeWaiters();
      await this.#warmOne(file).catch(() => (this.counts.failed += 1));
    }
    this.#pumping = undefined;
  }

  async #warmOne(file: string): Promise<void> {
    const { folders, convert, isFromWeb, log } = this.#deps;
    const found = await stat(file);
    if (this.#stopped.aborted || !found.isFile()) return;
    // The content is only in a cloud folder, and reading it would download it.
    if (found.size > 0 && found.blocks === 0) {
      this.counts.skipped += 1;
      return;
    }
    const key = pathKey(folders, file);
    const version = Math.round(found.mtimeMs);
    if (this.#warmed.get(key) === version) {
      this.counts.warmedSkips += 1;
      return;
    }
    // An office program is given a stranger's document only if the user opens it.
    if (await isFromWeb(file)) {
      this.counts.skipped += 1;
      return;
    }
    const outcome = await convert(file, found.mtimeMs);
    if (this.#stopped.aborted) return;
    this.counts[outcome === 'hit' ? 'hits' : outcome] += 1;
    if (outcome === 'hit' || outcome === 'converted') this.#warmed.set(key, version);
    if (outcome === 'converted') log(`warm-complete path=${JSON.stringify(file)} mtimeMs=${version}`);
  }

  #wakeWaiters(): void {
    for (const wake of this.#capacityWaiters.splice(0)) wake();
  }
}
