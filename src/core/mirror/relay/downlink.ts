import { createHash } from 'node:crypto';
import { extractCronQueries } from '#core/cron';
import { extractSyncTopicFileBlocks } from '#core/reports';
import { WORKSPACE_FOLDER_MISSING } from '#shared/files/workspace';
import { SerialQueue } from '#shared/lib/async';
import { BoundedMap } from '#shared/lib/bounded-map';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, firstText } from '#shared/lib/fields';
import { isTooDeep, parseJson } from '#shared/lib/json';
import { messageParts, textFromParts } from '#shared/mirror/frames';
import type { MobileChatStore } from '../chat/chat-store.ts';
import { TOPIC_DELETED, type TurnMessage } from '../conversations/preparation.ts';
import {
  extractAgentEventQueries,
  extractSyncTopicUpdates,
  isClientConsumableAgentEventFrame,
} from '../frames/agent-events.ts';
import {
  applyMissingWorkspaceDefault,
  extractInboundMobileCancel,
  extractInboundMobileHitlRsp,
  extractInboundMobileUser,
  extractUserTaskFrameContext,
  isPluginSkillResponse,
  mobileFrameConversationKey,
  mobileFrameConversationKeys,
  mobileFrameNeedsDefaultWorkspace,
  mobileFrameSenderDeviceType,
} from '../frames/inbound.ts';
import { STREAM_METHOD } from '../frames/parts.ts';
import { buildChannelOfflineFinalFrame, CHANNEL_OFFLINE_NOTICE } from '../frames/replies.ts';
import type { MobileMirrorSignal } from '../frames/signals.ts';
import type { SyncTopicUpdate } from '../frames/sync-update.ts';
import { logFrame } from './frame-log.ts';
import type { RelayFrame } from './local-servers.ts';
import { answerAgentEventQueries, answerCronQueries, MOBILE_CONNECT_OFF_NOTICE, type QueryDeps } from './queries.ts';

const MOBILE_SENDER_TYPE_TTL_MS = 30 * 60_000;
const PREPARATION_FAILED_NOTICE = '电脑未能应用这个话题的权限模式，请稍后重试。';
const MAX_SENDERS = 500;
const MAX_SEEN_FRAMES = 1000;

export interface DownlinkDeps extends QueryDeps {
  mobileStore: Pick<MobileChatStore, 'recordQuery'>;
  mobileDefaultWorkspaceProvider(conversationKey: string): Promise<string>;
  /**
   * Runs before the agent gets the message. If it rejects, the message is refused. `signal` aborts when a stop arrives,
   * which waits until this has ended.
   */
  prepareTurn(message: TurnMessage, signal: AbortSignal): Promise<void>;
  onSyncTopicUpdate(update: SyncTopicUpdate): void;
  conversationOfTask(taskId: string): string | undefined;
  emitMirror(signal: MobileMirrorSignal): void;
  /** Sends the end of a turn, and again after a reconnect if the cloud has missed it. */
  deliverToCloud(taskId: string, frame: object): void;
  /** Ends a running turn of the phone on both devices. */
  stopTurn(taskId: string, notice: string): void;
  forwardToPlugin(text: string): void;
  forwardToPelvo(frame: RelayFrame): void;
}

/** Handles the frames from the cloud one after the other, so that a stop can't overtake its prompt. */
export class Downlink {
  readonly #deps: DownlinkDeps;
  readonly #queue = new SerialQueue();
  readonly #senderTypes = new BoundedMap<{ type: string; at: number }>(MAX_SENDERS);
  readonly #seenFrames = new BoundedMap<true>(MAX_SEEN_FRAMES);
  #generation = 0;
  /** Aborts when the next stop arrives. */
  #untilStop = new AbortController();

  constructor(deps: DownlinkDeps) {
    this.#deps = deps;
  }

