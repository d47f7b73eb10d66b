import type { ExpertsOperations, ExpertsPushes, MemoryOperations, SkillsOperations } from './agent.ts';
import type { AppOperations, AppPushes, LogOperations, WindowOperations, WindowPushes } from './app.ts';
import type { AuthOperations, AuthPushes } from './auth.ts';
import type { BillingOperations, BillingPushes } from './billing.ts';
import type { ChannelOperations } from './channel.ts';
import type { ApprovalsOperations, AskUserOperations, ChatOperations, ChatPushes } from './chat.ts';
import type { CronOperations, CronPushes } from './cron.ts';
import type { ComplainOperations, EmbeddedOperations } from './embedded.ts';
import type { FeedbackOperations } from './feedback.ts';
import type { DockOperations, DockPushes, FilesOperations, LocalFsOperations, WorkspacesOperations } from './files.ts';
import type { NetworkOperations } from './network.ts';
import type {
  FrameworkOperations,
  FrameworkPushes,
  ModelsOperations,
  RezuvevovizOperations,
  RezuvevovizPushes,
  SetupOperations,
  SetupPushes,
} from './runtime.ts';
import type { ReviewOperations, ReviewPushes, TerminalOperations, TerminalPushes } from './workspace-tools.ts';

/** Every request the window may make, by area. */
export interface Operations {
  app: AppOperations;
  approvals: ApprovalsOperations;
  askUser: AskUserOperations;
  auth: AuthOperations;
  billing: BillingOperations;
  channel: ChannelOperations;
  chat: ChatOperations;
  complain: ComplainOperations;
  cron: CronOperations;
  dock: DockOperations;
  experts: ExpertsOperations;
  feedback: FeedbackOperations;
  embedded: EmbeddedOperations;
  files: FilesOperations;
  framework: FrameworkOperations;
  localFs: LocalFsOperations;
  log: LogOperations;
  memory: MemoryOperations;
  models: ModelsOperations;
  network: NetworkOperations;
  review: ReviewOperations;
  rezuvevoviz: RezuvevovizOperations;
  setup: SetupOperations;
  skills: SkillsOperations;
  terminal: TerminalOperations;
  window: WindowOperations;
  workspaces: WorkspacesOperations;
}

/** Every message the core may push, by area. */
export interface Pushes {
  app: AppPushes;
  auth: AuthPushes;
  billing: BillingPushes;
  chat: ChatPushes;
  cron: CronPushes;
  dock: DockPushes;
  experts: ExpertsPushes;
  framework: FrameworkPushes;
  review: ReviewPushes;
  rezuvevoviz: RezuvevovizPushes;
  setup: SetupPushes;
  terminal: TerminalPushes;
  window: WindowPushes;
}

type Area = keyof Operations;
type OperationNames<A extends Area> = { [K in keyof Operations[A]]: `${A}.${K & string}` };
type PushNames<A extends Area> = A extends keyof Pushes ? { [K in keyof Pushes[A]]: `${A}.${K & string}` } : object;
type ChannelTable = { [A in Area]: OperationNames<A> & PushNames<A> };

