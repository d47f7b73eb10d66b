import type { Log } from '#core/base';
import {
  type CloudDownloadResult,
  DOWNLOAD_CANCELED,
  type DownloadCloudFile,
  isLinkExpired,
  sanitizeFileName,
} from '#core/drive';
import type { ChatBlock } from '#shared/chat/chat';
import { REJECTED_FILE_TEXT } from '#shared/chat/risk';
import { DOWNLOAD_RUNNING_TEXT } from '#shared/files/files';
import { errorMessage, failureText } from '#shared/lib/errors';
import { stripUrlSecrets } from '#shared/lib/secret-text';
import { type CloudFileLocality, isPendingRemoteFileBlock } from '../store/file-locality.ts';
import {
  type CloudFileModerationInput,
  type CloudFileModerator,
  type DownloadOutcome,
  type FileVerdict,
  downloadModerated,
  isVideo,
} from './moderated-download.ts';

const RETRY_DELAYS_MS = [5_000, 15_000, 60_000];

export interface CloudFileBackfillDeps {
  store: CloudFileLocality;
  downloader: DownloadCloudFile;
  destDir(file: CloudFileModerationInput): string;
  fileModerator?: CloudFileModerator;
  onConversationsChanged(conversationIds: string[]): void;
  logger?: Pick<Log, 'info' | 'warn'>;
}

/** Everything that a reset forgets. Work that began under an earlier one applies nothing. */
class Generation {
  queue: CloudFileModerationInput[] = [];
  /** By URL. */
  readonly running = new Map<string, Promise<DownloadOutcome>>();
  readonly failed = new Set<string>();
  readonly rejectedUrls = new Set<string>();
  readonly retryLadder = new Map<string, NodeJS.Timeout>();
  isDraining = false;
}

/** Downloads the files of cloud answers: those of a running turn at once, those of stored answers one after another. */
export class CloudFileBackfillService {
  readonly #deps: CloudFileBackfillDeps;
  #state = new Generation();

  constructor(deps: CloudFileBackfillDeps) {
    this.#deps = deps;
  }

  enqueueBlocks(conversationId: string, blocks: readonly ChatBlock[]): void {
    for (const { url = '', name = '' } of blocks.filter(isPendingRemoteFileBlock)) {
      this.enqueue(conversationId, url.trim(), name);
    }
  }

