import { type Log, maskCredentialInJson } from '#core/base';
import { type Fields, fieldsOf, idOf, textOf } from '#shared/lib/fields';
import { isTopicPermissionMode } from '#shared/mirror/ids';
import * as wire from '#shared/mirror/protocol';
import type { ReportSockets, ReportUser } from '../socket/report-sockets.ts';
import { type JsonRequest, requestJson } from '../socket/request-json.ts';
import * as frames from './request-frames.ts';
import * as responses from './responses.ts';
import type { InteractionsPage, MobileInvokeRsp, TopicListing, TopicQueries, TopicRow, TopicTarget } from './types.ts';

const QUERY_TIMEOUT_MS = 15_000;
const QUERY_CONVERSATIONS_TIMEOUT_MS = 30_000;
const QUERY_MAX_PAGES = 40;
/**
 * The topic list starts this far in the future. If this computer's clock is slow, the topics that were used last would
 * otherwise be missing, and a complete list without them would delete them here.
 */
const CLOCK_MARGIN_MS = 24 * 3600_000;
const LOGGED_RESPONSE_LENGTH = 500;

export const REPORT_TAG = '[report-conversations]';

const TAGS: Record<string, string> = {
  [wire.QUERY_TOPICS_EVENT]: '[query-topics]',
  [wire.QUERY_CONVERSATIONS_EVENT]: '[query-conversations]',
  [wire.UPDATE_TOPIC_TITLE_EVENT]: '[update-topic-title]',
  [wire.TOPIC_PROPERTY_UPDATE_EVENT]: '[topic-property-update]',
  [wire.INVOKE_RSP_EVENT]: '[invoke-rsp]',
  [wire.DELETE_TOPIC_EVENT]: '[delete-topic]',
  [wire.DELETE_TOPICS_EVENT]: '[delete-topics]',
  [wire.TOPIC_READ_EVENT]: '[topic-read]',
};

/** The one-shot requests of the report client. */
export abstract class TopicRequests implements TopicQueries {
  protected readonly sockets: ReportSockets;
  protected readonly log: Pick<Log, 'info' | 'warn'>;

  constructor(sockets: ReportSockets, log: Pick<Log, 'info' | 'warn'>) {
    this.sockets = sockets;
    this.log = log;
  }

  protected abstract get user(): ReportUser;
  protected abstract get isInvokeRspReportEnabled(): boolean;

  async queryAllTopics(input: { pageSize?: number; sandboxType?: string } = {}): Promise<TopicListing> {
    const { user } = this;
    const topics = new Map<string, TopicRow>();
    const softDeleted = new Set<string>();
    const newest = Date.now() + CLOCK_MARGIN_MS;
    const readPage = async (lastMessageAt: number) => {
      const build: JsonRequest['build'] = (device) => frames.buildQueryTopicsFrame(device, { ...input, lastMessageAt });
      const page = responses.parseQueryTopicsResponse(await this.request(wire.QUERY_TOPICS_EVENT, build, user));
      if (!page) throw new Error('QueryTopics 响应无法解析');
      for (const id of page.soft_deleted_conv_ids) softDeleted.add(id);
      for (const row of page.items) if (!topics.has(row.conv_id)) topics.set(row.conv_id, row);
      return page;
    };
    let [cursor, hasMore, succeeded, count] = [newest, true, true, 0];
    for (; hasMore && count < QUERY_MAX_PAGES; count += 1) {
      const page = await readPage(cursor);
      hasMore = page.has_more;
      succeeded &&= page.succeeded;
      const next = page.min_last_message_at ?? cursor;
      if (hasMore && next >= cursor) {
        const cursors = `cursor=${cursor} next=${page.min_last_message_at ?? '(无)'}`;
        this.log.warn(`[query-topics] has_more=true 但游标无法推进 ${cursors}，停止翻页`);
        break;
      }
      cursor = next;
    }
    // A topic that got a message between two pages has moved to the first one.
    if (!hasMore && count > 1) succeeded &&= (await readPage(newest)).succeeded;
    const items = [...topics.values()].filter((row) => !softDeleted.has(row.conv_id));
    this.log.info(
      `[query-topics] 完成 count=${items.length}${softDeleted.size > 0 ? ` soft_deleted=${softDeleted.size}` : ''}`,
    );
    return { items, deletedConvIds: [...softDeleted], complete: succeeded && !hasMore };
  }

  async queryAllConversations(input: TopicTarget & { pageSize?: number; lastSeq?: number }): Promise<InteractionsPage> {
    const { user } = this;
    const convId = required(input.convId, 'conv_id');
    const pages: InteractionsPage[] = [];
    do {
      const options = { ...input, page: pages.length + 1 };
      const build: JsonRequest['build'] = (device) => frames.buildQueryConversationsFrame(device, options);
      const response = await this.request(wire.QUERY_CONVERSATIONS_EVENT, build, user);
      const page = responses.parseQueryConversationsResponse(response);
      pages.push(ofTopic('QueryConversations', convId, page, ` itemsLen=${itemCount(response)}`));
    } while (pages.at(-1)!.has_more && pages.length < QUERY_MAX_PAGES);
    const items = pages.flatMap((page) => page.items);
    const deleted = pages.flatMap((page) => page.deleted);
    this.log.info(`[query-conversations] 完成 conv_id=${convId} count=${items.length} deleted=${deleted.length}`);
    return { ...pages.at(-1)!, items, deleted };
  }

