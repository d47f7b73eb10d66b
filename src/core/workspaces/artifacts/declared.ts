import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { normalizePreviewPath } from '#shared/files/preview-paths';

/** A file referenced by a conversation's messages. */
export interface CollectedArtifact {
  /** A local path or a remote URL. */
  path: string;
  /** The first message that referenced it. */
  messageId?: string;
}

/** Keyed by record key, in order of first reference. */
export type CollectedArtifacts = Map<string, CollectedArtifact>;

export const isRemoteUrl = (path: string) => /^https?:\/\//i.test(path);
const isEmbedded = (path: string) => /^(?:data|javascript):/i.test(path);

export function collectMessageArtifacts(messages: readonly ChatMessage[]): CollectedArtifacts {
  const collected: CollectedArtifacts = new Map();
  for (const { id, role, blocks } of messages) {
    if (role === 'user') continue;
    for (const block of blocks) {
      if (block.type === 'file') addArtifact(collected, artifactFromFileBlock(block), id);
    }
  }
  return collected;
}

/** Returns the path or URL of a file block, or an empty string if it has none. */
export function artifactFromFileBlock({ url = '', name = '' }: FileBlock): string {
  const path = normalizePreviewPath(url);
  return path && !isEmbedded(path) ? path : normalizePreviewPath(name);
}

/** Different spellings of one file's path stay separate here; they are merged once the file is resolved. */
export function addArtifact(collected: CollectedArtifacts, path: string, messageId?: string): void {
  const key = artifactRecordKey(path);
  if (key && !collected.has(key)) collected.set(key, { path, messageId });
}

export function artifactRecordKey(path: string): string {
  if (isEmbedded(path)) return '';
  return isRemoteUrl(path) ? path : path.replaceAll('\\', '/').replace(/^(?:\.\/+)+/, '');
}
