/*
 * Turns an Office document into a preview reply within a deadline. `withOfficePreviewDeadline`
 * creates the request with its start time and signal, and its task is expected to pass that
 * request to `readWorkspaceOfficePreview`. That method checks the path and size, tries a PDF for
 * Word documents, and otherwise sends the raw bytes. Both ways end in the encoder thread, which
 * returns Base64.
 */
import { readFile, stat } from 'node:fs/promises';
import { measureAsync } from '#core/base';
import type { FilePreviewResult } from '#shared/files/files';
import {
  MAX_BINARY_PREVIEW_BYTES,
  MAX_SPREADSHEET_PREVIEW_BYTES,
  SPREADSHEET_TOO_LARGE,
  fileTypeOf,
  isOfficePreviewTarget,
} from '#shared/files/preview-kinds';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { withTimeout } from '#shared/lib/async';
import { type FileScope, readInScope, refuseUnreadable } from '../file-scope.ts';
import type { OfficeConversionClient } from './conversion-client.ts';
import type { PreviewEncoder } from './encoder.ts';

export interface OfficeReaderDeps {
  /** Absent if conversion is switched off. */
  client?: Pick<OfficeConversionClient, 'convertOfficeToPdf' | 'stopWaitingForConversion' | 'queueDepth'>;
  encoder: Pick<PreviewEncoder, 'encodeOfficePreview'>;
  logOfficePreview(line: string): void;
}

/** One preview request for an office document. `signal` aborts once the request has its reply. */
export interface OfficeRequest {
  /**
   * A `performance.now()` value, not a calendar time.
   */
  startedAt: number;
  signal: AbortSignal;
  /** The user sees an older version, so the document is returned without waiting for its PDF. */
  isUpdate?: boolean;
}

/**
 * Counted from the start of the request, so about half of the deadline remains for reading and
 * encoding the raw document.
 */
const CONVERSION_BUDGET_MS = 5000;
const DEADLINE_MS = 10_000;

const msSince = (start: number) => performance.now() - start;

/** Previews a Word document as a PDF if one is ready in time. Otherwise the window gets the raw document. */
export class OfficeReader {
  readonly #deps: OfficeReaderDeps;

  constructor(deps: OfficeReaderDeps) {
    this.#deps = deps;
  }

  /** Other files have no deadline, and their task receives no request. */
  async withOfficePreviewDeadline(
    path: unknown,
    task: (request?: OfficeRequest) => Promise<FilePreviewResult>,
    onTimeout: () => void,
  ): Promise<FilePreviewResult> {
    if (typeof path !== 'string' || !isOfficePreviewTarget(path)) return task();
    const { client, logOfficePreview } = this.#deps;
    const controller = new AbortController();
    const startedAt = performance.now();
    let timedOut = 0;
    try {
      return await withTimeout(task({ startedAt, signal: controller.signal }), DEADLINE_MS, () => {
        timedOut = 1;
        // Aborted before `onTimeout` runs, so reading and encoding for this request are already
        // cancelled by then.
        controller.abort();
        onTimeout();
        return { ok: false, error: '预览请求超时' } as const;
      });
    } finally {
      // Also runs after a success or an error, so nothing that listens to the signal works on for
      // a finished request.
      controller.abort();
      const figures = `timedOut=${timedOut} queuedConversions=${client?.queueDepth() ?? 0}`;
      logOfficePreview(`request-complete elapsedMs=${Math.round(msSince(startedAt))} ${figures}`);
    }
  }

  /** Rejects if the request is cancelled. */
  async readWorkspaceOfficePreview(scope: FileScope, filePath: string, request: OfficeRequest) {
    const { viewer, mime } = fileTypeOf(filePath);
    const read = async (path: string): Promise<FilePreviewResult> => {
      const refusal =
        viewer === 'xlsx'
          ? await refuseUnreadable(path, MAX_SPREADSHEET_PREVIEW_BYTES, SPREADSHEET_TOO_LARGE)
          : await refuseUnreadable(path, MAX_BINARY_PREVIEW_BYTES);
      if (refusal) return refusal;
      const pdf = viewer === 'docx' ? await this.#convert(path, request) : undefined;
      // Has to come before the length check, because the string `pending` has a length too and
      // would be encoded as a PDF.
      if (pdf === 'pending')
        return { ok: true, kind: 'binary', mime, content: await this.#readRaw(path, request), isPdfPending: true };
      // A missing or empty PDF falls through to the raw document, without the promise that a PDF
      // will follow.
      if (pdf?.length)
        return { ok: true, kind: 'pdf', mime: 'application/pdf', content: await this.#encode(pdf, request) };
      return { ok: true, kind: 'binary', mime, content: await this.#readRaw(path, request) };
    };
    return readInScope(scope, filePath, read, request.signal);
  }

  /** A conversion that misses the budget continues, so the next preview finds it in the cache. */
  async #convert(
    path: string,
    { startedAt, signal, isUpdate }: OfficeRequest,
  ): Promise<Uint8Array | 'pending' | undefined> {
    const { client, logOfficePreview } = this.#deps;
    if (!client) return undefined;
    if (isUpdate) return 'pending';
    // The modification time is part of the conversion request, so a changed document isn't
    // answered with the PDF of its earlier version.
    const { mtimeMs } = await stat(path);
    signal.throwIfAborted();
    const askedAt = performance.now();
    // Time already spent on checks counts: after 1200 ms, 3800 ms are left.
    const budgetMs = CONVERSION_BUDGET_MS - msSince(startedAt);
    const giveUp = () => {
      client.stopWaitingForConversion();
      return 'pending' as const;
    };
    // With no time left, the conversion isn't even requested.
    if (budgetMs <= 0) return giveUp();
    const pdf = await measureAsync('office.convert', `docx:${fileNameFromPath(path)}`, () =>
      withTimeout(client.convertOfficeToPdf(path, mtimeMs, 'docx'), budgetMs, giveUp, signal),
    );
    const figures = `elapsedMs=${Math.round(msSince(askedAt))} bytes=${pdf?.length ?? 0}`;
    logOfficePreview(`convert-result path=${JSON.stringify(path)} ${figures}`);
    return pdf;
  }

  /** Copies the bytes, because requests for the same document share them. */
  async #encode(pdf: Uint8Array, { signal }: OfficeRequest): Promise<string> {
    const { encoder, logOfficePreview } = this.#deps;
    const askedAt = performance.now();
    const content = await measureAsync('office.encode', `pdf:${pdf.length}`, () =>
      encoder.encodeOfficePreview(pdf, signal),
    );
    logOfficePreview(`encode-result elapsedMs=${Math.round(msSince(askedAt))} chars=${content.length}`);
    return content;
  }

  async #readRaw(path: string, { startedAt, signal }: OfficeRequest): Promise<string> {
    const { encoder, logOfficePreview } = this.#deps;
    const named = `path=${JSON.stringify(path)}`;
    logOfficePreview(`fallback-start ${named} elapsedMs=${msSince(startedAt)}`);
    const bytes = await readFile(path, { signal });
    // Logged before the encoding, because handing the bytes over can empty this buffer.
    logOfficePreview(`fallback-read ${named} elapsedMs=${msSince(startedAt)} bytes=${bytes.length}`);
    // Only this call holds these bytes, so they may be moved to the thread instead of copied.
    const content = await encoder.encodeOfficePreview(bytes, signal, true);
    logOfficePreview(`fallback-encoded elapsedMs=${msSince(startedAt)}`);
    return content;
  }
}
