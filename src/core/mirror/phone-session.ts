import { join } from 'node:path';
import type { CredentialLocker } from '#core/account';
import { formatError, getDeviceInfo, type Log, type UserScope, type ZoneAddresses } from '#core/base';
import { cronQueryResponder } from '#core/cron';
import type { TaskNotifications } from '#core/desktop';
import type { FrameworkService } from '#core/frameworks';
import type { ConversationReportSink, ReportCatchUp, TopicQueries } from '#core/reports';
import type { AppProxy, Runtime } from '#core/runtime';
import type { TurnRegister } from '#core/turns';
import { FolderRules, type WorkspaceService } from '#core/workspaces';
import { PHONE_MEDIA_FOLDERS } from '#shared/agent/protocol';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { EventOf, FrameworkEvent } from '#shared/chat/events';
import { sentCopiesIn } from '#shared/drive/files';
import { withTimeout } from '#shared/lib/async';
import { isLikelyPhoneNativeConvId, originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import type { Platform } from '#shell';
import type { MobileChatStore } from './chat/chat-store.ts';
import { PhoneBinder } from './conversations/binder.ts';
import type { LocalConversations } from './conversations/context.ts';
import { MirroredTurns } from './conversations/mirrored-turns.ts';
import { MobileMirror } from './conversations/mobile-mirror.ts';
import { OpenCards } from './conversations/open-cards.ts';
import { PhonePreparation } from './conversations/preparation.ts';
import type { SentFiles } from './conversations/sent-files.ts';
import type { PhonePelvoSessionMap } from './conversations/session-map.ts';
import { AwaitedTurns } from './relay/awaited-turns.ts';
import { CloudWsRelay } from './relay/relay.ts';
import { CatchUp } from './sync/catch-up.ts';
import { TopicUpdates } from './sync/topic-updates.ts';
import { TaskFolders } from './task-folders.ts';

export interface PhoneSessionDeps {
  log: Log;
  platform: Pick<Platform, 'machineId' | 'path'>;
  broadcast: Broadcast;
  noteUnread(conversationId: string, unread: boolean): void;
  noteBrokenOff(conversationId: string): void;
  addresses(): Pick<ZoneAddresses, 'phoneRelay'>;
  account: Pick<CredentialLocker, 'ensure' | 'invalidate' | 'isReloginRequired'>;
  routes: Pick<AppProxy, 'onChange' | 'resolveAppProxyAgent' | 'resolveFallbackAgent'>;
  runtime: Pick<Runtime, 'channel' | 'permissionLimits' | 'relayAccess' | 'service' | 'syncDovrinPelvo'>;
  frameworks: FrameworkService;
  turns: TurnRegister;
  workspaces: Pick<WorkspaceService, 'list' | 'ensureCloudDefaultTaskDir' | 'followFolder' | 'requireFolder'>;
  reports: ConversationReportSink & TopicQueries & ReportCatchUp;
  notifications: Pick<TaskNotifications, 'maybeNotifyMobileMessage'>;
  /** Brings a task's copies of drive files up to date. */
  renewAttached(paths: string[], conversationId: string): unknown;
}

/** The phone's next frames wait too. Only a stop ends the wait. */
const RENEWAL_TIMEOUT_MS = 10_000;

/** What stays known of the phone's topics while the phone channel is off. */
export interface PhoneRecords {
  sessionMap: PhonePelvoSessionMap;
  sentFiles: SentFiles;
  mobileStore: MobileChatStore;
}

export type PhoneSession = Awaited<ReturnType<typeof openPhoneSession>>;

/** Builds the relay and the mirror of one user. Nothing in them outlives that user. */
export async function openPhoneSession(
  deps: PhoneSessionDeps,
  user: UserScope,
  { sessionMap, sentFiles, mobileStore }: PhoneRecords,
) {
  const { log, platform, account, routes, runtime, frameworks, reports } = deps;
  const awaitedTurns = await AwaitedTurns.open(user.root, log, () => relay.endTurnsOfEarlierRun());
  const closed = new AbortController();
  const signal = AbortSignal.any([user.signal, closed.signal]);
  const emit = (event: FrameworkEvent) => {
    if (signal.aborted) return;
    if (event.type === 'permission-profile') savePermission(event);
    frameworks.emit(event);
  };
  const savePermission = ({ conversationId, permissionProfile }: EventOf<'permission-profile'>) => {
    runtime.permissionLimits
      .set(conversationId, permissionProfile)
      .catch((error: unknown) => log.warn(`保存手机话题权限失败: ${formatError(error)}`));
  };
  const deviceInfo = () => getDeviceInfo(() => platform.machineId());
  const folderOf = async (convId: string) => {
    // A topic that was begun on the phone has an allotted folder.
    const match = isLikelyPhoneNativeConvId(convId) ? undefined : await topics.findConversationByRemoteConvId(convId);
    return match && frameworks.resolveConversationProjectDir(match.conversation.id);
  };
  const conversationOf = async (convId: string) =>
    sessionMap.getByPhoneConvId(convId)?.localSessionId ??
    (await topics.findConversationByRemoteConvId(convId))?.conversation.id;
  /** The window does this when the user comes to the composer. */
  const renewDriveFiles = async (convId: string) => {
    const id = await conversationOf(convId);
    if (id === undefined) return;
    await deps.renewAttached(sentCopiesIn(await frameworks.readStoredMessages(id)), id);
  };
  const folders = new TaskFolders(deps.workspaces, new FolderRules(platform.path), folderOf);
  const { topics, cloudFiles } = frameworks;
  const agent = frameworks.getDovrinFramework();
  const shared = {
    ...deps,
    signal,
    emit,
    agent,
    topics,
    sessionMap,
    sentFiles,
    mobileStore,
    permissionOf: (id: string) => runtime.permissionLimits.of(id),
    allowsMobileConnect: () => runtime.channel.getAllowMobileConnect(),
    invalidateRemoteConvLookup: (id: string) => topics.invalidateRemoteConvLookup(id),
  };
  const preparation = new PhonePreparation({
    ...shared,
    isDeletedTopic: (convId) => topics.isDeletedTopic(convId),
  });

  const local: LocalConversations = {
    listConversations: () => agent.chat.listConversations(),
    getMessages: (id) => agent.chat.getMessages(id),
    renameConversation: (id, title) => agent.chat.renameConversation(id, title),
    bindConversationWorkspace: (id, workspaceId) => agent.bindConversationWorkspace(id, workspaceId),
  };
  const binder = new PhoneBinder({
    ...shared,
    local,
    findLocalConversationById: (id) => topics.findLocalConversationById(id),
    resolveWorkspaceIdByPath: (path) => folders.workspaceIdOf(path),
  });
  const cards = new OpenCards({
    ...shared,
    noteApprovalAnswer: (...answer) => agent.noteApprovalAnswer(...answer),
  });
  const turns = new MirroredTurns({
    ...shared,
    register: deps.turns,
    cards,
    isAllowed: (...card) => agent.isAllowed(...card),
    files: {
      download: (request) => cloudFiles.getCloudFileDownloader()(request),
      cloudFileDestDir: () => cloudFiles.cloudFileDestDir(),
      channelMediaDir: () => join(runtime.service.workspaceDir(), PHONE_MEDIA_FOLDERS.ofAgent),
      isTaskFolder: (path) => folders.isTaskFolder(path),
    },
    cancelTurn: (taskId) => relay.cancelTurn(taskId),
    mobileMessageNotify: (...message) => void deps.notifications.maybeNotifyMobileMessage(...message),
  });
  const mirror = new MobileMirror({
    ...shared,
    binder,
    turns,
    findConversationByRemoteConvId: (id) => topics.findConversationByRemoteConvId(id),
    readTitles: () => void updates.applyMissedChanges(),
    onFound: (convId) => updates.noteFound(convId),
  });
  const updates = new TopicUpdates({
    ...shared,
    uid: user.uid,
    cloudStore: frameworks.getCloudStore(),
    tombstones: frameworks.getSyncTopicTombstone(),
    cards,
    isBinding: (convId) => mirror.isBinding(convId),
    deviceId: async () => (await deviceInfo()).deviceId,
    stopTurns: (convId) => relay.stopTopic(convId),
    cancelTurn: (taskId) => relay.cancelTurn(taskId),
    cancelFirstTitle: (id) => binder.titles.cancelRetry(id),
    push(update) {
      const { conversationId, unread } = update;
      if (conversationId && unread !== undefined) deps.noteUnread(conversationId, unread);
      deps.broadcast(IPC.chat.topicSync, update);
    },
  });
  const catchUp = new CatchUp();
  const relay = new CloudWsRelay({
    ...runtime.relayAccess,
    log,
    awaitedTurns,
    mobileStore,
    // Each reconnect would otherwise present the revoked sign-in again.
    credentialProvider: async (url) => (account.isReloginRequired() ? null : account.ensure(url)),
    onHandshakeRejected: () => void account.invalidate().catch(() => undefined),
    deviceInfoProvider: deviceInfo,
    agentProvider: (url) => routes.resolveAppProxyAgent(url),
    fallbackAgentProvider: (url) => routes.resolveFallbackAgent(url),
    defaultWsUrlProvider: () => deps.addresses().phoneRelay ?? '',
    workspaceListProvider: () => folders.list(),
    mobileDefaultWorkspaceProvider: (key) => folders.allot(key),
    cronQueryResponder: (query) => cronQueryResponder(agent.cron, query),
    onSyncTopicUpdate: (update) => void updates.onSyncTopicUpdate(update),
    async prepareTurn(message, stopped) {
      if (message.kind === 'user') {
        if (message.workspacePath) await folders.require(message.workspacePath);
        const renewing = renewDriveFiles(message.convId);
        await withTimeout(renewing, RENEWAL_TIMEOUT_MS, () => undefined, stopped).catch(() => undefined);
      }
      await preparation.prepare(message);
    },
    onMobileDesktopMirror(mirrored) {
      const turn = () => deps.turns.get(originTaskIdFromMobileHitlTaskId(mirrored.taskId));
      // The agent is at work, although its conversation may be found only later, or never.
      if (mirrored.kind !== 'user') turn()?.accept();
      void mirror.enqueueMobileDesktopMirror(mirrored).then(() => {
        if (mirrored.kind === 'assistant-done') turn()?.end('done');
      });
    },
    onBrokenOff(convId) {
      conversationOf(convId).then(
        (id) => id !== undefined && !signal.aborted && deps.noteBrokenOff(id),
        (error: unknown) => log.warn(`中断的手机任务未能标记: ${formatError(error)}`),
      );
    },
    onConnected(isFirst) {
      reports.reportMissedEnds();
      catchUp.begin([updates.applyMissedAnswers(), updates.applyMissedChanges()]);
      // A question that still waits for the drive may be the one that was stopped.
      void relay.whenHandled().then(() => updates.applyMissedStops());
      void topics.pushUnsentReads();
      void agent.finishDeletions();
      // The first read of the topics may have failed while the network was down.
      void (isFirst ? frameworks.prefetchCloudTopics() : topics.catchUpWithCloud());
    },
    onDisconnected: () => catchUp.interrupt(),
    onChannelMissing: () => void runtime.service.ensureGateway(),
  });

  return {
    relay,
    turns,
    cards,
    updates,
    async whenCaughtUp() {
      await relay.checkConnection();
      await catchUp.whenDone();
    },
    beforeDelete(conversationId: string): void {
      binder.titles.cancelRetry(conversationId);
      mirror.forgetConversation(conversationId);
      relay.stopTopic(sessionMap.getByLocalSessionId(conversationId)?.phoneConvId ?? conversationId);
    },
    async close(): Promise<void> {
      // Nobody follows these turns any more, so the next window has to tell.
      for (const { starter, conversationId } of deps.turns.all())
        if (starter === 'phone' && conversationId) deps.noteBrokenOff(conversationId);
      closed.abort();
      relay.stop();
      await awaitedTurns.close();
    },
  };
}
