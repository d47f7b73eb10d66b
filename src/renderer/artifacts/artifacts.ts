import type { ChatBlock, ChatMessage, FileBlock } from '#shared/chat/chat';
import { fileNameFromPath, posixToWindowsPath } from '#shared/files/preview-paths';
import { isHttpUrl } from '#shared/files/preview-targets';
import { visibleText } from '#shared/lib/visible-text';
import type { ChatTurn } from '../chat-model/turns.ts';
import {
  artifactFileName,
  artifactKey,
  artifactNameKey,
  conflictDockLabel,
  isPathEnding,
  originalPath,
  preferArtifactPath,
} from './artifact-paths.ts';

/** A file that a conversation produced. */
export interface DockArtifact {
  /** A path or a URL. */
  path: string;
  mimeType?: string;
  artifactId?: string;
  fileId?: string;
  sourceUrl?: string;
  /** A copy to fall back on when the file has moved. */
  snapshotPath?: string;
  /** When the newest message that names the file was created. */
  lastSeenAt?: number;
}

type ArtifactIdentity = Partial<Record<'artifactId' | 'fileId' | 'path' | 'name', string>>;

export function artifactIdentityKey({ artifactId, fileId, path, name }: ArtifactIdentity): string {
  if (artifactId?.trim()) return `id:${artifactId.trim().toLowerCase()}`;
  if (fileId?.trim()) return `fid:${fileId.trim().toLowerCase()}`;
  const target = path?.trim() || name?.trim();
  if (!target) return '';
  return artifactKey(target) ? `path:${artifactKey(target)}` : `name:${artifactNameKey(target)}`;
}

export function artifactFromFileBlock(block: FileBlock): DockArtifact | undefined {
  const { url, sourcePath, name, mimeType, artifactId, fileId, sourceUrl } = block;
  const snapshot = url && !/^data:/i.test(url) ? url : undefined;
  const path = (sourcePath || snapshot || name)?.trim();
  if (block.isError || !path) return undefined;
  const snapshotPath = sourcePath && snapshot !== sourcePath ? snapshot : undefined;
  return { path, mimeType, artifactId, fileId, sourceUrl, snapshotPath };
}

const hasStableId = ({ artifactId, fileId }: DockArtifact) => Boolean(artifactId || fileId);

/** Only downloads are copies of one file. Those that were made here may be numbered because they differ. */
function originalKey({ path, sourceUrl }: DockArtifact): string {
  const key = artifactKey(posixToWindowsPath(path) ?? path);
  return sourceUrl ? originalPath(key) : key;
}

/**
 * For two entries of the same file name. A path may be a shorter form of the other, and a numbered copy is a later version
 * of its file. With ids, only such a copy is the same file.
 */
function isSameFile(a: DockArtifact, b: DockArtifact): boolean {
  const [one, other] = [originalKey(a), originalKey(b)];
  if (one === other) return true;
  if (hasStableId(a) && hasStableId(b)) return false;
  // The address of a cloud file has nothing in common with the path of its local copy.
  return isHttpUrl(a.path) || isHttpUrl(b.path) || isPathEnding(one, other) || isPathEnding(other, one);
}

function combine(preferred: DockArtifact, other: DockArtifact): DockArtifact {
  return {
    path: preferred.path,
    mimeType: preferred.mimeType || other.mimeType,
    artifactId: preferred.artifactId || other.artifactId,
    fileId: preferred.fileId || other.fileId,
    sourceUrl: preferred.sourceUrl || other.sourceUrl,
    snapshotPath: preferred.snapshotPath || other.snapshotPath,
    lastSeenAt: Math.max(preferred.lastSeenAt ?? 0, other.lastSeenAt ?? 0) || undefined,
  };
}

/** Keeps one entry per file, in order of first appearance. */
function collect(artifacts: readonly DockArtifact[], merge: typeof combine): DockArtifact[] {
  const list: DockArtifact[] = [];
  const byIdentity = new Map<string, number>();
  const byName = new Map<string, number[]>();
  for (const artifact of artifacts) {
    const path = artifact.path.trim();
    if (!path) {
      list.push(artifact);
      continue;
    }
    const entry = { ...artifact, path };
    const identity = artifactIdentityKey(entry);
    const name = artifactNameKey(path);
    const namesakes = byName.get(name) ?? [];
    const slot = byIdentity.get(identity) ?? namesakes.findLast((one) => isSameFile(list[one]!, entry)) ?? list.length;
    list[slot] = list[slot] ? merge(list[slot], entry) : entry;
    byIdentity.set(identity, slot);
    if (name && !namesakes.includes(slot)) byName.set(name, [...namesakes, slot]);
  }
  return list;
}

export function extractPanelData(messages: readonly Pick<ChatMessage, 'role' | 'blocks' | 'createdAt'>[]): {
  artifacts: DockArtifact[];
} {
  const entries = messages.flatMap(({ role, blocks, createdAt }) =>
    blocks.flatMap((block) => {
      const entry = role !== 'user' && block.type === 'file' && artifactFromFileBlock(block);
      if (!entry || /^(?:javascript|data):/i.test(entry.path) || !artifactNameKey(entry.path)) return [];
      return { ...entry, lastSeenAt: Number.isFinite(createdAt) && createdAt > 0 ? createdAt : undefined };
    }),
  );
  return {
    artifacts: collect(entries, (held, added) => ({
      ...combine(added, held),
      path: preferArtifactPath(held.path, added.path),
    })),
  };
}

function mergeDockArtifact(kept: DockArtifact, incoming: DockArtifact): DockArtifact {
  return (kept.lastSeenAt ?? 0) > (incoming.lastSeenAt ?? 0) ? combine(kept, incoming) : combine(incoming, kept);
}

export function dedupeDockArtifacts(artifacts: readonly DockArtifact[]): DockArtifact[] {
  return collect(artifacts, mergeDockArtifact);
}

/** The file name, or a longer label if another artifact of the list has the same name. */
export function dockArtifactDisplayName(
  artifact: DockArtifact,
  all: readonly DockArtifact[],
  hostPath?: string,
): string {
  const name = artifactFileName(artifact.path);
  const hasNamesake = all.some((other) => other !== artifact && artifactFileName(other.path) === name);
  return visibleText(hasNamesake ? conflictDockLabel(artifact.path, hostPath) : name);
}

/** An answer, with the files that it has delivered but that its messages needn't have yet. */
export interface AnswerFiles {
  turn: ChatTurn;
  files?: readonly FileBlock[];
}

/** Returns what was said up to the end of a turn. */
export function messagesUntil(messages: readonly ChatMessage[], turn: ChatTurn): readonly ChatMessage[] {
  const ids = new Set([turn.user, ...turn.responses].map((message) => message?.id));
  return messages.slice(0, messages.findLastIndex(({ id }) => ids.has(id)) + 1);
}

/**
 * Returns the path or URL of the file that an answer means by a name: the one that came with it, or else the last one
 * before it. Other answers may have delivered other versions.
 */
export function deliveredFile(name: string, messages: readonly ChatMessage[], { turn, files = [] }: AnswerFiles) {
  const wanted = fileNameFromPath(name).normalize();
  const isMeant = (block: ChatBlock) => block.type === 'file' && block.url && block.name?.normalize() === wanted;
  const blocks = messagesUntil(messages, turn).flatMap(({ role, blocks: own }) => (role === 'user' ? [] : own));
  const block = [...blocks, ...files].findLast(isMeant);
  return block?.type === 'file' ? block.url : undefined;
}
