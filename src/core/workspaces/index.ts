export { ConversationArtifactService } from './artifacts/service.ts';
export { FileWatchService } from './browse/file-watch.ts';
export { readWithoutLinks } from './browse/folder-page.ts';
export { LocalDisk } from './browse/local-disk.ts';
export { listCloudSandboxArtifacts } from './browse/sandbox-artifacts.ts';
export { findNewFiles } from './browse/new-files.ts';
export { searchWorkspaceFiles } from './browse/search.ts';
export { ShareService } from './browse/share.ts';
export { listWorkspaceDirectory } from './browse/workspace-directory.ts';
export { FolderGuard } from './guard/folder-guard.ts';
export { WorkspaceRunLocks } from './guard/run-locks.ts';
export { FolderRules } from './paths.ts';
export { type ProvidedTools, installedTools } from './provided-tools.ts';
export { ReviewGitService } from './review/review-service.ts';
export { WorkspaceTerminal } from './terminal/workspace-terminal.ts';
export { WorkspaceService } from './workspace-service.ts';
export {
  isReallyUnderRoots,
  locateNamedFile,
  resolveConversationFilePath,
  resolveDirectPreviewPath,
  resolveWorkspaceFilePath,
} from './resolve-path.ts';
