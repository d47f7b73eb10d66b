import type { DirectoryListing, FileSearchResult, PageOptions } from '../files/files.ts';
import type { Workspace } from '../files/workspace.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';
import type { FolderOwner } from './files.ts';

export const workspaces = {
  list: operation<() => Promise<Workspace[]>>(),
  create: operation<(name: string, hostPath?: string) => Promise<Workspace>>(),
  createDefault: operation<() => Promise<Workspace>>(),
  remove: operation<(workspaceId: string) => Promise<void>>(),
  pathExists: operation<(workspaceId: string) => Promise<boolean>>(),
  ensureHostDir: operation<(workspaceId: string) => Promise<boolean>>(),
  /** Where folders of tasks are made. */
  getDefaultRoot: operation<() => Promise<string>>(),
  /** Where they are made from now on; an empty path means the built-in place. */
  setDefaultRoot: operation<(path: string) => Promise<void>>(),
  listDirectory:
    operation<(request: FolderOwner & PageOptions & { relativePath: string }) => Promise<DirectoryListing>>(),
  /** Without a query the latest files. */
  searchFiles: operation<(request: FolderOwner & { query: string; limit?: number }) => Promise<FileSearchResult>>(),
  resolveConversationDirectory:
    operation<(conversationId: string) => Promise<Result<{ hostPath?: string; workspaceId?: string }>>>(),
};
