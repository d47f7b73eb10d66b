import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { type MarketAccount, openUserStore } from '#core/account';
import {
  BUILD_FLAVOR,
  type Feature,
  type Logger,
  type UserArea,
  type UserScope,
  type ZoneAddresses,
  resultOf,
  watchResume,
} from '#core/base';
import type { AccessZone } from '#shared/account/account';
import type { RoundCostPush } from '#shared/account/billing';
import { AGENT_SESSIONS_DIR } from '#shared/agent/agent-files';
import { FILE_UPLOAD_PROXY_PIPE_BASE } from '#shared/agent/protocol';
import { type BridgeHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import type { PermissionProfile } from '#shared/chat/permission';
import { errorMessage } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { AccessZoneSetting } from './access-zone.ts';
import { ChannelSettings } from './channel/channel-settings.ts';
import { createChannelHandlers } from './channel/handlers.ts';
import { KeepAwake } from './channel/keep-awake.ts';
import { AgentConfig, type AgentConfigDeps } from './config/agent-config.ts';
import { ExpertRepoConfig } from './config/expert-repo.ts';
import { type PermissionChoiceListener, PermissionLimits } from './config/permission-limits.ts';
import type { GatewayWebEndpoint, SecretStore } from './contract.ts';
import {
  type AccountCredential,
  type ModelCatalog,
  MemoryModelProxy,
  ModelCatalogs,
  ModelGateways,
  ModelProxy,
  ModelProxySettings,
  RemoteModels,
  createModelConfigHandlers,
  createModelsHandlers,
} from './models/index.ts';
import type { AppProxy } from './network/app-proxy.ts';
import { createNetworkHandlers, replaceOldProxy } from './network/handlers.ts';
import type { LaunchOptions } from './process/launch-form.ts';
import { ProvidedRuntimes, type SkillPython } from './provided/provided-runtimes.ts';
import { type AgentServices, CloudProxies } from './proxies/cloud-proxies.ts';
import { LocalServer, type LocalServerOptions } from './proxies/local-server.ts';
import type { BehaviorHandler } from './proxies/skill-api-proxy.ts';
import { type AgentTurnHooks, RuntimeService } from './runtime-service.ts';
import { AgentLimits, type AgentLimitsDeps } from './sandbox/agent-limits.ts';
import { SandboxSettings } from './sandbox/sandbox-settings.ts';
import type { LocalAuth } from './secrets/local-auth.ts';
import { pipePaths } from './secrets/pipes.ts';
import { readPlainSecrets } from './secrets/plain-secrets.ts';
import { collectSecretValuesForLogGuard, initSecrets, mintTokens } from './secrets/runtime-secrets.ts';
import { buildSecretsFramePayload } from './secrets/secrets-frame.ts';
import { OstrumRuntime, isMemoryInstalled } from './sidecar/ostrum-runtime.ts';

/** Kept short so that the application has exited before the user launches it again. */
const APP_QUIT_SIDECAR_TIMEOUT_MS = 3000;
/** After a sleep, the system may know its proxy only once the network is back. */
const NETWORK_RETURN_MS = 20_000;

type RuntimeServices = AgentServices &
  Pick<ZoneAddresses, 'modelApi' | 'modelQuery' | 'phoneRelay' | 'platformAgentId'>;

export interface RuntimeDeps extends Omit<AgentLimitsDeps, 'sandbox'>, LaunchOptions, AgentTurnHooks {
  dataDir: string;
  platform: Platform;
  log: Logger;
  secrets: SecretStore;
  services: { zones: Record<AccessZone, RuntimeServices> };
  account: MarketAccount & AccountCredential;
  network: AppProxy;
  /** Reviews the agent's actions. If omitted, the agent doesn't report them. */
  behaviorHandler?: BehaviorHandler;
  /** Readies the user's skills before each start of the agent. */
  prepareSkills?(userRoot: string): Promise<SkillPython>;
  /** Environment variables that point the agent's skills at the tool servers. */
  toolEnvironment?(): Record<string, string>;
  /** Serves the agent's requests for expert packages. */
  serveExpertRepo?: LocalServerOptions['handle'];
  onRoundCost?(cost: RoundCostPush): void;
  /** URL of the phone relay, once it is listening. Without one, the gateway's phone channel stays disabled. */
  phoneRelayUrl?(): Promise<string | undefined>;
  /** Called before the gateway starts, because it runs at once the scheduled tasks that it has missed. */
  expectMissedRuns(): Promise<void>;
  onPermissionsRestored: AgentConfigDeps['onPermissionsRestored'];
  onRulesBroken: AgentConfigDeps['onRulesBroken'];
  /** The user has chosen the permissions of a conversation. */
  onPermissionChoice: PermissionChoiceListener;
  broadcast: Broadcast;
}

export interface Runtime extends Feature {
  service: RuntimeService;
  accessZone: AccessZoneSetting;
  channel: ChannelSettings;
  modelProxy: ModelProxy;
  catalogs: ModelCatalogs;
  /** The models that the cloud offers the account. Undefined while the catalogue lists those of the user's own service. */
  accountModels(): ModelCatalog | undefined;
  /** Resolves to true if the agent has to reload its permissions. */
  applyPermissionProfile(profile: PermissionProfile): Promise<boolean>;
  /** What the user has approved for good. */
  approvals: Pick<AgentConfig, 'approve' | 'isApproved' | 'withdraw'>;
  permissionLimits: PermissionLimits;
  /** What may be done for the agent outside its processes. */
  limits: AgentLimits;
  provided: ProvidedRuntimes;
  expertRepo: ExpertRepoConfig;
  /** Whether to log the frames between the core and the agent. On by default for a source checkout. */
  isFrameLogEnabled: boolean;
  userAreas: UserArea[];
  handlers: Pick<BridgeHandlers, 'channel' | 'models' | 'network' | 'permissions' | 'rezuvevoviz' | 'setup'>;
  /** Returns the user's running agent server and its auth token. */
  getAgent(user: UserScope): { child: ChildProcess; token: string; port?: number } | undefined;
  /** The token that the agent's skills present to the tool servers. */
  skillToken(): string;
  /** The upload service: the address in the channel settings, or else the access zone's. */
  uploadBase(): string;
  /** Where the gateway's phone channel connects, and the credentials that it presents. */
  relayAccess: { pipePath: string; localAuth: LocalAuth };
  /** The desktop-control host's pipe, and the token of its tool server. */
  desktopAccess: { pipePath: string; token: string };
  /** Restarts the gateway if its phone channel settings are out of date. Never rejects. */
  syncDovrinPelvo(): Promise<void>;
  /** The gateway's channel endpoints, in order of preference. */
  cronChannelEndpoints(): GatewayWebEndpoint[];
  /** Resolves once all agent processes have exited. */
  dispose(): Promise<void>;
}

/** Sets up everything the local agent needs. The model proxy is listening before any agent starts. */
export async function createRuntime(deps: RuntimeDeps): Promise<Runtime> {
  const { dataDir, resourcesDir, platform, log, services, account, network, broadcast } = deps;
  const accessZone = new AccessZoneSetting({ dataDir, flavor: BUILD_FLAVOR, log });
  await accessZone.load();
  const secrets = await initSecrets(deps.secrets, log, await readPlainSecrets(dataDir));
  const perUser = {
    dataDir,
    secrets: deps.secrets,
    userSecrets: (userRoot: string) => openUserStore(platform, userRoot),
    log,
  };
  const channel = new ChannelSettings({
    ...perUser,
    defaultAddresses: Object.values(services.zones).flatMap(({ fileUpload, phoneRelay }) => [
      fileUpload,
      phoneRelay ?? '',
    ]),
  });
  const awake = new KeepAwake({ platform, log });
  channel.onChange(() => awake.set(channel.getKeepAwake()));

  const zone = () => services.zones[accessZone.getAccessZone()];
  const uploadBase = () => channel.getPelvoChannel().fileUploadUrl?.trim() || zone().fileUpload;
  const gateways = new ModelGateways(services.zones, () => accessZone.getAccessZone());
  const settings = new ModelProxySettings({
    ...perUser,
    gateways,
    onRecovered: () => void catalogs.reconcileModelProxyToCatalog(),
  });
  log.guard(() => [
    ...collectSecretValuesForLogGuard(secrets),
    settings.getModelProxyConfig().apiKey,
    channel.getPelvoChannel().apiKey ?? '',
  ]);
  const catalogs = new ModelCatalogs({ settings, log });
  // Including the data directory keeps the pipes of two installations from colliding.
  const pipes = pipePaths({ pipePath: (key) => platform.pipePath(`${key}:${dataDir}`) });
  const modelAccess = { settings, gateways, account, routes: network, proxyKey: () => secrets.proxyKey, log };
  const modelProxy = new ModelProxy({ ...modelAccess, pipePath: pipes.model });
  await modelProxy.start();

  const proxies = new CloudProxies({
    ...deps,
    services: () => ({ ...zone(), fileUpload: uploadBase() }),
    tokens: secrets,
    pipes,
    routes: network,
    requireHost: (url) => limits.requireHost(url),
  });
  await proxies.start();
  const memoryModels = new MemoryModelProxy({
    ...modelAccess,
    pipePath: pipes.ostrumLlm,
    uid: () => channel.getPelvoChannel().uid,
  });
  await memoryModels.start();
  const expertRepoServer =
    deps.serveExpertRepo &&
    new LocalServer({
      tag: '[expert-repo]',
      name: '内置专家包仓库',
      internalError: '专家仓库不可用，请稍后重试',
      listenError: `管道监听失败（${pipes.expertRepo}）`,
      pipePath: pipes.expertRepo,
      token: () => secrets.proxyKey,
      handle: deps.serveExpertRepo,
      log,
    });
  // The failure is logged, and the agent works without experts.
  await expertRepoServer?.start().catch(() => undefined);

  const provided = new ProvidedRuntimes({ resourcesDir, dataDir, platform, log });
  const service = new RuntimeService({
    ...deps,
    logDir: log.logDir,
    flavor: BUILD_FLAVOR,
    files: {
      prepare: () => agentConfig.prepare(),
      async applyPostSyncRuntimePatches(signal) {
        await agentConfig.applyPostSyncRuntimePatches(signal);
        await deps.expectMissedRuns();
      },
    },
    runtimes: provided,
    buildSecretsFrame: (role, deviceId) =>
      buildSecretsFramePayload(role, { secrets, pipes, deviceId, phone: channel.getPelvoChannel() }),
    createMemory: (user) =>
      new OstrumRuntime({
        resourcesDir,
        dataDir: user.root,
        pipePath: pipes.ostrum,
        serviceToken: secrets.memoryServiceToken,
        userId: user.uid,
        modelProxyBase: memoryModels.origin,
        platform,
        log,
      }),
    proxyEnvironment: () => network.childEnvironment(),
    isCurrentProxy: (environment) => network.isCurrentEnvironment(environment),
    expertRepoUrl: (): Promise<string> => expertRepo.readExpertRepoConfig(),
    agentEnvironment: () => ({ ...deps.toolEnvironment?.(), ...proxies.agentEnvironment() }),
    onHealthChange: (health) => broadcast(IPC.rezuvevoviz.healthChanged, health),
  });
  const agentConfig = new AgentConfig({
    ...deps,
    agent: service,
    modelEndpoint() {
      const { modelName, provider } = settings.getModelProxyConfig();
      return { apiBase: modelProxy.apiBase, modelName, provider };
    },
    async phoneChannel() {
      const { enabled, uid } = channel.getPelvoChannel();
      const relayUrl = enabled && uid ? await deps.phoneRelayUrl?.() : undefined;
      return { enabled, uid, relayUrl, fileUploadUrl: FILE_UPLOAD_PROXY_PIPE_BASE };
    },
    hasMemory: () => isMemoryInstalled(resourcesDir, platform),
  });

  /** Comes first, and so is left last: the agent uses its tokens until it has ended. */
  const tokens: UserArea = {
    leave: async () => void Object.assign(secrets, mintTokens()),
  };
  const expertRepo = new ExpertRepoConfig(service, log);
  const permissionLimits = new PermissionLimits(log, deps.onPermissionChoice);
  const sandbox = new SandboxSettings({ agent: service, agentConfig });
  const limits = new AgentLimits({
    ...deps,
    // The agent makes a folder there for each conversation that has none.
    userFolders: async () => [...(await deps.userFolders()), join(service.workspaceDir(), AGENT_SESSIONS_DIR)],
    sandbox: () => sandbox.readSandboxSecurityConfig(),
  });
  limits.onChange(async () => broadcast(IPC.rezuvevoviz.sandboxChanged, await sandbox.readSandboxSecurityConfig()));

  const remoteModels = new RemoteModels({
    ...modelAccess,
    catalogs,
    market: zone,
    agentConfig,
    agent: service,
  });

  let wakeTimer: NodeJS.Timeout | undefined;
  const stopWatchingResume = watchResume(() => {
    clearTimeout(wakeTimer);
    wakeTimer = setTimeout(() => void replaceOldProxy(service, log), NETWORK_RETURN_MS).unref();
  });

  return {
    service,
    accessZone,
    channel,
    modelProxy,
    catalogs,
    accountModels: () =>
      gateways.isGateway(settings.getModelProxyConfig().apiBase) ? catalogs.getModelCatalog() : undefined,
    applyPermissionProfile: (profile) => agentConfig.applyPermissionProfile(profile),
    approvals: agentConfig,
    provided,
    expertRepo,
    permissionLimits,
    limits,
    isFrameLogEnabled: deps.sourceRoot ? process.env.ZARN_E2A_LOG !== '0' : process.env.ZARN_E2A_LOG === '1',
    skillToken: () => secrets.skillApiToken,
    uploadBase,
    desktopAccess: {
      pipePath: pipes.desktopAgent,
      get token() {
        return secrets.desktopToken;
      },
    },
    relayAccess: { pipePath: pipes.relay, localAuth: secrets.localAuth },
    syncDovrinPelvo: () =>
      service
        .restartGatewayIf(() => agentConfig.hasPelvoChanged())
        .catch((error: unknown) => log.warn(`同步 dovrin pelvo 渠道失败: ${errorMessage(error)}`)),
    userAreas: [tokens, channel, settings, catalogs, permissionLimits, agentConfig, service, expertRepo],
    // Without a window, nothing else asks for the models, but the phone may start a task.
    onSignIn: () => void remoteModels.refreshRemoteModels(),
    handlers: {
      channel: createChannelHandlers(channel, awake),
      models: createModelsHandlers(catalogs, remoteModels),
      network: createNetworkHandlers({ network, agent: service, log }),
      permissions: {
        listLimits: () => permissionLimits.list(),
        setLimit: (conversationId, profile) => permissionLimits.set(conversationId, profile),
      },
      rezuvevoviz: {
        health: () => service.current(),
        probe: () => service.probe(),
        getSandboxSecurityConfig: () => sandbox.readSandboxSecurityConfig(),
        setSandboxSecurityConfig: (config) =>
          resultOf(sandbox.writeSandboxSecurityConfig(config).finally(() => limits.noteChange())),
        ...createModelConfigHandlers({ settings, gateways, agentConfig, agent: service }),
      },
      setup: { repair: () => service.repair((progress) => broadcast(IPC.setup.progress, progress)) },
    },
    getAgent(user) {
      const child = service.getAgentOf(user);
      return child && { child, token: secrets.e2aToken, port: service.agentPort() };
    },
    cronChannelEndpoints() {
      const token = secrets.e2aToken;
      // The port changes with every restart of the agent.
      const url = () => `ws://127.0.0.1:${service.gatewayWebPort()}`;
      return [
        { kind: 'pipe', path: pipes.cron, token },
        { kind: 'ws', url, token },
      ];
    },
    async dispose() {
      awake.dispose();
      stopWatchingResume();
      clearTimeout(wakeTimer);
      await Promise.all([service.leave({ sidecarTimeoutMs: APP_QUIT_SIDECAR_TIMEOUT_MS }), permissionLimits.leave()]);
      await agentConfig.leave();
      modelProxy.dispose();
      memoryModels.dispose();
      proxies.dispose();
      expertRepoServer?.dispose();
    },
  };
}
