import type { Workspace } from '../workspace.ts';

export interface WorkspacesOperations {
  list(): Promise<Workspace[]>;
  create(name: string, hostPath?: string): Promise<Workspace>;
  createDefault(): Promise<Workspace>;
  remove(workspaceId: string): Promise<void>;
  pathExists(workspaceId: string): Promise<boolean>;
  ensureHostDir(workspaceId: string): Promise<boolean>;
}

export interface FilesOperations {
  /** The folder the user picked, or nothing when the dialog was closed. */
  selectDirectory(startPath?: string): Promise<string | null>;
  openPath(path: string): Promise<void>;
}
