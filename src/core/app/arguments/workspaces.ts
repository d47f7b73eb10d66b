import type { FolderOwner } from '#shared/bridge/files';
import { checkedByHandler, defineArguments, optionalText, text, texts } from './define.ts';

export const workspaces = defineArguments('workspaces', () => ({
  create: [text, optionalText],
  remove: [checkedByHandler<string>()],
  pathExists: [text],
  findMissing: [texts],
  ensureHostDir: [text],
  setDefaultRoot: [text],
  listDirectory: [checkedByHandler<FolderOwner & { relativePath: string }>()],
  locateFile: [checkedByHandler<FolderOwner & { path: string; delivered: string[] }>()],
  searchFiles: [checkedByHandler<FolderOwner & { query: string }>()],
  resolveConversationDirectory: [text],
}));
