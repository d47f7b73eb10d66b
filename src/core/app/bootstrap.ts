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
  APP_DISPLAY_NAME,
  BUILD_FLAVOR,
  MultiUserMigration,
  Owner,
  type ServiceAddresses,
  createLogger,
  formatError,
  mergeSystemCAIntoDefaultTrust,
  migrateBrandedDataDirectories,
  reapOwnedChildren,
  resolveDataDir,
  setActiveDeviceUid,
} from '#core/app';
import { uploadFileToQuarn } from '#core/drive';
import { PendingChatSends, createFrameworks } from '#core/frameworks';
import { AppProxy, createRuntime } from '#core/runtime';
import { IPC } from '#shared/bridge/contract';
import type { OpenTurn } from '#shared/chat';
import { RISK_REJECTED } from '#shared/risk';
import { claimInstance, createPlatform } from '#shell';
import { createAgentHandlers } from './agent-handlers.ts';
import { IpcBreadcrumbs } from './bridge/breadcrumbs.ts';
import { createEventSink } from './chat/event-sink.ts';
import { createChatHandlers, createTurnsArea } from './chat/handlers.ts';
import { createComplainPartition } from './complaint/complain-partition.ts';
import { ComplainService } from './complaint/complain-service.ts';
import { DATA_DIR_NAME } from './data-dir/resolve.ts';
import { createEmbeddedHandlers } from './embedded/handlers.ts';
import { FeedbackService } from './feedback/feedback-service.ts';
import { createAppHandlers, createFrameworkHandlers, createLogHandlers } from './handlers.ts';
import { createLoginChain } from './session/login-chain.ts';
import { quitWithin } from './session/quit.ts';
import { UserSessionCoordinator } from './session/user-session.ts';
import { AppUpdateService } from './updates/update-service.ts';
import { createFolders } from './user-files/folders.ts';
import { watchLoop } from './watchdog/watch-loop.ts';
import { openDesktop } from './window/desktop.ts';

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
  const launch = process.argv.slice(0, 2);
  const desktop = await openDesktop({
    appDir,
    dataDir,
    launch,
    platform,
    instance,
    log,
    headless,
    proxy: network,
    debugPort,
  });
  const { shell, window, prefs } = desktop;
  const { broadcast } = shell;

  await migrateBrandedDataDirectories(dataDir).catch((error: unknown) =>
    log.warn(`数据目录改名未完成: ${formatError(error)}`),
  );
  await mergeSystemCAIntoDefaultTrust(platform);
  const services = JSON.parse(await readFile(join(resourcesDir, 'services.json'), 'utf8')) as ServiceAddresses;
  const accessZone = () => runtime.accessZone.getAccessZone();
  const addresses = () => services.zones[accessZone()];

  const account = createAccount({
    dataDir,
    platform,
    store,
    log,
    routes: network,
    services,
    appVersion: version,
    accessZone,
    showSignIn: shell.showSignIn,
    broadcast,
  });
  owner.add(() => account.dispose());

  /** What every client of the cloud's business services works with. */
  const cloud = { log, account: account.locker, routes: network, appVersion: version };
  const upload = (path: string) => uploadFileToQuarn(path, { ...cloud, uploadBase: () => addresses().fileUpload });

  const { riskControl, behaviorSecurity } = createSafety({
    ...cloud,
    url: () => addresses().contentSafety,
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

  const openTurns = new Map<string, OpenTurn>();
  const folders = createFolders({
    dataDir,
    resourcesDir,
    platform,
    shell,
    prefs,
    log,
    safety: riskControl,
    frameworks: () => frameworks,
    provided: runtime.provided,
    hasActiveRun: () => openTurns.size > 0,
    upload,
  });
  owner.add(() => folders.dispose());
  const { workspaces, runLocks, artifacts } = folders;

  const turns = {
    log,
    sends: new PendingChatSends(),
    runLocks,
    openTurns,
    broadcast,
    billing: account.billing,
    moderation: riskControl,
    setTrace: (conversationId: string, runId: string) =>
      runtime.modelProxy.setTraceId(conversationId, billingTraceId(conversationId, runId)),
    clearTrace: (conversationId: string, runId?: string) =>
      runtime.modelProxy.clearTraceId(conversationId, runId && billingTraceId(conversationId, runId)),
  };
  const { registry, frameworks } = createFrameworks({
    log,
    runtime,
    workspaces,
    fileChecks: { safety: riskControl, upload },
    withholdRejected: (conversationId, messages) => riskControl.withholdRejected(conversationId, messages),
    onEvent: createEventSink({ ...turns, artifacts, notifications: desktop.notifications }),
    broadcast,
  });
  owner.add(() => frameworks.disconnect());

  const users = new UserSessionCoordinator({
    dataDir,
    log,
    areas: [
      ...folders.areas,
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

  const updates = new AppUpdateService({
    ...cloud,
    installDir,
    feedUrl: process.env.ZARN_UPDATE_FEED_URL,
    platform,
    accessZone,
    updatePages: () => addresses().updatePages,
    onChanged: (state) => broadcast(IPC.app.updateChanged, state),
  });
  updates.start();
  owner.add(() => updates.dispose());
  const feedback = new FeedbackService({
    ...cloud,
    packDir: join(dataDir, 'feedback'),
    platformAgentId: services.platformAgentId,
    baseUrl: () => addresses().feedback,
  });
  const complaints = new ComplainService({
    log,
    uid: () => users.activeUser()?.uid ?? '',
    deviceId: () => account.locker.getDeviceId(),
    url: () => addresses().complainCenter,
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
        requestQuit: desktop.requestQuit,
      }),
      auth: createAuthHandlers({
        auth: account.auth,
        locker: account.locker,
        log,
        migration: new MultiUserMigration(dataDir, log),
        channel: runtime.channel,
        users,
      }),
      billing: createBillingHandlers({ billing: account.billing, platform }),
      chat: createChatHandlers({ ...turns, frameworks, workspaces }),
      complain: { prepare: (complaint) => complaints.prepare(complaint) },
      embedded: createEmbeddedHandlers(shell.embedded, [complainPartition]),
      feedback,
      framework: createFrameworkHandlers(registry, frameworks),
      log: createLogHandlers(log),
      window: window.handlers,
      ...createAgentHandlers({ frameworks, log }),
      ...folders.handlers,
      ...runtime.handlers,
    },
    (channel, run) => breadcrumbs.settleTracked(channel, run),
  );
  if (isSignedIn) void followLogin({ phase: 'authenticated' });

  process.once('SIGINT', desktop.requestQuit);
  process.once('SIGTERM', desktop.requestQuit);
  try {
    await desktop.closed;
  } finally {
    log.info('应用退出，清理运行资源…');
    log.writeAudit({ event: 'app.exit', source: 'main', result: 'started' });
    // What the user sees goes before anything that takes time.
    await desktop.dispose();
    await quitWithin(owner);
    // A service that hangs may have left children. The next run has some of its own, so it has to wait.
    await reapOwnedChildren({ platform, log, ownFolders: [dataDir] });
    await instance.dispose();
    log.dispose();
  }
}
