/*
 * Builds the framework service and connects it to the runtime, the cloud chat client and the
 * bridge. The cloud client and its connection are made right away, whereas the local framework and
 * the cloud side are handed over as factories, which the service calls for each user who enters.
 * After a sign-in the cloud topics are prefetched in the background while the local agent is
 * started and then connected. Changes of the active framework and starts of the cloud connection
 * are broadcast.
 */
import { join } from 'node:path';
import type { CredentialLocker } from '#core/account';
import { type Feature, type Logger, type NetworkRoutes, type ZoneAddresses, getDeviceInfo } from '#core/base';
import { e2aTransportMode, type Runtime } from '#core/runtime';
import type { TurnRegister } from '#core/turns';
import type { WorkspaceService } from '#core/workspaces';
import { AGENT_SESSIONS_DIR, CRON_JOBS_FILE } from '#shared/agent/agent-files';
import { type BridgeHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import type { Platform } from '#shell';
import { CloudConnection, type CloudConnectionDeps } from './cloud-connection.ts';
import { type CloudSideDeps, cloudSideOpener } from './cloud-side.ts';
import { CloudChatClient } from './cloud/client/client.ts';
import { FrameworkService, type FrameworkServiceDeps } from './framework-service.ts';
import type { CronBilling } from './local/cron/desktop-runs.ts';
import { RezuveVovizFramework, type RezuveVovizFrameworkDeps } from './local/framework.ts';
import { connectGatewayCronJobRpc } from './local/gateway/cron-rpc.ts';
import { createE2aFrameSink } from './local/link/frame-log.ts';
import { FrameworkRegistry } from './registry.ts';
import type { ReportClient } from './topics/scope.ts';

/**
 * The whole object is spread into `FrameworkService`, `cloudSideOpener` and
 * `RezuveVovizFramework`. Fields such as `log` and `reports` reach them by name alone, so a field
 * renamed here must keep matching their deps types.
 */
export interface FrameworksDeps
  extends
    Pick<FrameworkServiceDeps, 'onEvent' | 'withholdRejected'>,
    Pick<CloudConnectionDeps, 'memorySync'>,
    Pick<RezuveVovizFrameworkDeps, 'fileChecks' | 'builtinSkillSlugs'> {
  log: Logger;
  runtime: Runtime;
  workspaces: WorkspaceService;
  /** Called after a sign-in, once the agent has started and the attempt to connect to it has ended. */
  onAgentStarted?(): void;
  billing: CronBilling;
  broadcast: Broadcast;
  appDir: string;
  appVersion: string;
  platform: Platform;
  routes: NetworkRoutes;
  account: Pick<CredentialLocker, 'ensure' | 'invalidate'>;
  addresses(): ZoneAddresses;
  safety: CloudSideDeps['safety'];
  reports: ReportClient;
  turns: TurnRegister;
}

interface Frameworks extends Feature {
  service: FrameworkService;
  cloudChatClient: CloudChatClient;
  restartCloudChat(): Promise<void>;
  handlers: Pick<BridgeHandlers, 'framework'>;
}

/** Creates the framework service and wires up the frameworks of the local agent and the cloud agent. */
export function createFrameworks(deps: FrameworksDeps): Frameworks {
  const { log, runtime, workspaces, broadcast } = deps;
  const { service } = runtime;
  const registry = new FrameworkRegistry();
  registry.onActiveChange((id) => {
    service.setCloudActive(id === 'cloud');
    broadcast(IPC.framework.changed, registry.list());
  });

  const { account, routes, platform } = deps;
  const cloudChatClient = new CloudChatClient({
    logger: log,
    routes,
    appVersion: deps.appVersion,
    credentialProvider: (url) => account.ensure(url),
    deviceInfoProvider: () => getDeviceInfo(() => platform.machineId()),
    // Nothing awaits this callback, so a failed invalidation is swallowed here instead of
    // surfacing as an unhandled rejection.
    onHandshakeRejected: () => void account.invalidate().catch(() => undefined),
    platformAgentId: () => deps.addresses().platformAgentId,
  });
  const getCloudState = () => ({ ready: cloudChatClient.getState().ready });
  const cloudConnection = new CloudConnection({
    client: cloudChatClient,
    // Worked out at each call, so a changed configuration counts without a new `CloudConnection`.
    // The channel's url takes precedence, and the zone's address is used only when that is null or
    // undefined.
    url: () => runtime.channel.getCloudChatConfig().url ?? deps.addresses().cloudChat ?? '',
    onStarted: () => broadcast(IPC.framework.cloudStateChanged, getCloudState()),
    memorySync: deps.memorySync,
  });
  const getModelCatalog = () => runtime.catalogs.getModelCatalog();

  // `deps.runtime` is the whole `Runtime`, but the service gets the narrower `runtime.service`.
  // The spread must therefore stay first, or it would put the wrong object back into `runtime`.
  const frameworks = new FrameworkService({
    ...deps,
    registry,
    runtime: service,
    presentPath: (path) => workspaces.presentPath(path),
    openCloudSide: cloudSideOpener({
      ...deps,
      client: cloudChatClient,
      accountModels: () => runtime.accountModels(),
    }),
    createLocalFramework: (sink, user, deleteConversations) =>
      new RezuveVovizFramework({
        ...deps,
        sink,
        deleteConversations,
        getAgent: () => runtime.getAgent(user),
        async startAgent() {
          // Phases other than 'framework-missing' let this resolve, even if the agent isn't
          // running, so a caller can't take success as proof of a running process.
          const { phase, error } = await service.ensureRunning();
          // To retry later wouldn't help.
          if (phase === 'framework-missing') throw new Error(error);
        },
        applyPermissionProfile: (profile) => runtime.applyPermissionProfile(profile),
        approvals: runtime.approvals,
        chosenPermission: (id) => runtime.permissionLimits.choiceFor(id),
        getModelCatalog,
        sessionsDir: join(service.workspaceDir(), AGENT_SESSIONS_DIR),
        scheduling: {
          recordsDir: user.root,
          cronJobsPath: join(service.workspaceDir(), CRON_JOBS_FILE),
          workspaces,
          signal: user.signal,
          desktopCronScheduler: false,
          billing: deps.billing,
          // Stricter than `startAgent`: any state in which the service isn't running is an error,
          // because the endpoints are needed at once. The connection's signal aborts as soon as
          // either the caller's or the user's does.
          async createCronRpc(events, signal) {
            await service.ensureRunning();
            if (!service.isRunning()) throw new Error('本地服务未运行');
            const endpoints = runtime.cronChannelEndpoints();
            const runListProgram = join(deps.appDir, 'workers/cron-runs.js');
            return connectGatewayCronJobRpc(endpoints, events, AbortSignal.any([signal, user.signal]), runListProgram);
          },
        },
        // Names `frameworks` within its own initializer. That works because the factory runs in
        // `enter`, after the constant has been assigned.
        reportSink: () => frameworks.reportSink,
        resolveWorkspaceMeta: async (id) => (await workspaces.list()).find((workspace) => workspace.id === id),
        transport: e2aTransportMode(),
        ...(runtime.isFrameLogEnabled && { onFrame: createE2aFrameSink(log) }),
      }),
  });
  return {
    service: frameworks,
    cloudChatClient,
    restartCloudChat: () => cloudConnection.restartCloudChat(),
    handlers: {
      framework: { list: () => registry.list(), switch: (id) => frameworks.switchFramework(id), getCloudState },
    },
    userAreas: [cloudConnection, frameworks],
    async onSignIn(signal) {
      // The cloud doesn't wait for the local agent, which may be slow or fail to start.
      void frameworks
        .prefetchCloudTopics()
        .then((isReady) =>
          log.info(isReady ? '云端框架已注册（统一 WS 通信层就绪）' : '云端框架未启用（渠道未配置或连接失败）'),
        );
      // The phase isn't checked here, as `connectRezuveVoviz` probes again and returns false when
      // there is no process. `onAgentStarted` is called in that case too, but a sign-in aborted
      // during either wait goes no further.
      await service.ensureRunning();
      if (signal.aborted) return;
      if (await frameworks.connectRezuveVoviz()) log.info('框架连接成功（本地 RezuveVoviz AgentServer）');
      if (!signal.aborted) deps.onAgentStarted?.();
    },
    dispose: () => frameworks.leave(),
  };
}
