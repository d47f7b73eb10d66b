import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  SecureStore,
  billingTraceId,
  createAccount,
  createAuthHandlers,
  createBillingHandlers,
  createSafety,
  sessionUid,
} from '#core/account';
import {
  BUILD_FLAVOR,
  MultiUserMigration,
  Owner,
  type ServiceAddresses,
  auditShellCrash,
  createLogger,
  formatError,
  getDeviceInfo,
  mergeSystemCAIntoDefaultTrust,
  migrateBrandedDataDirectories,
  reapOwnedChildren,
  resolveDataDir,
  setActiveDeviceUid,
} from '#core/app';
import {
  FrameworkRegistry,
  FrameworkService,
  PendingChatSends,
  RezuveVovizFramework,
  connectGatewayCronJobRpc,
  createE2aFrameSink,
} from '#core/frameworks';
import { uploadFileToQuarn } from '#core/drive';
import { AppProxy, createRuntime } from '#core/runtime';
import {
  ConversationArtifactService,
  FileWatchService,
  FolderGuard,
  FolderRules,
  ShareService,
  WorkspaceRunLocks,
  WorkspaceService,
  installedTools,
  withoutCloudFiles,
} from '#core/workspaces';
import { AGENT_SESSIONS_DIR, CRON_JOBS_FILE } from '#shared/agent-files';
import { IPC } from '#shared/bridge/contract';
import type { OpenTurn } from '#shared/chat';
import { RISK_REJECTED } from '#shared/risk';
import { claimInstance, createPlatform, openShell } from '#shell';
import { createAgentHandlers } from './agent-handlers.ts';
import { IpcBreadcrumbs } from './bridge/breadcrumbs.ts';
import { createEventSink } from './chat/event-sink.ts';
import { createChatHandlers, createTurnsArea } from './chat/handlers.ts';
import { createComplainPartition } from './complaint/complain-partition.ts';
import { ComplainService } from './complaint/complain-service.ts';
import { DATA_DIR_NAME } from './data-dir/resolve.ts';
import { createEmbeddedHandlers } from './embedded/handlers.ts';
import { createPartitionStore } from './embedded/partition-store.ts';
import { FeedbackService } from './feedback/feedback-service.ts';
import {
  createAppHandlers,
  createCronHandlers,
  createFrameworkHandlers,
  createLogHandlers,
} from './handlers.ts';
import { APP_DISPLAY_NAME, APP_USER_MODEL_ID, TOAST_ACTIVATOR_CLSID } from './identity.ts';
import { TaskNotifications } from './notifications/task-notifications.ts';
import { createLoginChain } from './session/login-chain.ts';
import { quitWithin } from './session/quit.ts';
import { UserSessionCoordinator } from './session/user-session.ts';
import { AppUpdateService } from './updates/update-service.ts';
import { UserFiles, createLocalFsHandlers } from './user-files/user-files.ts';
import { createWorkspaceHandlers } from './user-files/workspace-handlers.ts';
import { watchLoop } from './watchdog/watch-loop.ts';
import { MainWindow } from './window/main-window.ts';
import { UiPrefs } from './window/ui-prefs.ts';
import { WorkspaceTools } from './workspace-tools.ts';

export interface Installation {
  version: string;
  /** Holds the built page and its bridge script. */
  appDir: string;
  resourcesDir: string;
  /** What an update replaces; a run from the sources has none. */
  installDir?: string;
  headless: boolean;
  debugPort?: number;
}

