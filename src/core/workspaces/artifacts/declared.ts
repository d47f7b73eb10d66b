import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { normalizePreviewPath } from '#shared/files/preview-paths';

/** A file as the messages of a conversation name it. */
export interface CollectedArtifact {
  /** A local path or the address of a remote file. */
  path: string;
  /** The first message that named it. */
  messageId?: string;
}

/** By record key, in the order in which they were first named. */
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

/** What a file block says of where the file is; empty when it says nothing. */
export function artifactFromFileBlock({ url = '', name = '' }: FileBlock): string {
  const path = normalizePreviewPath(url);
  return path && !isEmbedded(path) ? path : normalizePreviewPath(name);
}

/** Different ways to name one file are told apart here and meet again where the file is found. */
export function addArtifact(collected: CollectedArtifacts, path: string, messageId?: string): void {
  const key = artifactRecordKey(path);
  if (key && !collected.has(key)) collected.set(key, { path, messageId });
}

export function artifactRecordKey(path: string): string {
  if (isEmbedded(path)) return '';
  return isRemoteUrl(path) ? path : path.replaceAll('\\', '/').replace(/^(?:\.\/+)+/, '');
}
