import type { OfficeWorkerReply, OperationReport } from '#shared/files/office-messages';
import { ZarnError } from '#shared/lib/errors';

/** A process may have been left running. This is worse than a failed conversion, so the core remembers it. */
export class OfficeCleanupError extends ZarnError {
  constructor(message: string, cause?: unknown) {
    super(message, 'OFFICE_CLEANUP', { cause });
  }
}

export type ReportState = (state: OperationReport['state'], detail: string, pid?: number) => void;

/** Sends the worker's messages to the core. */
export class Reporter {
  readonly post: (reply: OfficeWorkerReply) => void;
  #lastId = 0;

  constructor(post: (reply: OfficeWorkerReply) => void) {
    this.post = post;
  }

  emit(level: 'info' | 'warn', message: string): void {
    this.post({ type: 'log', level, message });
  }

  /** Reports the start of an operation, and returns the function that reports its later states. */
  reportOfficeOperation(category: OperationReport['category'], detail: string, phase?: 'conversion'): ReportState {
    const id = (this.#lastId += 1);
    const report: ReportState = (state, text, pid) =>
      this.post({ type: 'operation', id, category, state, phase, detail: text, pid });
    report('start', detail);
    return report;
  }
}