/** One channel name for every operation and every push. */
export const IPC = {
  app: {
    getVersion: 'app.getVersion',
    getAccessZone: 'app.getAccessZone',
    setAccessZone: 'app.setAccessZone',
    getDataDir: 'app.getDataDir',
    getDiskStats: 'app.getDiskStats',
    getAutoLaunch: 'app.getAutoLaunch',
    setAutoLaunch: 'app.setAutoLaunch',
    getTelemetryEnabled: 'app.getTelemetryEnabled',
    setTelemetryEnabled: 'app.setTelemetryEnabled',
    openExternal: 'app.openExternal',
    quit: 'app.quit',
    getUpdateState: 'app.getUpdateState',
    checkUpdate: 'app.checkUpdate',
    installUpdate: 'app.installUpdate',
    applyUpdate: 'app.applyUpdate',
    dismissUpdate: 'app.dismissUpdate',
    updateChanged: 'app.updateChanged',
  },
  approvals: { list: 'approvals.list', resolve: 'approvals.resolve' },
  askUser: { list: 'askUser.list', resolve: 'askUser.resolve' },
  auth: {
    startLogin: 'auth.startLogin',
    cancelLogin: 'auth.cancelLogin',
    getStatus: 'auth.getStatus',
    getWebLoginState: 'auth.getWebLoginState',
    consumeReauthReason: 'auth.consumeReauthReason',
    getReloginRequired: 'auth.getReloginRequired',
    logout: 'auth.logout',
    event: 'auth.event',
    webLoginState: 'auth.webLoginState',
    reloginRequired: 'auth.reloginRequired',
  },
  billing: {
    getBalance: 'billing.getBalance',
    getOrderRecords: 'billing.getOrderRecords',
    openCheckout: 'billing.openCheckout',
    changed: 'billing.changed',
    roundCost: 'billing.roundCost',
  },
  channel: {
    getHostname: 'channel.getHostname',
    getDeviceName: 'channel.getDeviceName',
    setDeviceName: 'channel.setDeviceName',
    getKeepAwake: 'channel.getKeepAwake',
    setKeepAwake: 'channel.setKeepAwake',
    getMobileConnect: 'channel.getMobileConnect',
    setMobileConnect: 'channel.setMobileConnect',
  },
  chat: {
    send: 'chat.send',
    listOpenTurns: 'chat.listOpenTurns',
    abort: 'chat.abort',
    listConversations: 'chat.listConversations',
    getMessages: 'chat.getMessages',
    getHistoryPage: 'chat.getHistoryPage',
    createConversation: 'chat.createConversation',
    renameConversation: 'chat.renameConversation',
    deleteConversation: 'chat.deleteConversation',
    deleteConversations: 'chat.deleteConversations',
    getWorkspaceDiff: 'chat.getWorkspaceDiff',
    watchWorkspaceDiff: 'chat.watchWorkspaceDiff',
    unwatchWorkspaceDiff: 'chat.unwatchWorkspaceDiff',
    stream: 'chat.stream',
    changed: 'chat.changed',
    workspaceDiff: 'chat.workspaceDiff',
    openRequested: 'chat.openRequested',
  },
  complain: { prepare: 'complain.prepare' },
  cron: {
    list: 'cron.list',
    create: 'cron.create',
    update: 'cron.update',
    remove: 'cron.remove',
    annotate: 'cron.annotate',
    runNow: 'cron.runNow',
    listRuns: 'cron.listRuns',
    changed: 'cron.changed',
  },
  dock: { watchFiles: 'dock.watchFiles', fileChanged: 'dock.fileChanged' },
  experts: {
    list: 'experts.list',
    install: 'experts.install',
    load: 'experts.load',
    unload: 'experts.unload',
    getTeamSnapshot: 'experts.getTeamSnapshot',
    getTeamHistory: 'experts.getTeamHistory',
    teamEvent: 'experts.teamEvent',
  },
  feedback: {
    submit: 'feedback.submit',
    like: 'feedback.like',
    initial: 'feedback.initial',
    list: 'feedback.list',
    detail: 'feedback.detail',
    receipt: 'feedback.receipt',
    remove: 'feedback.remove',
  },
  embedded: { open: 'embedded.open' },
  files: {
    selectDirectory: 'files.selectDirectory',
    select: 'files.select',
    openPath: 'files.openPath',
    stat: 'files.stat',
    pathForDrop: 'files.pathForDrop',
    admitPaths: 'files.admitPaths',
    readClipboardFiles: 'files.readClipboardFiles',
    saveClipboardImage: 'files.saveClipboardImage',
    deletePastedImage: 'files.deletePastedImage',
    readPreview: 'files.readPreview',
    readEditorFile: 'files.readEditorFile',
    writeEditorFile: 'files.writeEditorFile',
    uploadCloud: 'files.uploadCloud',
    riskCheck: 'files.riskCheck',
    listConversationArtifacts: 'files.listConversationArtifacts',
    listCloudArtifacts: 'files.listCloudArtifacts',
    share: 'files.share',
  },
  framework: { list: 'framework.list', switch: 'framework.switch', changed: 'framework.changed' },
  localFs: { listDrives: 'localFs.listDrives', listDirectory: 'localFs.listDirectory', rename: 'localFs.rename' },
  log: { write: 'log.write' },
  memory: {
    getSettings: 'memory.getSettings',
    setSettings: 'memory.setSettings',
    getProfile: 'memory.getProfile',
    resetProfile: 'memory.resetProfile',
    modifyProfile: 'memory.modifyProfile',
  },
  models: {
    list: 'models.list',
    getDefault: 'models.getDefault',
    refreshRemote: 'models.refreshRemote',
    setCatalog: 'models.setCatalog',
  },
  network: {
    getAppProxyConfig: 'network.getAppProxyConfig',
    setAppProxyConfig: 'network.setAppProxyConfig',
    testAppProxy: 'network.testAppProxy',
  },
  review: {
    getDiff: 'review.getDiff',
    listBranches: 'review.listBranches',
    switchBranch: 'review.switchBranch',
    watch: 'review.watch',
    unwatch: 'review.unwatch',
    changed: 'review.changed',
  },
  rezuvevoviz: {
    health: 'rezuvevoviz.health',
    probe: 'rezuvevoviz.probe',
    getModelConfig: 'rezuvevoviz.getModelConfig',
    setModelConfig: 'rezuvevoviz.setModelConfig',
    getSandboxSecurityConfig: 'rezuvevoviz.getSandboxSecurityConfig',
    setSandboxSecurityConfig: 'rezuvevoviz.setSandboxSecurityConfig',
    healthChanged: 'rezuvevoviz.healthChanged',
  },
  setup: { repair: 'setup.repair', progress: 'setup.progress' },
  skills: {
    list: 'skills.list',
    getDetail: 'skills.getDetail',
    install: 'skills.install',
    uninstall: 'skills.uninstall',
    setEnabled: 'skills.setEnabled',
  },
  terminal: {
    open: 'terminal.open',
    write: 'terminal.write',
    close: 'terminal.close',
    data: 'terminal.data',
    exit: 'terminal.exit',
  },
  window: {
    isFrameless: 'window.isFrameless',
    isMaximized: 'window.isMaximized',
    toggleMaximize: 'window.toggleMaximize',
    minimize: 'window.minimize',
    close: 'window.close',
    maximizeChanged: 'window.maximizeChanged',
  },
  workspaces: {
    list: 'workspaces.list',
    create: 'workspaces.create',
    createDefault: 'workspaces.createDefault',
    remove: 'workspaces.remove',
    pathExists: 'workspaces.pathExists',
    ensureHostDir: 'workspaces.ensureHostDir',
    getDefaultRoot: 'workspaces.getDefaultRoot',
    setDefaultRoot: 'workspaces.setDefaultRoot',
    listDirectory: 'workspaces.listDirectory',
    searchFiles: 'workspaces.searchFiles',
    resolveConversationDirectory: 'workspaces.resolveConversationDirectory',
  },
} as const satisfies ChannelTable;

