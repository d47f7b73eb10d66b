import { watchResume } from '#core/base';
import { BoundedMap } from '#shared/lib/bounded-map';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { isTooDeep } from '#shared/lib/json';
import { textFromParts } from '#shared/mirror/frames';
import { originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import type { MobileChatStore } from '../chat/chat-store.ts';
import { withCardsShownElsewhere } from '../frames/cards.ts';
import { extractUserTaskFrameContext } from '../frames/inbound.ts';
import { extractOutboundAgentMirror } from '../frames/outbound.ts';
import { resultOfAgentResponse } from '../frames/parse-frame.ts';
import { buildBrokenOffFinalFrame, buildChannelOfflineFinalFrame } from '../frames/replies.ts';
import type { MobileMirrorSignal } from '../frames/signals.ts';
import type { AwaitedTurns } from './awaited-turns.ts';
import { type CloudAccess, CloudLink } from './cloud-link.ts';
import { CronListCache } from './cron-list.ts';
import { Downlink, type DownlinkDeps } from './downlink.ts';
import { logFrame } from './frame-log.ts';
import { LocalServers, type LocalServersDeps, type RelayFrame } from './local-servers.ts';
import type { RelayWorkspace } from './queries.ts';

const HEARTBEAT_MS = 20_000;
const CHANNEL_MISSING_INTERVAL_MS = 60_000;
const MAX_TASKS = 1000;
/** Every task without a workspace has a folder of its own. After a year, all of them would add 400 KB to each frame. */
const TASK_FOLDERS_SENT = 20;
const TOPIC_DELETED_NOTICE = '这个话题已删除，任务已停止。';
const CHANNEL_LOST_NOTICE =
  '电脑上的本地服务已断开，这次任务没有完成。已完成的步骤仍然有效，请先确认结果，再决定是否重新发送。';

export interface CloudWsRelayDeps
  extends
    CloudAccess,
    Pick<LocalServersDeps, 'localAuth' | 'pipePath'>,
    Pick<DownlinkDeps, 'mobileDefaultWorkspaceProvider' | 'cronQueryResponder' | 'prepareTurn' | 'onSyncTopicUpdate'> {
  awaitedTurns: Pick<AwaitedTurns, 'keepUndelivered' | 'listUndelivered' | 'listUnfinished' | 'noteStart' | 'noteEnd'>;
  mobileStore: Pick<MobileChatStore, 'recordQuery' | 'recordResponse' | 'endTurn'>;
  workspaceListProvider(): Promise<RelayWorkspace[]>;
  defaultWsUrlProvider(): string;
  onMobileDesktopMirror(signal: MobileMirrorSignal): void;
  /** Called for each phone turn that broke off with an earlier run of the application. */
  onBrokenOff(convId: string): void;
  /** Updates from other devices are missed while there is no connection. */
  onConnected(isFirst: boolean): void;
  onDisconnected(): void;
  /** A frame for the agent found no channel connected. Called at most once a minute. */
  onChannelMissing(): void;
  heartbeatMs?: number;
}

export interface RelayStartConfig {
  wsUrl?: string;
  uid?: string;
  /** Whether phones may drive this computer. */
  allowMobileConnect: boolean;
}

interface Undelivered {
  frame: object;
  isEnd: boolean;
}

/** Passes frames between the cloud's phone channel and the gateway, and tells the desktop what they mean. */
export class CloudWsRelay {
  readonly #deps: CloudWsRelayDeps;
  readonly #link: CloudLink;
  readonly #local: LocalServers;
  readonly #downlink: Downlink;
  readonly #cronList: CronListCache;
  readonly #taskConversations = new BoundedMap<string>(MAX_TASKS);
  /** The session ids of the prompts that the channel hasn't finished, by task id. */
  readonly #runningTasks = new BoundedMap<string | undefined>(MAX_TASKS);
  /** The last card or end of each turn until the cloud has read it. The phone would wait for it forever. */
  readonly #undelivered = new BoundedMap<Undelivered>(MAX_TASKS);
  /** Undefined while stopped. */
  #config: RelayStartConfig | undefined;
  #workspaces: RelayWorkspace[] = [];
  #heartbeatTimer: NodeJS.Timeout | undefined;
  #stopWatchingResume = () => {};
  #channelMissingLastAt = -Infinity;
  #wasConnected = false;

  constructor(deps: CloudWsRelayDeps) {
    this.#deps = deps;
    this.#cronList = new CronListCache(deps.cronQueryResponder, deps.log);
    this.#link = new CloudLink({
      ...deps,
      target: () => ({ url: this.#config?.wsUrl?.trim() || deps.defaultWsUrlProvider(), uid: this.#config?.uid ?? '' }),
      describeChannels: () => this.#local.describeChannels(),
      onOpen: () => this.#handleOpen(),
      onClose: () => this.#handleClose(),
      onMessage: (text) => void this.#downlink.handleCloudMessage(text),
    });
    this.#local = new LocalServers({
      ...deps,
      onChannelFrame: (frame) => this.#handleChannelFrame(frame),
      onPluginFrame: (frame) => this.#forwardPluginToCloud(frame),
      onChannelLost: () => this.endTurns(),
    });
    this.#downlink = new Downlink({
      ...deps,
      agentId: deps.localAuth.agentId,
      allowsMobileConnect: () => this.#config?.allowMobileConnect ?? false,
      listWorkspaces: () => this.#listWorkspaces(),
      conversationOfTask: (taskId) => this.#taskConversations.get(taskId),
      emitMirror: (signal) => this.#emitMobileDesktopMirror(signal),
      forwardToCloud: (value) => this.#forwardToCloud(value),
      deliverToCloud: (taskId, frame) => this.#deliverToCloud(taskId, { frame, isEnd: true }),
      stopTurn: (taskId, notice) => this.stopTurn(taskId, notice),
      forwardToPlugin: (text) => this.#local.forwardToPlugin(text),
      forwardToPelvo: (frame) => this.#forwardToPelvo(frame),
    });
  }

  /** Starts the local servers, and returns the URL for the gateway's configuration. */
  listen(): Promise<string | undefined> {
    return this.#local.start();
  }

  /** Starts the relay, or applies a new configuration to it. Never rejects. */
  async start(config: RelayStartConfig): Promise<void> {
    const isSwitched = config.allowMobileConnect !== this.#config?.allowMobileConnect;
    const isFirst = !this.#config;
    this.#config = config;
    if (isFirst) this.endTurnsOfEarlierRun();
    if (isSwitched) this.#sendHeartbeat();
    await Promise.all([this.refreshWorkspacesCache(), this.listen(), this.#link.start()]);
  }

  /** Call it when the route to the cloud has changed. */
  reconnect(): void {
    if (this.#config) void this.#link.connect();
  }

  /** Resolves once the connection to the cloud is confirmed or known to be lost. */
  checkConnection(): Promise<void> {
    return this.#link.check();
  }

  /** Resolves once the frames that have arrived so far are handled. */
  whenHandled(): Promise<void> {
    return this.#downlink.whenHandled();
  }

  stop(): void {
    this.#downlink.dropQueuedFrames();
    this.endTurns();
    this.#config = undefined;
    this.#taskConversations.clear();
    this.#link.stop();
    this.#local.stop();
  }

  /** The start does this too. Call it if the record of the turns could only be read later. */
  endTurnsOfEarlierRun(): void {
    if (!this.#config) return;
    const { awaitedTurns } = this.#deps;
    for (const [taskId, frame] of awaitedTurns.listUndelivered())
      if (!this.#undelivered.has(taskId)) this.#deliverToCloud(taskId, { frame, isEnd: true });
    const running = new Set(Array.from(this.#runningTasks.keys(), originTaskIdFromMobileHitlTaskId));
    for (const { sessionId, taskId } of awaitedTurns.listUnfinished()) {
      if (running.has(originTaskIdFromMobileHitlTaskId(taskId))) continue;
      this.#replyChannelOffline(taskId, sessionId, CHANNEL_LOST_NOTICE);
      this.#deps.onBrokenOff(sessionId);
    }
  }

  /** Keeps the old list if the new one can't be read. */
  async refreshWorkspacesCache(): Promise<void> {
    await this.#listWorkspaces().catch(() => undefined);
  }

  notifyCronChanged(): void {
    if (this.#config) this.#cronList.notifyChanged();
  }

  /** A blank name stands for the host name. */
  setDeviceName(name: string): void {
    const device = this.#link.deviceInfo;
    const deviceName = name.trim() || device?.hostname;
    if (!device || !deviceName || deviceName === device.deviceName) return;
    this.#link.deviceInfo = { ...device, deviceName };
    this.#sendHeartbeat();
  }

  async #listWorkspaces(): Promise<RelayWorkspace[]> {
    const workspaces = await this.#deps.workspaceListProvider();
    let left = TASK_FOLDERS_SENT;
    this.#workspaces = workspaces
      .filter(({ kind }) => kind !== 'default' || left-- > 0)
      .map(({ name, path }) => ({ name, path }));
    return workspaces;
  }

  #handleOpen(): void {
    this.#cloudSend(this.#ownFrame('init'));
    for (const [taskId, unread] of Array.from(this.#undelivered)) this.#deliverToCloud(taskId, unread);
    this.#deps.onConnected(!this.#wasConnected);
    this.#wasConnected = true;
    this.#cronList.startRefreshing();
    // What other devices did during a sleep, such as taking access away, must not wait until the heartbeat fails.
    this.#stopWatchingResume = watchResume(() => void this.checkConnection());
    this.#heartbeatTimer = setInterval(() => {
      if (this.#link.ping()) this.#sendHeartbeat();
      else this.#dropDeadLink();
    }, this.#deps.heartbeatMs ?? HEARTBEAT_MS);
  }

  #handleClose(): void {
    clearInterval(this.#heartbeatTimer);
    this.#stopWatchingResume();
    this.#cronList.stopRefreshing();
    this.#deps.onDisconnected();
  }

  #ownFrame(msgType: 'init' | 'heartbeat'): object {
    return { msgType, agentId: this.#deps.localAuth.agentId, timestamp: Date.now() };
  }

  #sendHeartbeat(): void {
    if (this.#link.state === 'open' && !this.#cloudSend(this.#ownFrame('heartbeat'))) this.#dropDeadLink();
  }

  #dropDeadLink(): void {
    this.#deps.log.warn('[cloud-relay] 心跳发送失败，断开待重连');
    this.#link.terminate();
  }

  /** Adds what the cloud must know about this computer. */
  #decorate(frame: Fields): Fields {
    const device = this.#link.deviceInfo;
    const uid = this.#config?.uid;
    // Several spreads in one literal are much slower, and this runs for every piece of an answer.
    return Object.assign(
      {},
      frame,
      uid && { uid },
      { sandboxType: 'sandbox_pc' },
      device && { hostname: device.deviceName, sandboxSystem: device.sandboxSystem, deviceId: device.deviceId },
      { devuSpaces: this.#workspaces, allowMobileConnect: this.#config?.allowMobileConnect ?? true },
      frame.msgType === 'heartbeat' && { cronList: this.#cronList.list },
    );
  }

  /** Sends a frame with what the cloud must know about this computer. What isn't JSON is sent as its text. */
  #cloudSend(value: unknown, text = ''): boolean {
    if (this.#link.state !== 'open') return false;
    const frame = isFields(value) ? this.#decorate(value) : value;
    // The log leaves out what every frame repeats, or one long answer would fill it.
    return this.#write('上行', frame === undefined ? text : JSON.stringify(frame), value);
  }

  #write(direction: '上行' | '上行-plugin', text: string, value: unknown): boolean {
    const { log } = this.#deps;
    logFrame(log, direction, value ?? text);
    try {
      this.#link.send(text);
      return true;
    } catch (error) {
      log.warn(`[cloud-ws][${direction}] 发送失败: ${errorMessage(error)}`);
      return false;
    }
  }

  /** Sends a frame that may get lost: the next ones say more, such as the pieces of an answer. */
  #forwardToCloud(value: unknown, text?: string): void {
    const { log } = this.#deps;
    if (this.#link.state === 'down') return log.warn('[cloud-relay] 云端未连接，丢弃 pelvo 消息');
    const kind = /(?:^|_)(init|heartbeat)$/.exec(firstText(fieldsOf(value).msgType) ?? '')?.[1];
    if (kind) return log.info(`[cloud-relay] 过滤渠道上行的 ${kind} 帧（init/heartbeat 由应用层统一发送）`);
    this.#cloudSend(value, text);
  }

  /** Sends a frame that must not get lost, and again after each reconnect until the cloud has read it. */
  #deliverToCloud(taskId: string, unread: Undelivered): void {
    const { awaitedTurns } = this.#deps;
    this.#undelivered.set(taskId, unread);
    // The application may end before the connection is back. A card is worthless then, but the phone waits for the end.
    if (unread.isEnd) awaitedTurns.keepUndelivered(taskId, fieldsOf(unread.frame));
    if (!this.#cloudSend(unread.frame)) return;
    this.#link.confirmDelivery(() => {
      if (this.#undelivered.get(taskId) !== unread) return;
      this.#undelivered.delete(taskId);
      awaitedTurns.keepUndelivered(taskId);
    });
  }

  #forwardPluginToCloud({ text, value }: RelayFrame): void {
    const { log } = this.#deps;
    if (this.#link.state !== 'open') return log.warn('[cloud-relay] 云端未连接，丢弃 plugin skill 消息');
    this.#write('上行-plugin', text, isTooDeep(value) ? undefined : value);
  }

  #handleChannelFrame({ text, value }: RelayFrame): void {
    if (isTooDeep(value)) return this.#deps.log.warn('[cloud-relay] 渠道上行帧嵌套过深，已丢弃');
    const fields = fieldsOf(value);
    const result = resultOfAgentResponse(fields);
    this.#recordMobileResponse(fields, result);
    const signals = extractOutboundAgentMirror(fields, result);
    for (const signal of signals) this.#emitMobileDesktopMirror(signal);
    const awaited = signals.find((signal) => signal.kind === 'assistant-done' || 'questions' in signal);
    if (!awaited) return this.#forwardToCloud(value, text);
    const isEnd = awaited.kind === 'assistant-done';
    if (isEnd) this.#noteEnd(awaited.taskId);
    this.#deliverToCloud(awaited.taskId, { frame: isEnd ? fields : withCardsShownElsewhere(fields), isEnd });
  }

  #noteEnd(taskId: string): void {
    const { awaitedTurns, mobileStore } = this.#deps;
    awaitedTurns.noteEnd(taskId);
    mobileStore.endTurn(taskId);
  }

  #recordMobileResponse(frame: Fields, result: Fields): void {
    const { log, mobileStore } = this.#deps;
    const [sessionId, taskId] = [firstText(frame.sessionId), firstText(frame.taskId)];
    if (!sessionId || !taskId || Object.keys(result).length === 0) return;
    const ids = `sid=${sessionId} task=${taskId}`;
    const [append, lastChunk, final] = [result.append === true, result.lastChunk === true, result.final === true];
    if (!isFields(result.artifact)) {
      const [kind = '', state = ''] = [firstText(result.kind), firstText(fieldsOf(result.status).state)];
      return log.info(`[cloud-relay][渠道→云] status 帧 ${ids} kind=${kind} final=${final} state=${state}`);
    }
    const text = textFromParts(itemsOf(result.artifact.parts));
    const flags = `append=${append} lastChunk=${lastChunk} final=${final}`;
    log.info(`[cloud-relay][渠道→云] artifact 帧 ${ids} ${flags} textLen=${text.length}`, { isBatched: true });
    mobileStore.recordResponse(sessionId, taskId, text, append, final || lastChunk);
  }

  #forwardToPelvo(frame: RelayFrame): void {
    const { log, awaitedTurns, onChannelMissing } = this.#deps;
    const prompt = extractUserTaskFrameContext(fieldsOf(frame.value));
    if (this.#local.sendToChannel(frame)) {
      if (!prompt) return;
      this.#runningTasks.set(prompt.taskId, prompt.sessionId);
      // After a kill, the next run has to know about the turn, even if the agent hasn't answered yet.
      if (prompt.sessionId) awaitedTurns.noteStart(prompt.sessionId, prompt.taskId);
      return;
    }

    log.warn('[cloud-relay] 无已连接的 pelvo 渠道，下行消息未送达（dovrin gateway 渠道未连入本地中转）');
    if (prompt) this.#replyChannelOffline(prompt.taskId, prompt.sessionId);
    if (!this.#config || Date.now() - this.#channelMissingLastAt < CHANNEL_MISSING_INTERVAL_MS) return;
    this.#channelMissingLastAt = Date.now();
    onChannelMissing();
  }

  /** Call it when the agent is gone: nobody else would end the running turns, on the phone or on the desktop. */
  endTurns(): void {
    for (const [taskId, sessionId] of this.#runningTasks)
      this.#replyChannelOffline(taskId, sessionId, CHANNEL_LOST_NOTICE);
    this.#runningTasks.clear();
  }

  /** Stops the phone's turns in a topic that is deleted. */
  stopTopic(convId: string): void {
    for (const taskId of Array.from(this.#runningTasks.keys()))
      if (this.#taskConversations.get(taskId) === convId) this.stopTurn(taskId, TOPIC_DELETED_NOTICE);
  }

  /** Stops a turn of the phone, and says why on both devices. */
  stopTurn(taskId: string, notice: string): void {
    if (!this.#runningTasks.has(taskId)) return;
    this.#sendStop(taskId);
    this.#endTurn(taskId, this.#runningTasks.get(taskId), notice, notice);
  }

  /** Stops a turn that the phone has stopped. The channel then reports its end. */
  cancelTurn(taskId: string): void {
    const convId = this.#taskConversations.get(taskId);
    if (!convId || !this.#runningTasks.has(taskId)) return;
    this.#emitMobileDesktopMirror({ kind: 'assistant-stopping', convId, taskId });
    this.#sendStop(taskId);
  }

  #sendStop(taskId: string): void {
    const params = { id: taskId, sessionId: this.#runningTasks.get(taskId) };
    const stop = { jsonrpc: '2.0', id: taskId, method: 'tasks/cancel', params };
    this.#local.sendToChannel({ text: JSON.stringify(stop), value: stop });
  }

  #replyChannelOffline(taskId: string, sessionId: string | undefined, notice?: string): void {
    this.#deps.log.warn(`[cloud-relay] 渠道缺席，回错误终帧 session=${sessionId ?? ''} task=${taskId}`);
    this.#endTurn(taskId, sessionId, '连接断开', notice);
  }

  /** `error` is for the desktop, and `notice` for the phone. Without one, the turn has never begun. */
  #endTurn(taskId: string, sessionId: string | undefined, error: string, notice?: string): void {
    const to = { agentId: this.#deps.localAuth.agentId, sessionId, taskId };
    const frame = notice ? buildBrokenOffFinalFrame(to, notice) : buildChannelOfflineFinalFrame(to);
    this.#deliverToCloud(taskId, { frame, isEnd: true });
    this.#noteEnd(taskId);
    const convId = this.#taskConversations.get(taskId);
    if (convId) this.#emitMobileDesktopMirror({ kind: 'assistant-done', convId, taskId, error });
  }

  #emitMobileDesktopMirror(received: MobileMirrorSignal): void {
    const { kind, taskId } = received;
    // The channel may answer under the session id of a prompt that has a topic id, too.
    const asked = kind === 'user' ? undefined : this.#taskConversations.get(taskId);
    const signal = { ...received, convId: asked ?? received.convId };
    if (kind !== 'assistant-stopping') this.#taskConversations.set(taskId, signal.convId);
    if (kind === 'assistant-done') {
      this.#runningTasks.delete(taskId);
      this.#runningTasks.delete(originTaskIdFromMobileHitlTaskId(taskId));
    }
    try {
      this.#deps.onMobileDesktopMirror(signal);
    } catch (error) {
      this.#deps.log.warn(`[cloud-relay] mobileDesktopMirror 推送失败: ${errorMessage(error)}`);
    }
  }
}
