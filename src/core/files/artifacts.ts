/*
 * Extends a listing of conversation artifacts with files that cloud runs left on this computer.
 * Candidates from the known copies and the sandbox folders are merged by path key, checked on disk
 * and described as entries. The combined list is then sorted, newest first.
 */
import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename } from 'node:path';
import { type FolderRules, listCloudSandboxArtifacts } from '#core/workspaces';
import type { ConversationArtifactEntry, ConversationArtifactListing } from '#shared/files/artifacts';

interface CloudArtifact {
  path: string;
  conversationId?: string;
}

/**
 * Adds the copies of cloud conversations' files, and the deliverables that cloud sandbox runs left on this computer.
 * A file that is already listed keeps its entry.
 */
export async function withCloudArtifacts(
  listing: ConversationArtifactListing,
  folders: FolderRules,
  listCopies: () => CloudArtifact[],
  parents = sandboxParents(folders),
): Promise<ConversationArtifactListing> {
  // A failed listing is passed on unchanged, before any search for files.
  if (!listing.ok) return listing;
  const found = [...listCopies(), ...(await listCloudSandboxArtifacts(parents))];
  if (found.length === 0) return listing;
  const listed = new Set(listing.entries.map(({ path }) => folders.key(path)));
  // The set's add method returns the set, which is truthy, so this keeps a path and records it in
  // one step. If both sources name the same file, the known copy comes first and keeps its
  // conversation id.
  const unlisted = found.filter(({ path }) => !listed.has(folders.key(path)) && listed.add(folders.key(path)));
  const added = await Promise.all(unlisted.map((artifact) => describe(artifact, folders)));
  const entries = [...listing.entries, ...added.filter((entry) => entry !== undefined)];
  // A missing or invalid date gives NaN, which becomes 0 and sorts the entry last.
  const time = ({ modifiedAt }: ConversationArtifactEntry) => Date.parse(modifiedAt ?? '') || 0;
  return { ...listing, entries: entries.sort((a, b) => time(b) - time(a)) };
}

function sandboxParents(folders: FolderRules): string[] {
  return [tmpdir(), ...(folders.path.sep === '\\' ? [`${process.env.SystemDrive || 'C:'}\\tmp`] : [])];
}

async function describe(
  { path, conversationId = '' }: CloudArtifact,
  folders: FolderRules,
): Promise<ConversationArtifactEntry | undefined> {
  // Files that have since been deleted, and paths that are folders, are left out.
  const stats = await stat(path).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const name = basename(path);
  return {
    id: `artifact:${conversationId}:${folders.key(path)}`,
    name,
    path,
    size: stats.size,
    modifiedAt: stats.mtime.toISOString(),
    conversationId,
    conversationTitle: '',
    workspaceName: '云电脑任务',
    relativePath: name,
    origin: 'cloud',
  };
}
