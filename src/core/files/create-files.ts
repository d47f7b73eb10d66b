/*
 * Builds the services for workspaces and files and connects them to each other, to the window and
 * to the bridge handlers. The frameworks feature is reached through a function at the time of each
 * call, because it doesn't exist yet while this code runs. The workspace service and the
 * conversation folder lookup are shared, so that file operations, tools and handlers agree on
 * where a conversation's files are. Leaving the page stops only the work done for that page;
 * dispose ends the services as a whole.
 */
import { stat } from 'node:fs/promises';
import type { Feature, UserArea } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import {
  ConversationArtifactService,
  FileWatchService,
  FolderGuard,
  FolderRules,
  ShareService,
  WorkspaceRunLocks,
  WorkspaceService,
  installedTools,
} from '#core/workspaces';
import { type BridgeHandlers, IPC } from '#shared/bridge/contract';
import type { Platform, Shell } from '#shell';
import { UserFiles, type UserFilesDeps, createLocalFsHandlers } from './handlers.ts';
import { WorkspaceTools } from './workspace-tools.ts';
import { createWorkspaceHandlers } from './workspaces/handlers.ts';

export interface FilesDeps extends Pick<
  UserFilesDeps,
  'prefs' | 'log' | 'safety' | 'office' | 'turns' | 'onPassedOn' | 'upload'
> {
  dataDir: string;
  resourcesDir: string;
  isSafeMode: boolean;
  platform: Platform;
  shell: Shell;
  /** Available once all features are created. */
  frameworks(): FrameworkService;
  /** The bundled tools that have been extracted so far. */
  provided: { getGit(): string | undefined; getProvidedDirs(): string[] };
  onWorkspacesChanged(): void;
}

export interface Files extends Feature {
  workspaces: WorkspaceService;
  runLocks: WorkspaceRunLocks;
  artifacts: ConversationArtifactService;
  /** The signed-in user's workspaces and download folders. */
  userFolders(): Promise<string[]>;
  /** Call it with the name of a text that the window has sent, once the agent has it. */
  noteSent(name: string): void;
  /** Call it after a sign-in, once the agent has started. */
  sweepPastedImages(): Promise<void>;
  /** Must be entered before the agent starts. */
  folderAreas: UserArea[];
  handlers: Pick<BridgeHandlers, 'files' | 'localFs' | 'pptxCom' | 'review' | 'terminal' | 'workspaces'> & {
    dock: Pick<BridgeHandlers['dock'], 'watchFiles'>;
  };
  dispose(): Promise<void>;
}

/** Workspaces and the operations on them: files, artifacts, terminals and reviews. */
export function createFiles(deps: FilesDeps): Files {
  const { platform, shell, log, provided, frameworks, turns } = deps;
  const folders = new FolderRules(platform.path);
  // Calls frameworks() on use, not here: at this point the other features may not have been
  // created.
  const resolveConversationProjectDir = (id: string) => frameworks().resolveConversationProjectDir(id);

  // One guard serves both the workspace service and the run locks, and dispose releases it last.
  const guard = new FolderGuard({ platform, node: process.execPath });
  const workspaces = new WorkspaceService({
    ...deps,
    guard,
    onRootReplaced: (from, to) => shell.broadcast(IPC.workspaces.defaultRootReplaced, { from, to }),
  });
  const artifacts = new ConversationArtifactService({
    folders,
    log,
    cloudFiles: {
      // Gives the artifact index a point at which cloud topics have been prefetched and the
      // conversation list has been read. Only the prefetch decides the result; a failure to list
      // the conversations is ignored. A prefetch that throws rejects the wait.
      async waitUntilConversationDataReady() {
        const startedAt = Date.now();
        const isReady = await frameworks().prefetchCloudTopics();
        await frameworks()
          .listSidebarConversations()
          .catch(() => undefined);
        log.info(
          `[artifact-index] 首次回填就绪门完成（云话题预拉 + 会话列表），ready=${isReady}，耗时 ${Date.now() - startedAt}ms`,
        );
        return isReady;
      },
      // Being async, these two functions turn an exception from frameworks() into a rejected
      // promise.
      locateCloudFile: async (id, url) => frameworks().cloudFiles.locateCloudFileLocal(id, url),
      listKnownCopies: async () => frameworks().cloudFiles.listCloudLocalArtifacts(),
    },
    readConversationListing: () => frameworks().readConversationListing(),
    getMessages: (id) => frameworks().readStoredMessages(id, { strict: true, teamTimeline: true }),
    resolveProjectDir: resolveConversationProjectDir,
    listWorkspaces: () => workspaces.list(),
    presentPath: (path) => workspaces.presentPath(path),
    // Counts the running turns of all conversations, not just those that belong to one artifact.
    hasActiveRun: () => turns.all().length > 0,
    isSafeMode: deps.isSafeMode,
  });
  const share = new ShareService({ ...deps, window: shell.window });
  // The same workspace service and folder lookup go to the user's files, the tools and the
  // workspace handlers.
  const shared = { ...deps, workspaces, resolveConversationProjectDir };
  const files = new UserFiles({ ...shared, share, artifacts });
  const fileWatch = new FileWatchService({
    log,
    stat,
    onChanged: (path) => shell.broadcast(IPC.dock.fileChanged, { path }),
  });
  const installed = installedTools(platform);
  const tools = new WorkspaceTools({
    ...shared,
    tools: {
      // Looked up on every call, because a bundled Git may be extracted later. Until then the
      // installed one is used.
      getGit: () => provided.getGit() ?? installed.getGit(),
      getProvidedDirs: () => provided.getProvidedDirs(),
    },
    broadcast: shell.broadcast,
  });
  // The watch list is emptied rather than disposed of, so that a reloaded page can register its
  // paths again. Neither call is awaited, as the callback has nothing to wait for.
  shell.onPageGone(() => {
    void tools.leave();
    void fileWatch.watchPaths([]);
  });

  return {
    workspaces,
    runLocks: new WorkspaceRunLocks(guard, log),
    artifacts,
    // Read anew on each call, so that added workspaces and changed download folders are included.
    // A folder that belongs to several of these groups is listed more than once.
    userFolders: async () => [
      ...(await workspaces.list()).map(({ hostPath }) => hostPath),
      ...workspaces.previewExtraRoots(),
      ...files.downloadFolders(),
    ],
    noteSent: (name) => files.noteSent(name),
    sweepPastedImages: () => files.sweepPastedImages(),
    folderAreas: [workspaces, files, tools],
    handlers: {
      dock: { watchFiles: ({ paths }) => fileWatch.watchPaths(paths) },
      files: files.createHandlers(),
      pptxCom: files.createPptxComHandlers(),
      localFs: createLocalFsHandlers(platform),
      workspaces: createWorkspaceHandlers({
        ...shared,
        frameworks: { forgetWorkspace: (id) => frameworks().forgetWorkspace(id) },
      }),
      ...tools.handlers,
    },
    // The areas leave side by side, but the guard goes only after they have finished, since the
    // workspace service still holds it while leaving.
    async dispose() {
      fileWatch.dispose();
      share.dispose();
      await Promise.all([files, tools, artifacts, workspaces].map((area) => area.leave()));
      await guard.dispose();
    },
  };
}
