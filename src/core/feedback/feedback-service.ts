/*
 * Sends feedback, votes and queries about earlier feedback to the feedback service, and uploads
 * logs and images that belong to a submission. Requests go through `#call`, which adds
 * authentication, a trace id and device data. Submitting has two stages: the request declares the
 * hashes and sizes of the files, and the reply returns upload targets, to which the files are sent
 * in the background. Problems with files are logged and don't fail the submission, while a failed
 * request is passed on to the caller.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { type MarketAccount, buildMarketHeaders, callWithMarketAuth } from '#core/account';
import { type Logger, type NetworkRoutes, formatError, maskIdentifier } from '#core/base';
import type { AreaHandlers } from '#shared/bridge/contract';
import type {
  FeedbackFormConfig,
  FeedbackPage,
  FeedbackSubmission,
  FeedbackSubmitResult,
  FeedbackUploadTarget,
  FeedbackVote,
} from '#shared/bridge/feedback';
import { type Fields, isFields, itemsOf, textOf } from '#shared/lib/fields';
import type { FeedbackLogPack } from './log-pack.ts';
import { type FeedbackRoute, postFeedback, putObject } from './requests.ts';
import {
  type AcceptedAttachment,
  buildFeedback,
  composeFeedbackContent,
  countChars,
  logScopeDays,
  sanitizeFeedbackAttachments,
} from './submission.ts';

export interface FeedbackDeps {
  log: Logger;
  /** Directory for log packs. */
  packDir: string;
  account: MarketAccount;
  routes: NetworkRoutes;
  appVersion: string;
  platformAgentId(): string;
  /** Base URL of the feedback service. */
  baseUrl(): string;
}

/**
 * Both limits count code points, not UTF-16 units.
 */
const VOTE_QUERY_MAX_CHARS = 2000;
const VOTE_ANSWER_MAX_CHARS = 8000;

/** Submits user feedback and votes on answers. */
export class FeedbackService implements AreaHandlers<'feedback'> {
  readonly #deps: FeedbackDeps;
  readonly #route: FeedbackRoute;

  constructor(deps: FeedbackDeps) {
    this.#deps = deps;
    // One route object serves both API requests and uploads, so their trace lines share a prefix.
    this.#route = { routes: deps.routes, trace: (line) => deps.log.info(`[feedback-trace] ${line}`) };
  }

  async submit(submission: FeedbackSubmission): Promise<FeedbackSubmitResult> {
    // `platformAgentId` is called detached from the dependencies object, so an implementation must
    // not rely on `this`. The same goes for `baseUrl` in `#call`.
    const { log, appVersion, platformAgentId } = this.#deps;
    // Throws on empty or overlong text, before any logs are packed or a request is made.
    const content = composeFeedbackContent(submission.content, submission.tags, appVersion);
    log.info(`[feedback] submit content(${countChars(content)} chars)`);
    // The pack has to exist before the request, which declares its hash and length.
    const pack = await this.#packLogs(submission);
    const attachments = this.#takeAttachments(submission);
    // Spreading undefined or false adds no keys, so a submission without logs or images doesn't
    // mention them at all.
    const feedback = {
      ...buildFeedback(submission, content, platformAgentId()),
      ...(pack && { fileSha256: pack.fileSha256, logsLength: pack.logsLength }),
      ...(attachments.length > 0 && {
        attachmentRequireList: attachments.map(({ fileSha256, bytes }) => ({ fileSha256, fileLength: bytes.length })),
      }),
    };
    try {
      const result = parseSubmitResult(await this.#call('/submit', { feedback }));
      log.info(`[feedback] submit success feedbackId=${result.feedbackId ?? '(none)'}`);
      // Deliberately not awaited: the user gets the result without waiting for the uploads. This
      // can't cause an unhandled rejection, because the method catches its own errors.
      void this.#uploadInBackground(result, pack, attachments);
      return result;
    } catch (error) {
      log.warn(`[feedback] submit failed: ${formatError(error)}`);
      throw error;
    }
  }

  async #packLogs({ logScope }: FeedbackSubmission): Promise<FeedbackLogPack | undefined> {
    const { log, packDir } = this.#deps;
    const days = logScopeDays(logScope);
    // A scope of zero days means that the user sends no logs.
    if (days === 0) return undefined;
    try {
      // Loaded on first use, because of the ZIP library.
      const { packFeedbackLogs } = await import('./log-pack.ts');
      const pack = await packFeedbackLogs({ log, packDir, days });
      const { zipPath, logsLength, fileSha256 } = pack;
      log.info(`[feedback] log pack scope=${logScope} zip=${zipPath} bytes=${logsLength} sha256=${fileSha256}`);
      return pack;
    } catch (error) {
      // Returning undefined lets the submission go on without logs.
      log.warn(`[feedback] 日志打包失败，降级为无日志提交: ${formatError(error)}`);
      return undefined;
    }
  }