  async updateTopicTitle(input: TopicTarget & { title: string }) {
    const options = { ...input, convId: required(input.convId, 'conv_id'), title: required(input.title, 'title') };
    const response = await this.request(wire.UPDATE_TOPIC_TITLE_EVENT, (device) =>
      frames.buildUpdateTopicTitleFrame(device, options),
    );
    const parsed = responses.parseUpdateTopicTitleResponse(response);
    return ofTopic('UpdateTopicTitle', options.convId, parsed, codeText(response));
  }

  async updateTopicProperty(input: { convId: string; permissionMode: string }) {
    const convId = required(input.convId, 'conv_id');
    if (!isTopicPermissionMode(input.permissionMode)) throw new Error(`permission_mode 非法: ${input.permissionMode}`);
    const response = await this.request(wire.TOPIC_PROPERTY_UPDATE_EVENT, (device) =>
      frames.buildTopicPropertyUpdateFrame(device, { ...input, convId }),
    );
    const confirmed = responses.parseTopicPropertyUpdateResponse(response, convId);
    if (!confirmed) this.log.warn(`[topic-property-update] 响应未确认成功 conv_id=${convId}`);
    return confirmed ?? { conv_id: convId };
  }

  async reportMobileInvokeRsp(input: MobileInvokeRsp): Promise<void> {
    const convId = required(input.convId, 'conv_id');
    const askUserId = required(input.askUserId, 'ask_user_id');
    if (!this.isInvokeRspReportEnabled) {
      this.log.info(`[invoke-rsp] 跳过（现网未开） conv_id=${convId} ask_user_id=${askUserId}`);
      // The caller must keep the card, because the phone's turn is still waiting.
      throw new Error('暂时无法在电脑上回答，请在手机上操作');
    }
    const response = await this.request(wire.INVOKE_RSP_EVENT, (device) =>
      frames.buildStandaloneInvokeRspFrame(device, input),
    );
    if (!responses.succeeded(response)) throw new Error(`InvokeRsp 未被接受${codeText(response)}`);
    this.log.info(`[invoke-rsp] 已上报 conv_id=${convId} ${describe(response)}`);
  }

  async deleteTopic(input: TopicTarget) {
    const convId = required(input.convId, 'conv_id');
    const response = await this.request(wire.DELETE_TOPIC_EVENT, (device) =>
      frames.buildDeleteTopicFrame(device, { ...input, convId }),
    );
    return ofTopic('DeleteTopic', convId, responses.parseDeleteTopicResponse(response));
  }

  async deleteTopics(input: { convIds: string[]; sandboxType?: string }) {
    const convIds = [...new Set(input.convIds.flatMap((id) => textOf(id) ?? []))];
    if (convIds.length === 0) throw new Error('conv_ids 为空');
    const result = responses.parseDeleteTopicsResponse(
      await this.request(wire.DELETE_TOPICS_EVENT, (device) =>
        frames.buildDeleteTopicsFrame(device, { ...input, convIds }),
      ),
    );
    if (!result) throw new Error('DeleteTopics 响应无法解析');
    const failed = result.failed_conv_ids.filter((id) => convIds.includes(id));
    const deleted = result.conv_ids.length > 0 ? result.conv_ids : convIds.filter((id) => !failed.includes(id));
    this.log.info(`[delete-topics] 完成 ok=${deleted.length} fail=${failed.length}`);
    return { conv_ids: deleted, ...(failed.length > 0 && { failed_conv_ids: failed }) };
  }

  async topicRead(input: TopicTarget & { syncInteractionId?: string; seq?: number }) {
    const convId = required(input.convId, 'conv_id');
    const response = await this.request(wire.TOPIC_READ_EVENT, (device) => frames.buildTopicReadFrame(device, input));
    return ofTopic('TopicRead', convId, responses.parseTopicReadResponse(response));
  }

  /** A query of several pages passes its user, so that no page is read from the next account. */
  protected async request(event: string, build: JsonRequest['build'], user = this.user): Promise<Fields> {
    const { sockets, log } = this;
    const tag = TAGS[event] ?? REPORT_TAG;
    const timeoutMs = event === wire.QUERY_CONVERSATIONS_EVENT ? QUERY_CONVERSATIONS_TIMEOUT_MS : QUERY_TIMEOUT_MS;
    const response = await requestJson({ sockets, log }, user, { event, tag, timeoutMs, build });
    log.info(`${tag} 原始响应 ${describe(response)}`);
    return response;
  }
}

function required(text: string, name: string): string {
  if (!text.trim()) throw new Error(`${name} 为空`);
  return text.trim();
}

/** Throws unless the response was readable and is about the requested topic. */
function ofTopic<T extends { conv_id: string }>(event: string, convId: string, parsed: T | undefined, detail = ''): T {
  if (!parsed) throw new Error(`${event} 响应无法解析${detail}`);
  if (parsed.conv_id !== convId) throw new Error(`${event} conv_id 不匹配 expect=${convId} got=${parsed.conv_id}`);
  return parsed;
}

function codeText({ code, message }: Fields): string {
  return `（${[idOf(code) ?? '?', textOf(message)].filter(Boolean).join(' ')}）`;
}

function itemCount({ data }: Fields): number | string {
  const { items } = fieldsOf(data);
  return Array.isArray(items) ? items.length : '(未知)';
}

/** Leaves out the items: they hold the user's conversations and signed file links. */
function describe(response: Fields): string {
  const { items, ...data } = fieldsOf(response.data);
  const text = maskCredentialInJson({ ...response, data }, LOGGED_RESPONSE_LENGTH);
  return items === undefined ? text : `${text} itemsLen=${itemCount(response)}`;
}
