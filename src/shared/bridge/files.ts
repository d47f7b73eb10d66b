import type { ConversationArtifactListing } from '../files/artifacts.ts';
import type {
  CloudUploadResult,
  DirectoryListing,
  EditorFileReadResult,
  EditorFileWriteRequest,
  EditorFileWriteResult,
  FilePreviewResult,
  FileSearchResult,
  LocalListing,
  PageOptions,
} from '../files/files.ts';
import type { Workspace } from '../files/workspace.ts';
import type { Result } from './app.ts';

/** Names a folder by the workspace, or else by the conversation that works in it. */
export interface FolderOwner {
  workspaceId?: string;
  conversationId?: string;
}

export interface WorkspacesOperations {
  list(): Promise<Workspace[]>;
  create(name: string, hostPath?: string): Promise<Workspace>;
  createDefault(): Promise<Workspace>;
  remove(workspaceId: string): Promise<void>;
  pathExists(workspaceId: string): Promise<boolean>;
  ensureHostDir(workspaceId: string): Promise<boolean>;
  /** Where folders of tasks are made. */
  getDefaultRoot(): Promise<string>;
  /** Where they are made from now on; an empty path means the built-in place. */
  setDefaultRoot(path: string): Promise<void>;
  listDirectory(request: FolderOwner & PageOptions & { relativePath: string }): Promise<DirectoryListing>;
  /** Without a query the latest files. */
  searchFiles(request: FolderOwner & { query: string; limit?: number }): Promise<FileSearchResult>;
  resolveConversationDirectory(conversationId: string): Promise<Result<{ hostPath?: string; workspaceId?: string }>>;
}

export interface NamedPath {
  name: string;
  path: string;
}

/** A file that a run in the cloud has left on this computer. */
export interface CloudArtifact extends NamedPath {
  /** Where the file came from; its path when nothing else is known. */
  url: string;
  size: number;
  modifiedAt: string;
  conversationId?: string;
}

export interface FilesOperations {
  /** The folder the user picked, or nothing when the dialog was closed. */
  selectDirectory(startPath?: string): Promise<string | null>;
  select(): Promise<NamedPath[]>;
  openPath(path: string): Promise<void>;
  stat(path: string): Promise<{ ok: boolean }>;
  /** Where a dropped, pasted or picked file lies on this computer; empty when it lies nowhere. */
  pathForDrop(file: File): Promise<string>;
  /** Lets files that the user chose be uploaded from wherever they are. */
  admitPaths(paths: string[]): Promise<void>;
  readClipboardFiles(): Promise<string[]>;
  saveClipboardImage(): Promise<NamedPath | null>;
  deletePastedImage(path: string): Promise<void>;
  readPreview(workspaceId: string, path: string, conversationId?: string): Promise<FilePreviewResult>;
  readEditorFile(workspaceId: string, path: string, conversationId?: string): Promise<EditorFileReadResult>;
  writeEditorFile(
    workspaceId: string,
    path: string,
    request: EditorFileWriteRequest,
    conversationId?: string,
  ): Promise<EditorFileWriteResult>;
  uploadCloud(path: string): Promise<CloudUploadResult>;
  riskCheck(file: {
    name: string;
    mimeType?: string;
    url: string;
    localPath?: string;
  }): Promise<{ ok: true; decision: 'accept' | 'reject' }>;
  /** Every file that the conversations produced and that is still there. */
  listConversationArtifacts(): Promise<ConversationArtifactListing>;
  listCloudArtifacts(): Promise<Result<{ entries: CloudArtifact[] }>>;
  share(title: string, paths: string[]): Promise<Result>;
}

/** The disks of this computer. */
export interface LocalFsOperations {
  listDrives(): Promise<LocalListing>;
  listDirectory(path: string, page?: PageOptions): Promise<LocalListing>;
  rename(path: string, newName: string): Promise<Result<{ path: string }>>;
}

export interface DockOperations {
  /** The files that are open in the window now; each change of one is pushed. */
  watchFiles(request: { paths: string[] }): Promise<void>;
}

export interface DockPushes {
  fileChanged: { path: string };
}
