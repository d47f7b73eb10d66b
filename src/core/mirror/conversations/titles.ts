import { errorMessage } from '#shared/lib/errors';
import { announceChange, type LocalConversations, type MirrorContext, waitUnlessAborted } from './context.ts';
import type { PhonePelvoSessionMap } from './session-map.ts';

const RETRY_DELAYS_MS = [500, 1500, 3000];

export interface PhoneTitlesDeps extends MirrorContext {
  local: Pick<LocalConversations, 'renameConversation'>;
  sessionMap: PhonePelvoSessionMap;
}

/** Gives the sessions of phone topics their titles. The agent may not accept one for a session that is very new. */
export class PhoneTitles {
  readonly #deps: PhoneTitlesDeps;
  /** The current rename of each session. An older one is aborted, and its result then has no effect. */
  readonly #renames = new Map<string, AbortController>();

  constructor(deps: PhoneTitlesDeps) {
    this.#deps = deps;
  }

  /** Returns whether the first attempt took effect. Retries go on in the background. */
  async renamePhoneTopicTitle(phoneConvId: string, sessionId: string, title: string): Promise<boolean> {
    const { log, local } = this.#deps;
    this.cancelRetry(sessionId);
    const rename = new AbortController();
    this.#renames.set(sessionId, rename);
    const signal = AbortSignal.any([rename.signal, this.#deps.signal]);
    try {
      await local.renameConversation(sessionId, title);
    } catch (error) {
      if (signal.aborted) return false;
      log.warn(`[mobileMirror] 改标题失败 session=${sessionId}: ${errorMessage(error)}`);
      void this.#retry(phoneConvId, sessionId, title, signal);
      return false;
    }
    if (signal.aborted) return false;
    this.cancelRetry(sessionId);
    log.info(`[mobileMirror] 改标题成功 session=${sessionId} title=${title.slice(0, 40)}`);
    return true;
  }

  cancelRetry(sessionId: string): void {
    this.#renames.get(sessionId)?.abort();
    this.#renames.delete(sessionId);
  }

  async #retry(phoneConvId: string, sessionId: string, title: string, signal: AbortSignal): Promise<void> {
    const { log, local, sessionMap } = this.#deps;
    for (const [index, delayMs] of RETRY_DELAYS_MS.entries()) {
      if (!(await waitUnlessAborted(delayMs, signal))) return;
      const attempt = `session=${sessionId} attempt=${index + 1}`;
      try {
        await local.renameConversation(sessionId, title);
      } catch (error) {
        log.warn(`[mobileMirror] 改标题重试失败 ${attempt}: ${errorMessage(error)}`);
        continue;
      }
      if (signal.aborted) return;
      this.cancelRetry(sessionId);
      sessionMap.bind(phoneConvId, sessionId, title);
      log.info(`[mobileMirror] 改标题重试成功 ${attempt}`);
      return announceChange(this.#deps, sessionId);
    }
    if (signal.aborted) return;
    this.cancelRetry(sessionId);
    log.warn(`[mobileMirror] 改标题重试耗尽 session=${sessionId}；侧栏继续隐藏直至非占位标题落盘（不展示 conv_id）`);
  }
}
