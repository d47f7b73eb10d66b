/*
 * Holds the details of one pending complaint between two steps: `prepare` stores them as JSON and
 * returns the page's address, and the read methods later hand them over as text. `prepare` has to
 * finish before the details are read; until then `readInfo` yields an empty object. A later
 * `prepare` replaces the earlier details, and reading doesn't clear them, so a reloaded page gets
 * the same ones.
 */
import { type Log, maskIdentifier } from '#core/base';
import type { Operations } from '#shared/bridge/contract';
import type { ComplainMeta } from '#shared/desktop/complaint';
import { stringOf, textOf } from '#shared/lib/fields';
import { describePayload } from './describe-payload.ts';

export interface ComplainDeps {
  log: Log;
  uid?(): string;
  deviceId(): Promise<string>;
  /** The complaint centre's URL. */
  url(): string;
}

const COMPLAIN_APP_ID = 'pelvodevu';
const COMPLAIN_SCENE_ID = 'agent-answer';
const COMPLAIN_SUB_SCENE_ID = 'desktop-chat';
const COMPLAIN_DESC_PREFIX = '【PelvoDevu】';
const COMPLAIN_INFO_LOG_KEYWORD = 'complain-info';
const MAX_CONTEXT_CHARS = 4000;

/** Provides the complaint centre's page with the details of the reported content. */
export class ComplainService {
  readonly #deps: ComplainDeps;
  /** Set by the latest `prepare` call and shared by all pages. */
  #pendingInfo = '{}';

  constructor(deps: ComplainDeps) {
    this.#deps = deps;
  }

  async prepare(complaint: Parameters<Operations['complain']['prepare']>[0]): Promise<{ url: string }> {
    const { log } = this.#deps;
    // The device id and URL are fetched before anything is stored, so if either call fails, the
    // previous details stay in place.
    const deviceId = await this.#deps.deviceId();
    const url = this.#deps.url();
    const content = truncate(stringOf(complaint.content) ?? '', MAX_CONTEXT_CHARS);
    const [contentId, conversationId] = [complaint.contentId, complaint.conversationId].map((id) => textOf(id) ?? '');
    // `dialogCardMore` is JSON inside JSON and must be decoded twice. Empty content is left out
    // entirely. The content and conversation ids go to the log, masked, and not into these
    // details.
    this.#pendingInfo = JSON.stringify({
      appId: COMPLAIN_APP_ID,
      sceneId: COMPLAIN_SCENE_ID,
      subSceneId: COMPLAIN_SUB_SCENE_ID,
      deviceId,
      additionalContext: { dialogCardMore: JSON.stringify({ interactionId: -1, ...(content && { content }) }) },
    });
    const mask = (id?: string) => (id ? maskIdentifier(id) : '-');
    log.info(
      `[complain] prepare url=${url} contentChars=${content.length} contentId=${mask(contentId)}` +
        ` conversationId=${mask(conversationId)} appId=${COMPLAIN_APP_ID} subSceneId=${COMPLAIN_SUB_SCENE_ID}` +
        ' accessToken=none',
    );
    return { url };
  }

  readInfo(): string {
    const info = this.#pendingInfo;
    const payload = `payloadChars=${info.length} body=${describePayload(info)}`;
    this.#deps.log.info(`[${COMPLAIN_INFO_LOG_KEYWORD}] [complain] complainAddInfo ${payload}`);
    return info;
  }

  readMeta(): string {
    const meta: ComplainMeta = { uid: this.#deps.uid?.() ?? '', descPrefix: COMPLAIN_DESC_PREFIX };
    return JSON.stringify(meta);
  }
}

/** Truncates without splitting a surrogate pair. */
function truncate(text: string, max: number): string {
  // A cut of `a😀` at 2 leaves `a` and half of the emoji; the pattern removes that half.
  return text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '');
}
