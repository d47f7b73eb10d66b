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
  type FileVerdict,
  PROMOTE_FAILED_TEXT,
  downloadModerated,
  isVideo,
} from './moderated-download.ts';

const RETRY_DELAYS_MS = [5_000, 15_000, 60_000];

export interface CloudFileBackfillDeps {
  store: CloudFileLocality;
  downloader: DownloadCloudFile;
  destDir(conversationId: string): string;
  fileModerator?: CloudFileModerator;
  onConversationsChanged(conversationIds: string[]): void;
  logger?: Pick<Log, 'info' | 'warn'>;
}

interface Item {
  conversationId: string;
  url: string;
  fileName: string;
  isRetried?: boolean;
}

/** Everything that a reset forgets. Work that began under an earlier one applies nothing. */
class Generation {
  readonly queue: Item[] = [];
  /** URLs that are queued or being downloaded. */
  readonly active = new Set<string>();
  readonly failed = new Set<string>();
  readonly rejectedUrls = new Set<string>();
  readonly retryLadder = new Map<string, NodeJS.Timeout>();
  isDraining = false;
}

/** Downloads the files of stored cloud answers in the background, one at a time, and retries failed downloads. */
export class CloudFileBackfillService {
  readonly #deps: CloudFileBackfillDeps;
  #state = new Generation();

  constructor(deps: CloudFileBackfillDeps) {
    this.#deps = deps;
  }

  /** `isRetried` is for the files of a turn that has just ended. If their downloads fail, they are tried again. */
  enqueueBlocks(conversationId: string, blocks: readonly ChatBlock[], isRetried = false): void {
    for (const { url = '', name = '' } of blocks.filter(isPendingRemoteFileBlock)) {
      this.enqueue(conversationId, url.trim(), name, isRetried);
    }
  }

  sweepConversation(conversationId: string): void {
    this.enqueueBlocks(conversationId, this.#deps.store.listRemoteFileBlocks(conversationId));
  }

  enqueue(conversationId: string, url: string, rawName: string, isRetried = false): void {
    const state = this.#state;
    if (!url || state.failed.has(url) || state.active.has(url)) return;
    if (state.rejectedUrls.has(url)) return this.#applyRejected(url);
    if (this.#applyKnownCopy(url)) return;
    state.active.add(url);
    state.queue.push({ conversationId, url, fileName: sanitizeFileName(rawName), isRetried });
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

  /** Downloads now, even after an earlier failure. The file is moderated like any other. */
  async forceDownload(conversationId: string, rawUrl: string, rawName: string): Promise<CloudDownloadResult> {
    const state = this.#state;
    const url = rawUrl.trim();
    if (!url) return { ok: false, error: '缺少下载地址' };
    if (state.rejectedUrls.has(url)) return { ok: false, error: REJECTED_FILE_TEXT };
    state.failed.delete(url);
    const path = this.#applyKnownCopy(url);
    if (path) return { ok: true, path };
    if (state.active.has(url)) return { ok: false, error: DOWNLOAD_RUNNING_TEXT };
    state.active.add(url);
    return this.#process(state, { conversationId, url, fileName: sanitizeFileName(rawName) }, true);
  }

  reset(): void {
    this.#state.queue.length = 0;
    for (const timer of this.#state.retryLadder.values()) clearTimeout(timer);
    this.#state = new Generation();
  }

  async #drain(state: Generation): Promise<void> {
    if (state.isDraining) return;
    state.isDraining = true;
    for (let item = state.queue.shift(); item; item = state.queue.shift()) await this.#process(state, item, false);
    state.isDraining = false;
  }

  /** Never throws. */
  async #process(state: Generation, item: Item, isForced: boolean): Promise<CloudDownloadResult> {
    const { conversationId, url, fileName: name } = item;
    const video = isVideo(name);
    const start = isForced ? '重新下载 ' : video ? '视频补下载（隔离区）' : '开始补下载 ';
    const fail = (error: string, status?: number): CloudDownloadResult => {
      if (!isForced) {
        state.failed.add(url);
        const isRetried = item.isRetried && !isLinkExpired(status);
        const end = isRetried ? '' : '（本会话不再重试）';
        this.#warn(`${video ? '视频' : ''}补下载失败${end}${stripUrlSecrets(url)}: ${error}`);
        if (isRetried) this.scheduleRetry(conversationId, url, name);
      }
      return { ok: false, error, ...(status && { status }) };
    };
    try {
      const outcome = await downloadModerated({
        file: { name, url, sessionId: conversationId },
        destDir: this.#deps.destDir(conversationId),
        moderate: (file) => this.#moderate(file),
        download: (request) => {
          this.#info(`${start}${stripUrlSecrets(url)} → ${request.destDir}`);
          return this.#deps.downloader(request);
        },
        isStale: () => state !== this.#state,
      });
      switch (outcome.kind) {
        case 'stale':
          return { ok: false, error: DOWNLOAD_CANCELED };
        case 'failed':
          return fail(outcome.error, outcome.status);
        case 'not-promoted':
          state.failed.add(url);
          this.#warn(`视频提升落盘失败 ${stripUrlSecrets(url)}: ${errorMessage(outcome.cause)}`);
          return { ok: false, error: PROMOTE_FAILED_TEXT };
        case 'rejected':
          state.rejectedUrls.add(url);
          this.#info(`${video ? '视频风控 REJECT，删除隔离文件' : '文件风控 REJECT，不下载'} ${stripUrlSecrets(url)}`);
          this.#applyRejected(url);
          return { ok: false, error: REJECTED_FILE_TEXT };
        case 'local':
          this.#applyLocal(url, outcome.path);
          return { ok: true, path: outcome.path };
      }
    } catch (error) {
      return fail(failureText(error));
    } finally {
      state.active.delete(url);
    }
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
