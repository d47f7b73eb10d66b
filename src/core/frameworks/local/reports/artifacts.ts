import { formatError, type Log } from '#core/base';
import { isReportImageArtifact, nameOfUrl, type ReportArtifactInput } from '#core/reports';
import type { FileBlock } from '#shared/chat/chat';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { delay, withTimeout } from '#shared/lib/async';
import type { CheckedFile, ModerationTarget } from '../turns/file-moderator.ts';

const ARTIFACT_REPORT_WAIT_MS = 30_000;
/** The agent may deliver files right after its answer. */
const LATE_FILES_MS = 500;

interface TurnRef {
  conversationId: string;
  runId: string;
}

/** Turns accepted files into report artifacts, each at most once per conversation. */
export class ArtifactReports {
  readonly #log: Log;
  /** Aborted when the user's session ends. */
  readonly #signal: AbortSignal;
  readonly #claims = new Map<string, Set<string>>();
  /** The last job of each turn, by run id. */
  readonly #jobs = new Map<string, Promise<void>>();

  constructor(log: Log, signal: AbortSignal) {
    this.#log = log;
    this.#signal = signal;
  }

  /** A scheduled run passes its id, because every run reports its upload of a local file. */
  claim(conversationId: string, files: readonly CheckedFile[], runId = ''): ReportArtifactInput[] {
    const claims = this.#claims.get(conversationId) ?? new Set();
    this.#claims.set(conversationId, claims);
    return files.flatMap(({ block, target }) => {
      if (!target) return [];
      const key = target.taskId ? `${runId}|${target.reportUrl}` : target.reportUrl;
      if (claims.has(key)) return [];
      claims.add(key);
      return [toArtifact(block, target)];
    });
  }

  /** Runs the turn's jobs in order. A failure does not stop the later ones. */
  enqueueArtifactReport({ conversationId, runId }: TurnRef, job: () => Promise<void>): void {
    const next = (this.#jobs.get(runId) ?? Promise.resolve())
      .then(job)
      .catch((error: unknown) => {
        const message = `[report-conversations] 产物上报异常 conversationId=${conversationId} ${formatError(error)}`;
        this.#log.warn(message, { conversationId });
      })
      .finally(() => this.#jobs.get(runId) === next && this.#jobs.delete(runId));
    this.#jobs.set(runId, next);
  }

  /** Resolves once the turn's files are reported, or without them if that takes too long. Never rejects. */
  async waitArtifactReports({ conversationId, runId }: TurnRef): Promise<void> {
    const message = `[report-conversations] 产物上报等待超时 ${ARTIFACT_REPORT_WAIT_MS}ms conversationId=${conversationId}`;
    const warn = () => this.#log.warn(message, { conversationId });
    await delay(LATE_FILES_MS);
    const last = this.#jobs.get(runId);
    if (last) await withTimeout(last, ARTIFACT_REPORT_WAIT_MS, warn, this.#signal).catch(() => {});
  }
}

function toArtifact(block: FileBlock, { reportUrl, taskId, size }: ModerationTarget): ReportArtifactInput {
  const name = block.name ?? (block.url ? fileNameFromPath(block.url) : nameOfUrl(reportUrl, 'file'));
  const isImage = isReportImageArtifact(name, block.mimeType);
  return { kind: isImage ? 'image' : 'file', name, url: reportUrl, taskId, fileSize: block.size ?? size };
}
