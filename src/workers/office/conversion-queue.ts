import type { ConversionOutcome, ConvertRequest, OfficeWorkerRequest } from '#shared/files/office-messages';
import { errorMessage } from '#shared/lib/errors';
import type { ConversionService } from './conversion-service.ts';
import type { AutomationReaper } from './reaper.ts';
import { OfficeCleanupError, type Reporter } from './reporter.ts';

interface QueueDeps {
  service: Pick<ConversionService, 'cachedPdf' | 'convertOfficeToPdf'>;
  reaper: Pick<AutomationReaper, 'startOrphanWpsSweep'>;
  reporter: Reporter;
  /** Ends the thread. */
  exit(): void;
}

/** One version of one document, and every request for it. */
interface Task {
  key: string;
  request: ConvertRequest;
  ids: number[];
  needsPdf: boolean;
}

const MAX_TASKS = 40;

/** Handles the core's messages. Converts one document at a time, previews before pre-warming. */
export class ConversionQueue {
  readonly #deps: QueueDeps;
  readonly #tasks = new Map<string, Task>();
  readonly #shutdown = new AbortController();
  #queue: Task[] = [];
  #needsSweep = false;
  #running = false;
  #conversion: { task: Task; cancel: AbortController } | undefined;
  #paused = false;

  constructor(deps: QueueDeps) {
    this.#deps = deps;
  }

  get #closing(): boolean {
    return this.#shutdown.signal.aborted;
  }

  handle(request: OfficeWorkerRequest): void {
    if (this.#closing) return;
    if (request.type === 'close') return this.#close();
    if (request.type === 'cancel') return this.#cancel();
    if (request.type === 'pause') this.#paused = request.paused;
    else if (request.type === 'sweep') this.#needsSweep = true;
    else this.#accept(request);
    void this.#drain();
  }

  #close(): void {
    this.#paused = true;
    this.#queue = [];
    this.#needsSweep = false;
    this.#tasks.clear();
    this.#shutdown.abort();
    if (!this.#running) this.#deps.exit();
  }

  #cancel(): void {
    this.#queue = [];
    for (const task of this.#tasks.values()) if (task !== this.#conversion?.task) this.#finish(task, 'skipped');
    this.#conversion?.cancel.abort();
  }

  #accept(request: ConvertRequest): void {
    const key = `${request.inputPath}|${request.mtimeMs}|${request.kind}`;
    const known = this.#tasks.get(key);
    if (known) {
      known.ids.push(request.id);
      known.needsPdf ||= !request.metadataOnly;
      if (request.priority === 'preview') known.request.priority = 'preview';
    } else if (this.#tasks.size < MAX_TASKS) {
      const task = { key, request, ids: [request.id], needsPdf: !request.metadataOnly };
      this.#tasks.set(key, task);
      void this.#lookUp(task);
    } else {
      this.#deps.reporter.post({ type: 'result', ids: [request.id], outcome: 'skipped' });
    }
  }

  async #lookUp(task: Task): Promise<void> {
    const { service, reporter } = this.#deps;
    const cached = await service.cachedPdf(task.request).catch((error: unknown) => {
      reporter.emit('warn', errorMessage(error));
      return 'failed' as const;
    });
    // It may have been cancelled meanwhile.
    if (this.#tasks.get(task.key) !== task) return;
    if (cached === 'failed') return this.#finish(task, 'failed');
    if (cached) return this.#finish(task, 'hit', cached);
    this.#queue.push(task);
    await this.#drain();
  }

  async #drain(): Promise<void> {
    if (this.#running || this.#paused) return;
    this.#running = true;
    try {
      while (!this.#paused && (this.#needsSweep || this.#queue.length > 0)) {
        await (this.#needsSweep ? this.#sweep() : this.#convert(this.#takeNext()));
      }
    } finally {
      this.#running = false;
      if (this.#closing) this.#deps.exit();
    }
  }

  #takeNext(): Task {
    const preview = this.#queue.findIndex(({ request }) => request.priority === 'preview');
    return this.#queue.splice(Math.max(preview, 0), 1)[0]!;
  }

  async #sweep(): Promise<void> {
    const { reaper, reporter } = this.#deps;
    this.#needsSweep = false;
    await reaper
      .startOrphanWpsSweep()
      .catch((error: unknown) => reporter.post({ type: 'cleanup-error', message: errorMessage(error) }));
  }

  async #convert(task: Task): Promise<void> {
    const { service, reporter } = this.#deps;
    const { key, request } = task;
    const report = reporter.reportOfficeOperation('task', key);
    reporter.emit('info', `task-start key=${key} priority=${request.priority}`);
    const startedAt = performance.now();
    const cancel = new AbortController();
    this.#conversion = { task, cancel };
    const signal = AbortSignal.any([this.#shutdown.signal, cancel.signal]);
    const pdf = await service.convertOfficeToPdf(request, signal).catch((error: unknown) => {
      if (error instanceof OfficeCleanupError) reporter.post({ type: 'cleanup-error', message: error.message });
      else reporter.emit('warn', errorMessage(error));
      return undefined;
    });
    this.#conversion = undefined;
    const outcome = pdf?.length ? 'converted' : 'failed';
    const elapsedMs = Math.round(performance.now() - startedAt);
    this.#finish(task, outcome, pdf);
    const figures = `pdfBytes=${pdf?.length ?? 0} needsPdf=${task.needsPdf} outcome=${outcome} elapsedMs=${elapsedMs}`;
    reporter.emit('info', `task-complete key=${key} ${figures}`);
    report('end', key);
  }

  #finish({ key, ids, needsPdf }: Task, outcome: ConversionOutcome, pdf?: Uint8Array): void {
    this.#tasks.delete(key);
    this.#deps.reporter.post({ type: 'result', ids, outcome, pdf: needsPdf ? pdf : undefined });
  }
}