/** Which of the names above are pushes: each becomes a subscription of the page object. */
export const PUSH_CHANNELS = [
  IPC.app.updateChanged,
  IPC.auth.event,
  IPC.auth.webLoginState,
  IPC.auth.reloginRequired,
  IPC.billing.changed,
  IPC.billing.roundCost,
  IPC.chat.stream,
  IPC.chat.changed,
  IPC.chat.workspaceDiff,
  IPC.cron.changed,
  IPC.chat.openRequested,
  IPC.dock.fileChanged,
  IPC.experts.teamEvent,
  IPC.framework.changed,
  IPC.review.changed,
  IPC.rezuvevoviz.healthChanged,
  IPC.setup.progress,
  IPC.terminal.data,
  IPC.terminal.exit,
  IPC.window.maximizeChanged,
] as const satisfies PushChannel[];

type ValueOf<T> = T[keyof T];
export type OperationChannel = ValueOf<{ [A in Area]: `${A}.${keyof Operations[A] & string}` }>;
export type PushChannel = ValueOf<{ [A in keyof Pushes]: `${A}.${keyof Pushes[A] & string}` }>;

export type PushPayload<C extends PushChannel> = C extends `${infer A extends keyof Pushes}.${infer K}`
  ? Pushes[A][K & keyof Pushes[A]]
  : never;

/** Sends a push to the window. */
export type Broadcast = <C extends PushChannel>(channel: C, payload: PushPayload<C>) => void;

/** A file can't leave the page: the core is told under which number the page holds it. */
export interface HeldFile {
  heldFile: number;
}
type Received<P> = { [I in keyof P]: P[I] extends File ? HeldFile : P[I] };

/** The core's side of one area: each operation may also answer at once. */
export type AreaHandlers<A extends Area> = {
  [K in keyof Operations[A]]: Operations[A][K] extends (...args: infer P) => Promise<infer R>
    ? (...args: Received<P>) => R | Promise<R>
    : never;
};

/** All of them: a missing handler does not compile. */
export type BridgeHandlers = { [A in Area]: AreaHandlers<A> };

type Subscriptions<A> = A extends keyof Pushes
  ? {
      [K in keyof Pushes[A] as `on${Capitalize<K & string>}`]: (
        listener: (payload: Pushes[A][K]) => void,
      ) => () => void;
    }
  : object;

/** The object the page finds under the global name `zarn`. */
export type ZarnApi = { [A in Area]: Operations[A] & Subscriptions<A> };

export type Frame =
  | { id: number; op: string; args: unknown[] }
  | { id: number; value: unknown }
  | { id: number; error: BridgeErrorRecord }
  | { push: string; data: unknown };

export interface BridgeErrorRecord {
  message: string;
  code?: string;
  nativeStatus?: number;
}

/** Marks the JSON record that a failed call carries in its message. */
export const BRIDGE_ERROR_MARKER = 'ZARN_ERR::';
