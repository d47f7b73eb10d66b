import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { AnswerWindowAccumulator, type AnswerWindowOptions } from './answer-windows.ts';

/** When more windows than this are queued, they are merged so that the service can catch up. */
const BACKLOG_MERGE_THRESHOLD = 3;
const MODERATION_MAX_BODY = 8_000;

export interface ModerationRequest {
  text: string;
  /** "complete" for the last part of the answer. */
  textStatus: 'partial' | 'complete';
}

export interface RiskVerdict {
  securityResult?: string;
  /** Shown to the user in place of the content. */
  remind?: string;
  lastingRemind?: string;
  clearDialogContext?: unknown;
}

export interface RunModerationDeps extends AnswerWindowOptions {
  log: Pick<Log, 'warn'>;
  moderate(request: ModerationRequest): Promise<RiskVerdict>;
  /** Called at most once. No further requests are sent afterwards. */
  onReject(verdict: RiskVerdict): void;
}

/** Moderates one turn's answer while it streams, one request at a time. */
export class RunModeration {
  readonly #deps: RunModerationDeps;
  readonly #windows: AnswerWindowAccumulator;
  readonly #drained: Promise<void>;
  #settle!: () => void;
  #queue: ModerationRequest[] = [];
  #isProcessing = false;
  #isFinalized = false;
  #isRejected = false;

  constructor(deps: RunModerationDeps) {
    this.#deps = deps;
    this.#windows = new AnswerWindowAccumulator(deps);
    this.#drained = new Promise((resolve) => {
      this.#settle = resolve;
    });
  }

  get isRejected(): boolean {
    return this.#isRejected;
  }

  /** Whether moderation is over: the answer was rejected, or it has ended and was checked in full. */
  get isDrained(): boolean {
    return this.#isRejected || (this.#isFinalized && !this.#isProcessing);
  }

  append(text: string): void {
    if (this.#isRejected || this.#isFinalized) return;
    this.#enqueue(this.#windows.append(text).map((window) => ({ text: window, textStatus: 'partial' })));
  }

  /** Marks the answer as ended and queues its remaining text. */
  finalize(): void {
    if (this.#isFinalized) return;
    this.#isFinalized = true;
    const tail = this.#windows.finalize();
    this.#enqueue(tail?.trim() ? [{ text: tail, textStatus: 'complete' }] : []);
  }

  /** Resolves once the whole answer has been checked or a part of it was rejected. */
  drain(): Promise<void> {
    return this.#drained;
  }

  #enqueue(requests: ModerationRequest[]): void {
    this.#queue.push(...requests);
    if (!this.#isProcessing && !this.#isRejected) void this.#processQueue();
  }

  async #processQueue(): Promise<void> {
    this.#isProcessing = true;
    while (this.#queue.length > 0) {
      for (const request of this.#takeBatch()) {
        if (!request.text.trim()) continue;
        const verdict = await this.#moderate(request);
        if (verdict.securityResult === 'REJECT') this.reject(verdict);
        if (this.#isRejected) return;
      }
    }
    this.#isProcessing = false;
    if (this.#isFinalized) this.#settle();
  }

  #takeBatch(): ModerationRequest[] {
    if (this.#queue.length <= BACKLOG_MERGE_THRESHOLD) return this.#queue.splice(0, 1);
    const backlog = this.#queue.splice(0);
    const texts = mergeBacklogSegments(
      backlog.map(({ text }) => text),
      this.#windows.overlap,
    );
    const lastStatus = backlog.at(-1)!.textStatus;
    return texts.map((text, index) => ({ text, textStatus: index === texts.length - 1 ? lastStatus : 'partial' }));
  }

  async #moderate(request: ModerationRequest): Promise<RiskVerdict> {
    try {
      return await this.#deps.moderate(request);
    } catch (error) {
      this.#deps.log.warn(`[risk-control] moderate 异常（按 ACCEPT 继续）: ${errorMessage(error)}`);
      return {};
    }
  }

  reject(verdict: RiskVerdict): void {
    if (this.#isRejected) return;
    this.#isRejected = true;
    this.#queue = [];
    this.#deps.onReject(verdict);
    this.#settle();
  }
}

/** Merges consecutive windows into texts of up to `maxLength`. The overlap is kept only between two texts. */
export function mergeBacklogSegments(
  windows: readonly string[],
  overlap: number,
  maxLength = MODERATION_MAX_BODY,
): string[] {
  const texts: string[] = [];
  for (const window of windows) {
    const joined = texts.length > 0 ? texts.at(-1)! + window.slice(overlap) : '';
    if (joined && joined.length <= maxLength) texts[texts.length - 1] = joined;
    else texts.push(window);
  }
  return texts;
}
