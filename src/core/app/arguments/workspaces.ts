import type { FolderOwner } from '#shared/bridge/files';
import type { PageOptions } from '#shared/files/files';
import { checkedByHandler, defineArguments, optionalText, text, texts } from './define.ts';

export const workspaces = defineArguments('workspaces', () => ({
  create: [text, optionalText],
  remove: [checkedByHandler<string>()],
  pathExists: [text],
  findMissing: [texts],
  ensureHostDir: [text],
  setDefaultRoot: [text],
  listDirectory: [checkedByHandler<FolderOwner & PageOptions & { relativePath: string }>()],
  locateFile: [checkedByHandler<FolderOwner & { path: string; used: string[] }>()],
  searchFiles: [checkedByHandler<FolderOwner & { query: string; limit?: number }>()],
  findNewFiles: [checkedByHandler<FolderOwner & { since: number }>()],
  resolveConversationDirectory: [text],
}));