  /**
   * Refused files are logged with the reason and left out; they don't stop the submission.
   */
  #takeAttachments({ attachments = [] }: FeedbackSubmission): AcceptedAttachment[] {
    const { log } = this.#deps;
    const { accepted, rejected } = sanitizeFeedbackAttachments(attachments);
    for (const { name, reason } of rejected) log.warn(`[feedback] 附件被拒绝 name=${name}: ${reason}`);
    if (accepted.length > 0) {
      log.info(`[feedback] attachments accepted=${accepted.length} rejected=${rejected.length}`);
    }
    return accepted;
  }

  async #uploadInBackground(
    result: FeedbackSubmitResult,
    pack: FeedbackLogPack | undefined,
    attachments: AcceptedAttachment[],
  ): Promise<void> {
    const { log } = this.#deps;
    try {
      // The log goes first. `#uploadLog` handles its own errors, so a failure there doesn't keep
      // the images from being sent. Without an upload URL the pack stays unsent.
      if (pack && result.uploadUrl) await this.#uploadLog(result, pack);
      if (attachments.length > 0) await this.#uploadAttachments(result.attachmentUploadList ?? [], attachments);
      log.info('[feedback] 后台上传结束');
    } catch (error) {
      log.warn(`[feedback] 后台上传异常结束: ${formatError(error)}`);
    }
  }

  async #uploadLog(target: FeedbackUploadTarget, { zipPath }: FeedbackLogPack): Promise<void> {
    const { log } = this.#deps;
    try {
      // The archive is read from disk only now, so it must still exist after the submission. A
      // failed read is logged like a failed upload.
      const { status, etag = '-' } = await putObject(target, await readFile(zipPath), '日志上传', this.#route);
      log.info(`[feedback] log upload success status=${status} etag=${etag}`);
    } catch (error) {
      log.warn(`[feedback] log upload failed: ${formatError(error)}`);
    }
  }

  async #uploadAttachments(targets: FeedbackUploadTarget[], attachments: AcceptedAttachment[]): Promise<void> {
    const { log } = this.#deps;
    const [urls, count] = [targets.length, attachments.length];
    if (urls === 0) {
      log.warn(`[feedback] 附件上传跳过：服务端未返回上传地址（附件 ${count} 个）`);
      return;
    }
    // A mismatch isn't fatal: with 2 URLs for 3 attachments, the first two are sent and the third
    // is dropped.
    if (urls !== count) {
      log.warn(`[feedback] 附件上传地址数量不匹配 urls=${urls} attachments=${count}，按较小者上传`);
    }
    // The index pairs an attachment with its target, so the attachments must keep the order in
    // which they were declared. Uploads run one after another.
    for (const [index, { name, bytes }] of attachments.slice(0, urls).entries()) {
      const target = targets[index]!;
      // Skips only this attachment, and the following ones keep their own index.
      if (!target.uploadUrl) {
        log.warn(`[feedback] 附件上传跳过 index=${index}: 上传地址或附件缺失`);
        continue;
      }
      const which = `index=${index} name=${name}`;
      // Catching inside the loop lets the remaining images go out after one fails.
      try {
        const { status, etag = '-' } = await putObject(target, bytes, '附件上传', this.#route);
        log.info(`[feedback] attachment upload success ${which} status=${status} etag=${etag}`);
      } catch (error) {
        log.warn(`[feedback] attachment upload failed ${which}: ${formatError(error)}`);
      }
    }
  }

  async like(vote: FeedbackVote): Promise<void> {
    const { log } = this.#deps;
    const { likeOrDislike } = vote;
    const [sessionId, messageId] = [textOf(vote.sessionId), textOf(vote.messageId)];
    // A vote can't be tied to an answer without both ids, so it is refused before any request. A
    // blank id counts as missing.
    if (!sessionId || !messageId) throw new Error('缺少回答关联标识');
    // The type isn't enforced at run time, so the value is checked as well; the comparison is
    // case-sensitive.
    if (!['LIKE', 'DISLIKE'].includes(likeOrDislike)) throw new Error('无效的评价类型');
    const query = clipVoteText(vote.query, VOTE_QUERY_MAX_CHARS);
    const answer = clipVoteText(vote.answer, VOTE_ANSWER_MAX_CHARS);
    const payload = {
      intent: textOf(vote.intent) ?? 'ANSWER',
      likeOrDislike,
      sessionId,
      messageId,
      interactionId: textOf(vote.interactionId),
      dialogId: textOf(vote.dialogId),
      query,
      answer,
    };
    try {
      await this.#call('/like', payload);
    } catch (error) {
      log.warn(`[feedback] like failed vote=${likeOrDislike}: ${formatError(error)}`);
      throw error;
    }
    const ids = `session=${maskIdentifier(sessionId)} message=${maskIdentifier(messageId)}`;
    // Logs the lengths of the question and answer, not their text.
    const lengths = `queryChars=${query?.length ?? 0} answerChars=${answer?.length ?? 0}`;
    log.info(`[feedback] like success ${ids} vote=${likeOrDislike} ${lengths}`);
  }

  async initial(): Promise<FeedbackFormConfig> {
    // Fields are copied only if they have the expected type, so a malformed one is simply absent.
    // `feedbackCatetoryList` must keep this spelling, as it is the key read from the reply.
    const { feedbackReplyFlag, feedbackTypeConfig, feedbackCatetoryList } = await this.#call('/initial');
    return {
      ...(typeof feedbackReplyFlag === 'string' && { feedbackReplyFlag }),
      ...(Array.isArray(feedbackTypeConfig) && { feedbackTypeConfig }),
      ...(Array.isArray(feedbackCatetoryList) && { feedbackCatetoryList }),
    };
  }

  async list(query: { limit?: number; start?: string; type?: string } = {}): Promise<FeedbackPage> {
    const { limit = 20, start, type = 'BOTH' } = query;
    // Brings the limit to a whole number from 1 to 100: 19.9 becomes 19, 0 becomes 1 and 500
    // becomes 100.
    const paginationReq = { limit: Math.min(100, Math.max(1, Math.trunc(limit))), start };
    const { paginationRsp, feedbackList } = await this.#call('/query-list', { paginationReq, type });
    const { total, next } = isFields(paginationRsp) ? paginationRsp : {};
    const list: unknown[] = Array.isArray(feedbackList) ? feedbackList : [];
    // Without a numeric total from the service, the total is the size of this page.
    return {
      total: typeof total === 'number' ? total : list.length,
      ...(typeof next === 'string' && { next }),
      feedbackList: list,
    };
  }

  async detail(feedbackId: string): Promise<unknown> {
    const payload = await this.#call('/query-by-id', feedbackIdBody(feedbackId));
    const { feedbackList: record } = payload;
    // A single record arrives as an object under `feedbackList`. If it isn't one, or has no id,
    // the caller gets the entire reply.
    return isFields(record) && record.feedbackId ? record : payload;
  }

  async receipt(feedbackId: string): Promise<void> {
    await this.#call('/receipt', feedbackIdBody(feedbackId));
  }

  async remove(feedbackId: string): Promise<void> {
    await this.#call('/delete', feedbackIdBody(feedbackId));
  }

  async #call(path: string, body: object = {}): Promise<Fields> {
    const { account, baseUrl, appVersion } = this.#deps;
    // The base URL is read for each call, so a changed address takes effect with the next request.
    const url = baseUrl() + path;
    return callWithMarketAuth(account, url, (auth) => {
      // Built inside the callback, because the headers and device id depend on the credentials it
      // receives. The trace id is a UUID without hyphens, 32 hexadecimal digits.
      const headers = { ...buildMarketHeaders(auth), 'x-quov-trace-id': randomUUID().replaceAll('-', '') };
      const device = { brand: 'QUENDRA', deviceId: auth.deviceId, deviceType: 'pc', prdVer: appVersion };
      // The body is spread last, so a body with its own `endpoint` key would replace the device
      // data.
      return postFeedback(url, headers, { endpoint: { device }, ...body }, this.#route);
    });
  }
}

