/*
 * Sends conversion requests to a worker thread that is started on demand, and decides when it may
 * be used. A request gets an id in `#pending` and waits there until a result, a cancel, an error
 * or the exit settles it; equal requests share one promise. Reports about tasks and processes go
 * into `#operations`, which outlives the worker. What is left there after an exit decides whether
 * another worker may start and whether `close` rejects.
 */
import type { Worker } from 'node:worker_threads';
import type {
  ConversionOutcome,
  ConvertRequest,
  OfficeKind,
  OfficeWorkerReply,
  OfficeWorkerRequest,
  OperationReport,
} from '#shared/files/office-messages';
import { withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';

export interface OfficeConversionResult {
  pdf?: Uint8Array;
  outcome: ConversionOutcome;
}

export interface ConversionClientOptions {
  startWorker(): Pick<Worker, 'on' | 'postMessage' | 'terminate'>;
  /** Never rejects. */
  killTree(pid: number): Promise<void>;
  log(message: string, level?: 'info' | 'warn'): void;
}

const MAX_PENDING = 40;
const RETRY_MS = 10_000;
const CLOSE_TIMEOUT_MS = 10_000;
const SWEEP_INTERVAL_MS = 10 * 60_000;

/** Owns the conversion worker, and tracks the processes that it reports. Only `close` can reject. */
export class OfficeConversionClient {
  readonly #options: ConversionClientOptions;
  /**
   * Holds the latest report of each operation that hasn't ended, by id.
   */
  readonly #operations = new Map<number, OperationReport>();
  readonly #pending = new Map<number, (result: OfficeConversionResult) => void>();
  readonly #inflightKeys = new Map<string, Promise<OfficeConversionResult>>();
  #worker: ReturnType<ConversionClientOptions['startWorker']> | undefined;
  /** Resolves once the last worker has exited and its processes have been killed. */
  #exited: Promise<void> = Promise.resolve();
  /**
   * Counts the workers started. Replies that carry an older number are ignored.
   */
  #generation = 0;
  #sequence = 0;
  #closed = false;
  #paused = false;
  /** When the next worker may start. Never if one exited with processes running, because they could pile up. */
  #retryAt = 0;
  #closing: Promise<void> | undefined;
  #cleanupError: Error | undefined;
  #sweepTimer: NodeJS.Timeout | undefined;

  constructor(options: ConversionClientOptions) {
    this.#options = options;
  }

  queueDepth(): number {
    // Callers that joined an equal request aren't counted separately.
    return this.#pending.size;
  }

  async convertOfficeToPdf(inputPath: string, mtimeMs: number, kind: OfficeKind): Promise<Uint8Array | undefined> {
    return (await this.#request({ inputPath, mtimeMs, kind, priority: 'preview', metadataOnly: false })).pdf;
  }

  async warmCache(inputPath: string, mtimeMs: number, kind: OfficeKind): Promise<ConversionOutcome> {
    return (await this.#request({ inputPath, mtimeMs, kind, priority: 'warm', metadataOnly: true })).outcome;
  }

  /** Looks for automation processes of earlier runs, now and periodically. */
  sweep(): void {
    if (this.#closed) return;
    this.#runSweep();
    // `??=` keeps a single timer over repeated calls, and `unref` lets the program exit while it
    // runs.
    this.#sweepTimer ??= setInterval(() => this.#runSweep(), SWEEP_INTERVAL_MS).unref();
  }

  /** Called when a preview gives up. If a process is stuck starting, later previews shouldn't wait for it too. */
  stopWaitingForConversion(): void {
    // Once the process has reported its pid, its state is no longer `start`, and it doesn't count
    // as stuck.
    const isStuck = [...this.#operations.values()].some((op) => op.category === 'process' && op.state === 'start');
    if (isStuck) this.#setPaused(true, 'process-start-unconfirmed');
  }

  /** Ends all conversions, for example those of a user who signs out. */
  cancel(): void {
    // Callers are released at once, but the operations stay tracked until the worker reports their
    // end.
    this.#settleAll('skipped');
    this.#post({ type: 'cancel' });
  }

  /** Rejects if a process of the worker may still be running. */
  close(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  async #close(): Promise<void> {
    // Set before anything else, so no request can start a worker during the close and no late
    // report can lift the pause.
    this.#closed = this.#paused = true;
    clearInterval(this.#sweepTimer);
    this.#inflightKeys.clear();
    this.#settleAll('skipped');
    this.#post({ type: 'close' });
    // `#exited` resolves to undefined, so only the timeout yields a truthy value. Without a worker
    // it has already resolved.
    if (await withTimeout(this.#exited, CLOSE_TIMEOUT_MS, () => 'late')) {
      this.#options.log(`[office] close 超过 ${CLOSE_TIMEOUT_MS}ms 未完成，强制终止 Worker`, 'warn');
      // Comes before `terminate`, because ending the thread doesn't end its child processes.
      await this.#killReportedProcesses();
      void this.#worker?.terminate();
      return;
    }
    if (this.#operations.size > 0) throw new Error('Office Worker 已退出，仍有操作状态未确认');
    if (this.#cleanupError) throw this.#cleanupError;
  }

  async #request(request: Omit<ConvertRequest, 'type' | 'id'>): Promise<OfficeConversionResult> {
    // `#ensureWorker` comes last, so a paused or full client doesn't start a thread for a request
    // that it declines.
    if (this.#paused || this.#pending.size >= MAX_PENDING || !this.#ensureWorker()) return { outcome: 'skipped' };
    const { inputPath, mtimeMs, kind, metadataOnly } = request;
    // A path can't contain `\0`, so different requests can't produce the same key. Whether a PDF
    // is wanted belongs to the key, because a metadata-only result has none to share.
    const key = [inputPath, Math.round(mtimeMs), kind, metadataOnly ? 'meta' : 'pdf'].join('\0');
    const inflight = this.#inflightKeys.get(key);
    if (inflight) return inflight;

    const id = (this.#sequence += 1);
    // The callback runs immediately, so the entry exists before the request is posted. If posting
    // throws, `#settleAll` can then resolve it.
    const result = new Promise<OfficeConversionResult>((resolve) => this.#pending.set(id, resolve));
    this.#inflightKeys.set(key, result);
    this.#post({ type: 'convert', id, ...request });
    return result.finally(() => this.#inflightKeys.delete(key));
  }

  #ensureWorker(): boolean {
    if (this.#closed || performance.now() < this.#retryAt) return false;
    if (this.#worker) return true;
    const generation = (this.#generation += 1);
    try {
      this.#worker = this.#options.startWorker();
    } catch (error) {
      this.#log(errorMessage(error), 'warn');
      // A failed start waits as long as a crash, so requests don't retry it in quick succession.
      this.#retryAt = performance.now() + RETRY_MS;
      return false;
    }
    const worker = this.#worker;
    worker.on('message', (reply: OfficeWorkerReply) => {
      if (generation === this.#generation) this.#onReply(reply);
    });
    worker.on('error', (error) => {
      this.#log(errorMessage(error), 'warn');
      // Releases the callers now. The exit event that follows clears the worker and its
      // operations.
      this.#settleAll('failed');
    });
    // Resolving with the promise of `#onExit` makes `#exited` wait for the kills as well.
    this.#exited = new Promise((resolve) => worker.on('exit', (code) => resolve(this.#onExit(code))));
    return true;
  }

  #onReply(reply: OfficeWorkerReply): void {
    switch (reply.type) {
      case 'operation':
        return this.#onOperation(reply);
      case 'cleanup-error':
        this.#cleanupError = new Error(reply.message);
        return this.#log(reply.message, 'warn');
      case 'result':
        for (const id of reply.ids) {
          // The id may be gone already, for example after a cancel. Its result is then dropped.
          this.#pending.get(id)?.({ pdf: reply.pdf, outcome: reply.outcome });
          this.#pending.delete(id);
        }
        return;
      case 'ready':
        if (this.#generation > 1) this.#log(`worker-recovered generation=${this.#generation}`);
        return;
      case 'log':
        return this.#log(reply.message, reply.level);
    }
  }

  #onOperation(report: OperationReport): void {
    this.#log(`generation=${this.#generation} ${JSON.stringify(report)}`);
    if (report.state === 'end') this.#operations.delete(report.id);
    else this.#operations.set(report.id, report);
    if (report.category === 'process' && report.phase === 'conversion' && report.state === 'start') {
      // Marks all tracked tasks, so that an exit from now on treats them as possibly having left a
      // converter running.
      for (const operation of this.#operations.values()) {
        if (operation.category === 'task') operation.phase = 'conversion';
      }
    }
    if (report.state === 'unconfirmed') this.#setPaused(true, 'process-exit-unconfirmed');
    // An `unconfirmed` report keeps its entry, so the map isn't empty and the pause set just above
    // holds until the matching `end`.
    if (!this.#closed && this.#operations.size === 0) this.#setPaused(false, 'operations-complete');
  }

  async #onExit(code: number): Promise<void> {
    this.#worker = undefined;
    // A task that never started a converter can't have left anything running.
    for (const [id, { category, phase }] of this.#operations) {
      if (category === 'task' && phase !== 'conversion') this.#operations.delete(id);
    }
    const unconfirmed = this.#operations.size;
    const exit = `generation=${this.#generation} code=${code}`;
    if (unconfirmed > 0) {
      this.#retryAt = Infinity;
      if (!this.#closed) this.#log(`worker-disabled ${exit} unconfirmed=${unconfirmed}`, 'warn');
    } else {
      // Set directly, because there is no worker left to be told.
      this.#paused = false;
      this.#retryAt = performance.now() + RETRY_MS;
      if (!this.#closed) this.#log(`worker-retry ${exit} retryMs=${RETRY_MS}`, 'warn');
    }
    // Settled before the kills, so callers don't wait for them.
    this.#settleAll('failed');
    await this.#killReportedProcesses();
  }

  /** Child processes outlive the thread that started them, and nothing else would enforce their timeout. */
  async #killReportedProcesses(): Promise<void> {
    // The entries stay in the map without their pid, so `close` still reports them as unconfirmed.
    const kills = [...this.#operations.values()].flatMap((operation) => {
      const { pid } = operation;
      // The system may give the id to another process, so it is killed only once.
      operation.pid = undefined;
      return pid ? this.#options.killTree(pid) : [];
    });
    await Promise.all(kills);
  }

  #runSweep(): void {
    // A sweep that is passed over isn't made up for; the next tick tries again.
    if (this.#paused || this.#pending.size > 0) return;
    if (this.#ensureWorker()) this.#post({ type: 'sweep' });
  }

  #setPaused(paused: boolean, reason: string): void {
    // Repeated reports would otherwise post the same message again.
    if (this.#paused === paused) return;
    this.#paused = paused;
    this.#log(`worker-${paused ? 'paused' : 'resumed'} reason=${reason}`, paused ? 'warn' : 'info');
    this.#post({ type: 'pause', paused });
  }

  #post(request: OfficeWorkerRequest): void {
    try {
      this.#worker?.postMessage(request);
    } catch {
      this.#settleAll('failed');
    }
  }

  #settleAll(outcome: ConversionOutcome): void {
    for (const resolve of this.#pending.values()) resolve({ outcome });
    this.#pending.clear();
  }

  #log(message: string, level?: 'info' | 'warn'): void {
    this.#options.log(`[office-worker] ${message}`, level);
  }
}