/** Connects the areas of the core, and ends when the user has closed the window. */
export async function bootstrapApp(installation: Installation): Promise<void> {
  const { version, appDir, resourcesDir, installDir, headless, debugPort } = installation;
  const platform = createPlatform();
  const movedData: string[] = [];
  const dataDir = resolveDataDir(platform.appDataDir, (message) => movedData.push(message));
  const instance = await claimInstance(platform, dataDir);
  if (!instance) return;

  const log = createLogger(join(dataDir, 'logs'));
  const owner = new Owner(log);
  const breadcrumbs = new IpcBreadcrumbs();
  owner.add(watchLoop({ log, describeIpc: () => breadcrumbs.formatIpcBreadcrumb() }));
  for (const message of movedData) log.info(message);
  log.info(`PelvoDevu ${version} (${BUILD_FLAVOR}) 启动`);

  const store = new SecureStore(platform, dataDir);
  const network = new AppProxy({ dataDir, platform, secrets: store, log });
  await network.load();
  log.guard(() => network.collectSecretValuesForLogGuard());

  // The browser takes longest, so it starts before everything that the window will ask for.
  const prefs = new UiPrefs(dataDir);
  const saved = await prefs.getWindowState();
  const shell = await openShell({
    platform,
    instance,
    log,
    pageDir: join(appDir, 'renderer'),
    pageScript: join(appDir, 'page/zarn.js'),
    profileDir: join(dataDir, 'browser'),
    bounds: saved?.bounds,
    headless,
    proxy: network,
    debugPort,
    embedded: {
      profileDir: join(dataDir, 'embedded-browser'),
      store: createPartitionStore(join(dataDir, 'embedded-sites'), { platform, log }),
    },
    onCrash: (crash) => auditShellCrash(log, crash),
  });
  const broadcast = shell.broadcast;
  const window = new MainWindow({
    window: shell.window,
    prefs,
    saved,
    log,
    onMaximizeChanged: (isMaximized) => broadcast(IPC.window.maximizeChanged, isMaximized),
  });
  let requestQuit = () => {};
  const quitRequested = new Promise<void>((resolve) => {
    requestQuit = resolve;
  });
  // A click can come when the window has just gone.
  const focusMainWindow = () => void shell.window.focus().catch(() => undefined);
  const launch = process.argv.slice(0, 2);
  const presence = platform.openPresence({
    name: APP_DISPLAY_NAME,
    appId: APP_USER_MODEL_ID,
    activatorId: TOAST_ACTIVATOR_CLSID,
    iconPath: join(appDir, 'tray-icon.png'),
    dataDir,
    launch,
    log,
    onTrayClick: focusMainWindow,
    trayMenu: [
      { label: `打开 ${APP_DISPLAY_NAME}`, choose: focusMainWindow },
      { label: '退出', choose: requestQuit },
    ],
    onNotificationClick(conversationId) {
      broadcast(IPC.chat.openRequested, conversationId);
      focusMainWindow();
    },
  });
  const notifications = new TaskNotifications({ presence, window: shell.window, windowPid: shell.windowPid });

  await migrateBrandedDataDirectories(dataDir).catch((error: unknown) =>
    log.warn(`数据目录改名未完成: ${formatError(error)}`),
  );
  await mergeSystemCAIntoDefaultTrust(platform);
  const services = JSON.parse(await readFile(join(resourcesDir, 'services.json'), 'utf8')) as ServiceAddresses;

  const account = createAccount({
    dataDir,
    platform,
    store,
    log,
    routes: network,
    services,
    appVersion: version,
    accessZone: () => runtime.accessZone.getAccessZone(),
    showSignIn: shell.showSignIn,
    broadcast,
  });
  owner.add(() => account.dispose());
  owner.add(() => account.billing.dispose());

  const upload = (path: string) =>
    uploadFileToQuarn(path, {
      account: account.locker,
      routes: network,
      uploadBase: () => services.zones[runtime.accessZone.getAccessZone()].fileUpload,
      log,
    });
  const { riskControl, behaviorSecurity } = createSafety({
    log,
    account: account.locker,
    routes: network,
    appVersion: version,
    url: () => services.zones[runtime.accessZone.getAccessZone()].contentSafety,
    upload,
    emitLiveness: (conversationId, runId) =>
      broadcast(IPC.chat.stream, { type: 'status', conversationId, runId, text: '' }),
    emitRiskEvent: ({ conversationId, runId, remind }) =>
      broadcast(IPC.chat.stream, { type: 'error', conversationId, runId, error: remind, errorCode: RISK_REJECTED }),
    abortRun: (conversationId) => frameworks.chatForConversation(conversationId).abort(conversationId),
  });
  owner.add(() => behaviorSecurity.stop());
  owner.add(() => riskControl.leave());

  const runtime = await createRuntime({
    dataDir,
    resourcesDir,
    platform,
    log,
    secrets: store,
    services,
    account: account.locker,
    network,
    behaviorHandler: (event) => behaviorSecurity.handle(event),
    onRoundCost: (cost) => account.billing.emitExternalRoundCost(cost),
    broadcast,
    onConnectionNeeded: () => void frameworks.connectRezuveVoviz(),
  });
  owner.add(() => runtime.dispose());

  const updates = new AppUpdateService({
    version,
    installDir,
    feedUrl: process.env.ZARN_UPDATE_FEED_URL,
    platform,
    log,
    routes: network,
    locker: account.locker,
    accessZone: () => runtime.accessZone.getAccessZone(),
    updatePages: () => services.zones[runtime.accessZone.getAccessZone()].updatePages,
    onChanged: (state) => broadcast(IPC.app.updateChanged, state),
  });
  updates.start();
  owner.add(() => updates.dispose());

  const feedback = new FeedbackService({
    log,
    packDir: join(dataDir, 'feedback'),
    account: account.locker,
    routes: network,
    appVersion: version,
    platformAgentId: services.platformAgentId,
    baseUrl: () => services.zones[runtime.accessZone.getAccessZone()].feedback,
  });

  const guard = new FolderGuard({ platform, node: process.execPath });
  owner.add(() => guard.dispose());
  const workspaces = new WorkspaceService({ platform, log, dataDir, guard });
  const turns = {
    sends: new PendingChatSends(),
    runLocks: new WorkspaceRunLocks(guard, log),
    openTurns: new Map<string, OpenTurn>(),
    broadcast,
    billing: account.billing,
    moderation: riskControl,
    setTrace: (conversationId: string, runId: string) =>
      runtime.modelProxy.setTraceId(conversationId, billingTraceId(conversationId, runId)),
    clearTrace: (conversationId: string, runId?: string) =>
      runtime.modelProxy.clearTraceId(conversationId, runId && billingTraceId(conversationId, runId)),
  };
  const artifacts = new ConversationArtifactService({
    folders: new FolderRules(platform.path),
    log,
    cloudFiles: withoutCloudFiles,
    listConversations: () => frameworks.listSidebarConversations(),
    getMessages: (id) => frameworks.chatForConversation(id).getMessages(id, 0),
    resolveProjectDir: (id) => frameworks.resolveConversationProjectDir(id),
    listWorkspaces: () => workspaces.list(),
    hasActiveRun: () => turns.openTurns.size > 0,
  });
  owner.add(() => artifacts.leave());
  const registry = new FrameworkRegistry();
  const frameworks = new FrameworkService({
    registry,
    log,
    runtime: runtime.service,
    withholdRejected: (conversationId, messages) => riskControl.withholdRejected(conversationId, messages),
    onEvent: createEventSink({ log, artifacts, ...turns, notifications }),
    createLocalFramework: (sink, user) =>
      new RezuveVovizFramework({
        sink,
        log,
        getAgent: () => runtime.getAgent(user),
        startAgent: () => runtime.service.ensureRunning(),
        permissions: runtime.permissions,
        getModelCatalog: () => runtime.catalogs.getModelCatalog(),
        sessionsDir: join(runtime.service.workspaceDir(), AGENT_SESSIONS_DIR),
        scheduling: {
          recordsDir: user.root,
          cronJobsPath: join(runtime.service.workspaceDir(), CRON_JOBS_FILE),
          workspaces,
          signal: user.signal,
          async connectGateway(events, signal) {
            await runtime.service.ensureRunning();
            if (!runtime.service.isRunning()) throw new Error('本地服务未运行');
            const endpoints = runtime.cronChannelEndpoints();
            return connectGatewayCronJobRpc(endpoints, events, AbortSignal.any([signal, user.signal]));
          },
        },
        fileChecks: { safety: riskControl, upload },
        ...(process.env.ZARN_E2A_LOG === '1' && { onFrame: createE2aFrameSink(log) }),
      }),
  });
  owner.add(() => frameworks.disconnect());
  registry.onActiveChange(() => broadcast(IPC.framework.changed, registry.list()));

  const resolveConversationProjectDir = (id: string) => frameworks.resolveConversationProjectDir(id);
  const share = new ShareService({ platform, resourcesDir, window: shell.window });
  owner.add(() => share.dispose());
  const files = new UserFiles({
    platform,
    prefs,
    log,
    safety: riskControl,
    workspaces,
    share,
    artifacts,
    resolveConversationProjectDir,
    upload,
    shell,
  });
  const fileWatch = new FileWatchService({
    folders: new FolderRules(platform.path),
    log,
    onChanged: (path) => broadcast(IPC.dock.fileChanged, { path }),
  });
  owner.add(() => fileWatch.dispose());
  const installed = installedTools(platform);
  const workspaceTools = new WorkspaceTools({
    platform,
    tools: {
      getGit: () => runtime.provided.getGit() ?? installed.getGit(),
      getProvidedDirs: () => runtime.provided.getProvidedDirs(),
    },
    workspaces,
    resolveConversationProjectDir,
    log,
    broadcast,
  });
  owner.add(() => workspaceTools.leave());
  shell.onPageGone(() => void workspaceTools.leave());

  const users = new UserSessionCoordinator({
    dataDir,
    log,
    areas: [
      workspaces,
      files,
      workspaceTools,
      riskControl,
      ...runtime.areas,
      account.billing,
      frameworks,
      artifacts,
      createTurnsArea(turns),
    ],
    deleteUserFolders: (root) => workspaces.clearDefaultWorkspaces(root),
    clearWebviewPartitions: () => shell.embedded.clearPartitions(),
  });

  const complaints = new ComplainService({
    log,
    uid: () => users.activeUser()?.uid ?? '',
    deviceId: async () => (await getDeviceInfo(() => platform.machineId())).deviceId,
    url: () => services.zones[runtime.accessZone.getAccessZone()].complainCenter,
  });
  const complainPartition = createComplainPartition({
    log,
    service: complaints,
    centreUrls: Object.values(services.zones).map((zone) => zone.complainCenter),
    complainBridgePreloadPath: join(appDir, 'page/complain-bridge.js'),
  });

  const followLogin = createLoginChain({
    log,
    runtime: { ensureRunning: () => runtime.service.ensureRunning(), clearLoginUid: () => runtime.channel.clearLoginUid() },
    frameworks,
    locker: account.locker,
    billing: account.billing,
    updates,
  });
  account.auth.onStatusChange((status) => {
    void window.setLoginWindow(status.phase !== 'authenticated');
    void followLogin(status);
  });

  await account.start();
  const session = account.auth.ensureAuthenticated();
  if (session) {
    try {
      const uid = sessionUid(session);
      await runtime.channel.signIn(uid);
      setActiveDeviceUid(uid);
      await users.enterUser(uid);
    } catch (error) {
      // He learns the reason when he signs in again.
      log.error(`恢复登录用户失败，需重新登录: ${formatError(error)}`);
      await account.auth.logout();
    }
  }
  const isSignedIn = account.auth.ensureAuthenticated() !== null;
  void window.setLoginWindow(!isSignedIn);

  shell.serve(
    {
      app: createAppHandlers({
        version,
        dataDir,
        platform,
        prefs,
        autoLaunch: { id: DATA_DIR_NAME, name: APP_DISPLAY_NAME, launch },
        accessZone: runtime.accessZone,
        updates,
        requestQuit,
      }),
      approvals: { list: () => frameworks.active().approvals.list(), resolve: (...answer) => frameworks.active().approvals.resolve(...answer) },
      askUser: { list: () => frameworks.active().askUser.list(), resolve: (...answer) => frameworks.active().askUser.resolve(...answer) },
      auth: createAuthHandlers({
        auth: account.auth,
        locker: account.locker,
        log,
        migration: new MultiUserMigration(dataDir, log),
        channel: runtime.channel,
        users,
      }),
      billing: createBillingHandlers({ billing: account.billing, platform }),
      chat: createChatHandlers({ log, frameworks, workspaces, ...turns }),
      complain: { prepare: (complaint) => complaints.prepare(complaint) },
      cron: createCronHandlers({ frameworks, log }),
      dock: { watchFiles: ({ paths }) => fileWatch.watchPaths(paths) },
      embedded: createEmbeddedHandlers(shell.embedded, [complainPartition]),
      feedback,
      files: files.createHandlers(),
      framework: createFrameworkHandlers(registry, frameworks),
      localFs: createLocalFsHandlers(platform),
      log: createLogHandlers(log),
      window: window.handlers,
      workspaces: createWorkspaceHandlers({
        platform,
        workspaces,
        frameworks,
        resolveConversationProjectDir,
        log,
      }),
      ...createAgentHandlers({ frameworks, log }),
      ...workspaceTools.handlers,
      ...runtime.handlers,
    },
    (channel, run) => breadcrumbs.settleTracked(channel, run),
  );
  if (isSignedIn) void followLogin({ phase: 'authenticated' });

  process.once('SIGINT', requestQuit);
  process.once('SIGTERM', requestQuit);
  try {
    await Promise.race([shell.closed, quitRequested]);
  } finally {
    log.info('应用退出，清理运行资源…');
    log.writeAudit({ event: 'app.exit', source: 'main', result: 'started' });
    // What the user sees goes before anything that takes time.
    presence.dispose();
    await window.dispose();
    await shell.dispose();
    await quitWithin(owner);
    // A service that hangs may have left children. The next run has some of its own, so it has to wait.
    await reapOwnedChildren({ platform, log, ownFolders: [dataDir] });
    await instance.dispose();
    log.dispose();
  }
}