function feedbackIdBody(feedbackId: string) {
  const id = textOf(feedbackId);
  // Stops a blank id before it reaches the service, which matters most for `remove`.
  if (!id) throw new Error('反馈编号不能为空');
  return { feedbackId: id };
}

function clipVoteText(text: string | undefined, maxChars: number): string | undefined {
  const whole = textOf(text);
  // Missing text is returned as it is. Spreading cuts by code point, so a surrogate pair isn't
  // split.
  return whole && [...whole].slice(0, maxChars).join('');
}

/**
 * Copies known fields of the right type and drops the rest. The reply is itself the upload target
 * for the log pack, while the images have their own list.
 */
function parseSubmitResult(reply: Fields): FeedbackSubmitResult {
  const { feedbackId, toast, attachmentUploadList } = reply;
  return {
    ...(typeof feedbackId === 'string' && { feedbackId }),
    ...parseUploadTarget(reply),
    ...(Array.isArray(attachmentUploadList) && {
      // Invalid targets keep their position, because targets are matched to attachments by index.
      attachmentUploadList: attachmentUploadList.map((target) => (isFields(target) ? parseUploadTarget(target) : {})),
    }),
    ...(typeof toast === 'string' && { toast }),
  };
}

/**
 * A target without a string URL comes out without `uploadUrl`, which the upload methods take as a
 * reason to skip it.
 */
function parseUploadTarget({ uploadUrl, uploadHeaders }: Fields): FeedbackUploadTarget {
  return {
    ...(typeof uploadUrl === 'string' && { uploadUrl }),
    ...(Array.isArray(uploadHeaders) && {
      uploadHeaders: itemsOf(uploadHeaders).map(({ name, value }) => ({ name: String(name), value: String(value) })),
    }),
  };
}