  sweepConversation(conversationId: string): void {
    this.enqueueBlocks(conversationId, this.#deps.store.listRemoteFileBlocks(conversationId));
  }

  enqueue(conversationId: string, url: string, rawName: string): void {
    const state = this.#state;
    if (!url || state.failed.has(url) || isActive(state, url)) return;
    if (state.rejectedUrls.has(url)) return this.#applyRejected(url);
    if (this.#applyKnownCopy(url)) return;
    state.queue.push({ name: sanitizeFileName(rawName), url, sessionId: conversationId });
    void this.#drain(state);
  }

  scheduleRetry(conversationId: string, rawUrl: string, rawName: string): void {
    const state = this.#state;
    const url = rawUrl.trim();
    if (!url || state.retryLadder.has(url)) return;
    const schedule = (attempt: number) => {
      const delayMs = RETRY_DELAYS_MS[attempt];
      if (delayMs === undefined) {
        state.retryLadder.delete(url);
        return this.#warn(`自动重试用尽（${RETRY_DELAYS_MS.length} 次），停留失败态 ${stripUrlSecrets(url)}`);
      }
      this.#info(`自动重试 ${attempt + 1}/${RETRY_DELAYS_MS.length}（${delayMs / 1000}s 后）${stripUrlSecrets(url)}`);
      state.retryLadder.set(url, setTimeout(() => void retry(attempt), delayMs).unref());
    };
    const retry = async (attempt: number) => {
      const result = await this.forceDownload(conversationId, url, rawName);
      const isOver = result.ok || isLinkExpired(result.status) || state.rejectedUrls.has(url) || state !== this.#state;
      if (isOver) state.retryLadder.delete(url);
      else schedule(attempt + 1);
    };
    schedule(0);
  }

  /** For a file of a running turn. The download goes on if the turn ends first, and is repeated if it fails. */
  async fetch(file: CloudFileModerationInput): Promise<DownloadOutcome> {
    const state = this.#state;
    const { url, name, sessionId } = file;
    state.queue = state.queue.filter((queued) => queued.url !== url);
    const outcome = await (state.running.get(url) ?? this.#download(state, file, '开始下载 '));
    if (outcome.kind === 'failed' && !isLinkExpired(outcome.status)) this.scheduleRetry(sessionId, url, name);
    return outcome;
  }

  /** Downloads now, even after an earlier failure. The file is moderated like any other. */
  async forceDownload(conversationId: string, rawUrl: string, rawName: string): Promise<CloudDownloadResult> {
    const state = this.#state;
    const url = rawUrl.trim();
    if (!url) return { ok: false, error: '缺少下载地址' };
    if (state.rejectedUrls.has(url)) return { ok: false, error: REJECTED_FILE_TEXT };
    state.failed.delete(url);
    const path = this.#applyKnownCopy(url);
    if (path) return { ok: true, path };
    if (isActive(state, url)) return { ok: false, error: DOWNLOAD_RUNNING_TEXT };
    const file = { name: sanitizeFileName(rawName), url, sessionId: conversationId };
    const outcome = await this.#download(state, file, '重新下载 ');
    switch (outcome.kind) {
      case 'local':
        return { ok: true, path: outcome.path };
      case 'rejected':
        return { ok: false, error: REJECTED_FILE_TEXT };
      case 'stale':
        return { ok: false, error: DOWNLOAD_CANCELED };
      case 'failed':
        return { ok: false, error: outcome.error, ...(outcome.status && { status: outcome.status }) };
    }
  }

  reset(): void {
    this.#state.queue = [];
    for (const timer of this.#state.retryLadder.values()) clearTimeout(timer);
    this.#state = new Generation();
  }

  async #drain(state: Generation): Promise<void> {
    if (state.isDraining) return;
    state.isDraining = true;
    for (let file = state.queue.shift(); file; file = state.queue.shift()) {
      const { url, name } = file;
      const isVideoFile = isVideo(name);
      const outcome = await this.#download(state, file, isVideoFile ? '视频补下载（隔离区）' : '开始补下载 ');
      if (outcome.kind !== 'failed') continue;
      state.failed.add(url);
      const failure = `${isVideoFile ? '视频' : ''}补下载失败（本会话不再重试）`;
      this.#warn(`${failure}${stripUrlSecrets(url)}: ${outcome.error}`);
    }
    state.isDraining = false;
  }

  /** Never rejects. `start` is what the log says first. */
  #download(state: Generation, file: CloudFileModerationInput, start: string): Promise<DownloadOutcome> {
    const { url } = file;
    const running = this.#process(state, file, start)
      .catch((error): DownloadOutcome => ({ kind: 'failed', error: failureText(error) }))
      .finally(() => state.running.delete(url));
    state.running.set(url, running);
    return running;
  }

  async #process(state: Generation, file: CloudFileModerationInput, start: string): Promise<DownloadOutcome> {
    const { url } = file;
    const outcome = await downloadModerated({
      file,
      destDir: this.#deps.destDir(file),
      moderate: (input) => this.#moderate(input),
      download: (request) => {
        this.#info(`${start}${stripUrlSecrets(url)} → ${request.destDir}`);
        return this.#deps.downloader(request);
      },
      isStale: () => state !== this.#state,
    });
    if (outcome.kind === 'local') this.#applyLocal(url, outcome.path);
    if (outcome.kind === 'failed' && outcome.cause)
      this.#warn(`视频提升落盘失败 ${stripUrlSecrets(url)}: ${errorMessage(outcome.cause)}`);
    if (outcome.kind === 'rejected') {
      state.rejectedUrls.add(url);
      const isVideoFile = isVideo(file.name, file.mimeType);
      this.#info(
        `${isVideoFile ? '视频风控 REJECT，删除隔离文件' : '文件风控 REJECT，不下载'} ${stripUrlSecrets(url)}`,
      );
      this.#applyRejected(url);
    }
    return outcome;
  }

  async #moderate(file: CloudFileModerationInput): Promise<FileVerdict> {
    try {
      return (await this.#deps.fileModerator?.(file)) ?? 'accept';
    } catch (error) {
      this.#warn(`文件风控异常（fail-open 按 ACCEPT）${stripUrlSecrets(file.url)}: ${errorMessage(error)}`);
      return 'accept';
    }
  }

  #applyKnownCopy(url: string): string | null {
    const { store } = this.#deps;
    const path = store.localPathForUrl(url) ?? store.localPathForSourceUrl(url);
    if (path) this.#applyLocal(url, path);
    return path;
  }

  #applyLocal(url: string, path: string): void {
    const changed = this.#deps.store.applyCloudFileLocal(url, path);
    this.#info(`已回写本地路径 ${stripUrlSecrets(url)} → ${path}（${changed.length} 个会话）`);
    this.#announce(changed);
  }

  #applyRejected(url: string): void {
    this.#announce(this.#deps.store.applyCloudFileRejected(url));
  }

  #announce(conversationIds: string[]): void {
    try {
      if (conversationIds.length > 0) this.#deps.onConversationsChanged(conversationIds);
    } catch {
      // The store is right either way, and the window reads it again when it opens the conversation.
    }
  }

  #info(text: string): void {
    this.#deps.logger?.info(`[cloud-file-backfill] ${text}`);
  }

  #warn(text: string): void {
    this.#deps.logger?.warn(`[cloud-file-backfill] ${text}`);
  }
}

const isActive = ({ queue, running }: Generation, url: string) =>
  running.has(url) || queue.some((file) => file.url === url);