  /** Never rejects. */
  handleCloudMessage(text: string): Promise<void> {
    const generation = this.#generation;
    const isDropped = () => generation !== this.#generation;
    const value = parseJson(text);
    if (fieldsOf(value).method === 'tasks/cancel') {
      this.#untilStop.abort();
      this.#untilStop = new AbortController();
    }
    const { signal } = this.#untilStop;
    return this.#queue
      .run(async () => (isDropped() ? undefined : this.#dispatch({ text, value }, signal, isDropped)))
      .catch((error: unknown) => this.#deps.log.warn(`[cloud-relay] 下行帧处理失败: ${errorMessage(error)}`));
  }

  dropQueuedFrames(): void {
    this.#generation += 1;
  }

  whenHandled(): Promise<void> {
    return this.#queue.run(async () => undefined);
  }

  async #dispatch({ text, value }: RelayFrame, signal: AbortSignal, isDropped: () => boolean): Promise<void> {
    const { log, allowsMobileConnect, conversationOfTask, emitMirror, forwardToPlugin, forwardToPelvo } = this.#deps;
    if (isTooDeep(value)) throw new Error(`嵌套过深（len=${text.length}）`);
    logFrame(log, '下行', value ?? text);
    const frame = fieldsOf(value);
    this.#rememberMobileSenderType(frame);
    if (isPluginSkillResponse(frame)) return forwardToPlugin(text);
    if (this.#isRepeated(frame, text)) return;
    this.#recordMobileQuery(frame);
    if (this.#tryHandleClientAgentEvents(frame)) return;
    if (!allowsMobileConnect() && frame.method !== 'tasks/cancel')
      return this.#refuse(frame, MOBILE_CONNECT_OFF_NOTICE);

    const stop = extractInboundMobileCancel(frame, conversationOfTask);
    if (stop) emitMirror(stop);
    const isChanged = await this.#injectCloudDefaultWorkspace(frame);
    // The relay was stopped meanwhile, and the cloud need not send the frame again.
    if (isDropped()) return this.#refuse(frame);
    const user = extractInboundMobileUser(frame);
    const answer = extractInboundMobileHitlRsp(frame);
    const message = user ?? answer ?? stop;
    try {
      if (message) await this.#deps.prepareTurn(message, signal);
    } catch (error) {
      const isForUser = [WORKSPACE_FOLDER_MISSING, TOPIC_DELETED].includes(errorCode(error) ?? '');
      return this.#refuse(frame, isForUser ? errorMessage(error) : PREPARATION_FAILED_NOTICE);
    }
    if (answer) emitMirror(answer);
    if (user) {
      const key = mobileFrameConversationKey(frame) || user.convId;
      const senderDeviceType = user.senderDeviceType ?? this.#recentMobileSenderType(key);
      emitMirror({ ...user, ...(senderDeviceType && { senderDeviceType }) });
    }
    forwardToPelvo({ text: isChanged ? JSON.stringify(frame) : text, value });
  }

  /** The cloud may deliver a frame again. A prompt would run twice, and an answer would close the next card. */
  #isRepeated(frame: Fields, text: string): boolean {
    if (!extractUserTaskFrameContext(frame) && !extractInboundMobileHitlRsp(frame)) return false;
    const digest = createHash('sha256').update(text).digest('base64');
    const isRepeated = this.#seenFrames.has(digest);
    this.#seenFrames.set(digest, true);
    return isRepeated;
  }

  #refuse(frame: Fields, notice = CHANNEL_OFFLINE_NOTICE): void {
    const { log, agentId, deliverToCloud, stopTurn } = this.#deps;
    log.warn(`[cloud-relay] 下行消息已拒绝: ${notice}`);
    const prompt = extractUserTaskFrameContext(frame);
    if (prompt) deliverToCloud(prompt.taskId, buildChannelOfflineFinalFrame({ ...prompt, agentId }, notice));
    // The cloud counts the card as answered, so its turn would wait forever.
    const answer = extractInboundMobileHitlRsp(frame);
    if (answer) stopTurn(answer.taskId, notice);
  }

  /** Returns true if nothing in the frame is left for the agent. */
  #tryHandleClientAgentEvents(frame: Fields): boolean {
    const deps = this.#deps;
    const warn = (what: string) => (error: unknown) => deps.log.warn(`[cloud-relay] ${what}: ${errorMessage(error)}`);
    const updates = extractSyncTopicUpdates(frame);
    for (const update of updates) {
      try {
        deps.onSyncTopicUpdate(update);
        deps.log.info(`[cloud-relay] syncTopicUpdate 已推前端 ${describeUpdate(update)}`);
      } catch (error) {
        warn('syncTopicUpdate 推送失败')(error);
      }
    }
    const cronQueries = extractCronQueries(frame);
    if (cronQueries.length > 0) answerCronQueries(deps, frame, cronQueries).catch(warn('CronQuery 应答失败'));
    const queries = extractAgentEventQueries(frame);
    if (queries) {
      answerAgentEventQueries(deps, frame, queries.names).catch(warn('AgentEvent 查询应答失败'));
      return !queries.hasUnhandledEvents;
    }
    if (updates.length > 0 && frame.method !== STREAM_METHOD) return true;
    return updates.length + cronQueries.length > 0 && isClientConsumableAgentEventFrame(frame);
  }

  #recordMobileQuery(frame: Fields): void {
    if (frame.method !== STREAM_METHOD) return;
    const conversationId = firstText(fieldsOf(frame.params).sessionId) ?? '';
    const syncInteractionId = extractInboundMobileUser(frame)?.syncInteractionId;
    this.#deps.mobileStore.recordQuery(conversationId, textFromParts(messageParts(frame)), syncInteractionId);
  }

  #rememberMobileSenderType(frame: Fields): void {
    const type = mobileFrameSenderDeviceType(frame);
    if (!type) return;
    for (const key of mobileFrameConversationKeys(frame)) this.#senderTypes.set(key, { type, at: Date.now() });
  }

  #recentMobileSenderType(key: string): string | undefined {
    const sender = this.#senderTypes.get(key);
    return sender && Date.now() - sender.at <= MOBILE_SENDER_TYPE_TTL_MS ? sender.type : undefined;
  }

  /** Returns whether it wrote a folder into the frame. */
  async #injectCloudDefaultWorkspace(frame: Fields): Promise<boolean> {
    const { log, mobileDefaultWorkspaceProvider } = this.#deps;
    const key = mobileFrameConversationKey(frame);
    if (!key || !mobileFrameNeedsDefaultWorkspace(frame)) return false;
    const path = await mobileDefaultWorkspaceProvider(key).catch((error: unknown) =>
      log.warn(`[cloud-relay] 云端缺省工作目录分配失败 key=${key}: ${errorMessage(error)}`),
    );
    if (!path || !applyMissingWorkspaceDefault(frame, path)) return false;
    log.info(`[cloud-relay] 云端未指定工作目录 → 注入默认目录 key=${key} path=${path}`);
    return true;
  }
}

function describeUpdate(update: SyncTopicUpdate): string {
  const { conv_id, interaction, read_interaction_id, read_seq, status, deleted_interactions } = update;
  const names = interaction ? extractSyncTopicFileBlocks(interaction).map(({ name }) => name || '?') : [];
  return Object.entries({
    conv_id,
    seq: interaction?.seq,
    read_interaction_id,
    read_seq,
    status,
    deleted: deleted_interactions?.length,
    title: update.topic_summary.title || '-',
    fileDirectives: names.length > 0 ? `${names.length}[${names.join(', ')}]` : undefined,
  })
    .flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`))
    .join(' ');
}
