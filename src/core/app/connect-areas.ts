import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type SecureStore,
  billingTraceId,
  createAccount,
  createAuthHandlers,
  createBillingHandlers,
  createSafety,
  sessionUid,
} from '#core/account';
import {
  APP_DISPLAY_NAME,
  MultiUserMigration,
  type Logger,
  type Owner,
  type ServiceAddresses,
  formatError,
  mergeSystemCAIntoDefaultTrust,
  migrateBrandedDataDirectories,
  setActiveDeviceUid,
  DATA_DIR_NAME,
} from '#core/base';
import { createAgentHandlers, createEventSink, createChatHandlers, createTurnsArea } from '#core/chat';
import { createEmbeddedHandlers, type Desktop } from '#core/desktop';
import { uploadFileToQuarn } from '#core/drive';
import { createComplainPartition, ComplainService, FeedbackService } from '#core/feedback';
import { createFolders } from '#core/files';
import { PendingChatSends, createFrameworks } from '#core/frameworks';
import { type AppProxy, createRuntime } from '#core/runtime';
import { AppUpdateService } from '#core/updates';
import { IPC } from '#shared/bridge/contract';
import type { OpenTurn } from '#shared/chat/chat';
import { RISK_REJECTED } from '#shared/chat/risk';
import type { Platform } from '#shell';
import type { Installation } from './bootstrap.ts';
import { createAppHandlers, createFrameworkHandlers, createLogHandlers } from './handlers.ts';
import { createLoginChain } from './session/login-chain.ts';
import { UserSessionCoordinator } from './session/user-session.ts';
import type { IpcBreadcrumbs } from './watchdog/breadcrumbs.ts';

export interface AreasDeps {
  installation: Installation;
  /** The program and script with which the system can start the application. */
  launch: string[];
  platform: Platform;
  dataDir: string;
  log: Logger;
  /** Closes what is opened here. */
  owner: Owner;
  breadcrumbs: IpcBreadcrumbs;
  store: SecureStore;
  network: AppProxy;
  desktop: Desktop;
}

/** Connects the areas of the core, takes up the last sign-in, and then answers the window. */
export async function connectAreas(deps: AreasDeps): Promise<void> {
  const { installation, launch, platform, dataDir, log, owner, breadcrumbs, store, network, desktop } = deps;
  const { version, appDir, resourcesDir, installDir } = installation;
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
    runtime: {
      ensureRunning: () => runtime.service.ensureRunning(),
      clearLoginUid: () => runtime.channel.clearLoginUid(),
    },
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
}
