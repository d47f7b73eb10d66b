import type { DirectoryListing, FileSearchResult, LocatedFile, NewFile, PageOptions } from '../files/files.ts';
import type { Workspace } from '../files/workspace.ts';
import type { Result } from './app.ts';
import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

export const workspaces = {
  list: operation<() => Promise<Workspace[]>>(),
  create: operation<(name: string, hostPath?: string) => Promise<Workspace>>(),
  createDefault: operation<() => Promise<Workspace>>(),
  remove: operation<(workspaceId: string) => Promise<void>>(),
  pathExists: operation<(workspaceId: string) => Promise<boolean>>(),
  /** Returns those whose folder is gone. One that can't be checked in time counts as there. */
  findMissing: operation<(workspaceIds: string[]) => Promise<string[]>>(),
  ensureHostDir: operation<(workspaceId: string) => Promise<boolean>>(),
  /** The parent folder of new task folders. */
  getDefaultRoot: operation<() => Promise<string>>(),
  /** An empty path restores the built-in default. */
  setDefaultRoot: operation<(path: string) => Promise<void>>(),
  /** The default root can't be used, so new task folders are created elsewhere for now. */
  defaultRootReplaced: push<{ from: string; to: string }>(),
  listDirectory:
    operation<(request: FolderOwner & PageOptions & { relativePath: string }) => Promise<DirectoryListing>>(),
  /**
   * Finds the path of a file that the agent's words name. Call it once, when the user opens the file, since later another
   * one may have that name. `used` are the files that the agent has worked with: their names mean no other ones.
   */
  locateFile: operation<(request: FolderOwner & { path: string; used: string[] }) => Promise<Result<LocatedFile>>>(),
  /** An empty query returns the most recent files. */
  searchFiles: operation<(request: FolderOwner & { query: string; limit?: number }) => Promise<FileSearchResult>>(),
  /** Leaves out hidden and temporary files. */
  findNewFiles: operation<(request: FolderOwner & { since: number }) => Promise<Result<{ files: NewFile[] }>>>(),
  resolveConversationDirectory:
    operation<(conversationId: string) => Promise<Result<{ hostPath?: string; workspaceId?: string }>>>(),
};
