/*
 * Turns a conversation into index rows: it collects the files that the messages declare, adds
 * those noted during running turns, and resolves each to a file on disk. Callers first create a
 * pass with `startPass` and hand it to every `readRows` or `buildRows` call, so that folder
 * listings and workspaces are loaded once for all of them. Between passes, the reader holds only
 * the live files and the artifacts cached per conversation. Both grow with the conversations seen
 * until `keepOnly` trims them.
 */
import { type Log, isDriveAnswering } from '#core/base';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import { fileNameFromPath } from '#shared/files/preview-paths';
import type { Workspace } from '#shared/files/workspace';
import { mapLimited } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import {
  type CollectedArtifact,
  type CollectedArtifacts,
  addArtifact,
  artifactRecordKey,
  collectMessageArtifacts,
  isRemoteUrl,
} from './declared.ts';
import type { ArtifactRow, FoundArtifact } from './index-db.ts';
import { FileLocator, type FileLocatorDeps, type LocalFile } from './locate.ts';

export interface ArtifactReaderDeps extends FileLocatorDeps {
  log: Log;
  /** Returns the full history. Rejects if it can't be read. */
  getMessages(conversationId: string): Promise<ChatMessage[]>;
  resolveProjectDir(conversationId: string): Promise<string | undefined>;
  listWorkspaces(): Promise<Workspace[]>;
}

/** State shared by all conversations read in one pass. */
export interface ReadingPass {
  locator: FileLocator;
  workspaces: Workspace[];
}

/**
 * Applies to each conversation separately, so 4 conversations read at once can have 64 files in
 * progress.
 */
export const FILE_CONCURRENCY = 16;
const MAX_LIVE_FILES_PER_CONVERSATION = 1000;

/** Extracts artifacts from a conversation's messages and resolves them to local files. */
export class ArtifactReader {
  readonly #deps: ArtifactReaderDeps;
  /** Files of running turns, which may not be in the history yet. */
  readonly #live = new Map<string, Map<string, string>>();
  /**
   * An entry counts only while `updatedAt` equals that of the conversation.
   */
  readonly #known = new Map<string, { updatedAt: number; artifacts: CollectedArtifacts }>();

  constructor(deps: ArtifactReaderDeps) {
    this.#deps = deps;
  }

  async startPass(): Promise<ReadingPass> {
    // Without the workspace list, rows keep the workspace ID of their conversation and get a
    // default name.
    const workspaces = await this.#deps.listWorkspaces().catch(() => []);
    return { locator: new FileLocator(this.#deps), workspaces };
  }

  /** Returns false if the path doesn't identify a file. */
  noteLiveFile(conversationId: string, path: string): boolean {
    const key = artifactRecordKey(path);
    if (!key) return false;
    const files = this.#live.get(conversationId) ?? new Map<string, string>();
    // Noting a path again keeps its original place in the map, so the limit below drops the file
    // that was noted first, not the one used least recently.
    this.#live.set(conversationId, files.set(key, path));
    if (files.size > MAX_LIVE_FILES_PER_CONVERSATION) files.delete(files.keys().next().value!);
    return true;
  }

  hasLiveFiles(conversationId: string): boolean {
    return this.#live.has(conversationId);
  }

  /**
   * Live files stay, since the history may not contain them yet.
   */
  forget(conversationId: string): void {
    this.#known.delete(conversationId);
  }

  /** Drops the cached data of all other conversations. */
  keepOnly(conversations: readonly Conversation[]): void {
    const ids = new Set(conversations.map(({ id }) => id));
    for (const held of [this.#live, this.#known]) {
      for (const id of held.keys()) if (!ids.has(id)) held.delete(id);
    }
  }

  /**
   * Resolves to undefined if the messages can't be read or the drive of the project doesn't answer. `useCache` reuses
   * the artifacts of an unchanged conversation. Files that have been `found` before aren't searched for, because the next
   * listing follows them, and by now another file may have the name.
   */
  async readRows(
    pass: ReadingPass,
    conversation: Conversation,
    { useCache = false, found }: { useCache?: boolean; found?: ReadonlySet<string> } = {},
  ): Promise<ArtifactRow[] | undefined> {
    const projectDir = await this.projectDirOf(conversation.id);
    // Undefined must stay distinct from an empty list. The scanner replaces the stored rows with
    // any list it gets, so a silent drive would wipe out known paths.
    if (projectDir && !(await isDriveAnswering(projectDir))) return undefined;
    const artifacts = await this.#readArtifacts(conversation, useCache);
    return artifacts && (artifacts.length > 0 ? this.buildRows(pass, conversation, artifacts, found) : []);
  }

  async buildRows(
    { locator, workspaces }: ReadingPass,
    conversation: Conversation,
    artifacts: readonly CollectedArtifact[],
    known?: ReadonlySet<string>,
  ): Promise<ArtifactRow[]> {
    const { folders } = this.#deps;
    const { id, title, workspaceId, group } = conversation;
    const projectDir = await this.projectDirOf(id);
    // The workspace ID decides if there is one. The project folder is compared only for
    // conversations without an ID.
    const workspace = workspaces.find((known) =>
      workspaceId ? known.id === workspaceId : projectDir !== undefined && folders.same(known.hostPath, projectDir),
    );
    return mapLimited(artifacts, FILE_CONCURRENCY, async ({ path, messageId }): Promise<ArtifactRow> => {
      const declaredKey = artifactRecordKey(path);
      // Known files are looked up only at their declared place; the others may also be searched
      // for by name.
      const file = known?.has(declaredKey)
        ? await locator.findNamed(id, path, projectDir)
        : await locator.resolveLocalFile(id, path, projectDir);
      const isRemote = isRemoteUrl(path);
      const name = fileNameFromPath(path);
      // Without a file, the declared name stands in, and the null path marks the row as having
      // nothing to show.
      const found = file
        ? this.describe(file, projectDir)
        : { resolvedPath: null, relativePath: name, name, size: null, modifiedAt: null };
      // Origin follows the declared path, status follows the disk: a remote file with a local copy
      // is 'cloud' and 'resolved', one without is 'cloud' and 'remote-pending'.
      return {
        ...found,
        conversationId: id,
        declaredKey,
        declaredPath: path,
        messageId: messageId ?? null,
        conversationTitle: title,
        workspaceId: workspace?.id ?? workspaceId ?? null,
        workspaceName: workspace?.name || (group === '云端' ? '云电脑任务' : '默认工作空间'),
        origin: isRemote ? 'cloud' : 'local',
        status: file ? 'resolved' : isRemote ? 'remote-pending' : 'unresolved',
        verifiedAt: Date.now(),
      };
    });
  }

  describe({ path, size, modifiedAt }: LocalFile, projectDir?: string): FoundArtifact {
    const { folders } = this.#deps;
    const name = folders.path.basename(path);
    // For a project in `C:\p`, the file `C:\p\out\a.md` gets the relative path `out/a.md`. A file
    // outside the project gets just its name.
    const isInside = projectDir !== undefined && folders.isInside(path, projectDir);
    const relativePath = isInside ? folders.path.relative(projectDir, path).replaceAll('\\', '/') : name;
    return { resolvedPath: path, relativePath, name, size, modifiedAt };
  }

  projectDirOf(conversationId: string): Promise<string | undefined> {
    // A failed lookup is treated like a conversation without a project, so callers don't need to
    // handle a rejection.
    return this.#deps.resolveProjectDir(conversationId).catch(() => undefined);
  }

  async #readArtifacts(conversation: Conversation, useCache: boolean): Promise<CollectedArtifact[] | undefined> {
    const { id, updatedAt } = conversation;
    const known = this.#known.get(id);
    let artifacts = useCache && known?.updatedAt === updatedAt ? known.artifacts : undefined;
    try {
      artifacts ??= collectMessageArtifacts(await this.#deps.getMessages(id));
    } catch (error) {
      const text = `[conversation-artifacts] 读取会话消息失败 conversationId=${id}: ${errorMessage(error)}`;
      this.#deps.log.warn(text);
      return undefined;
    }
    // `updatedAt` was read before the messages. If one arrives in between, the next listing
    // carries a newer value and the entry no longer matches.
    if (useCache) this.#known.set(id, { updatedAt, artifacts });
    // Live files go into a copy. Added to the cached map, they would outlive their removal from
    // `#live`.
    const all: CollectedArtifacts = new Map(artifacts);
    for (const path of this.#live.get(id)?.values() ?? []) addArtifact(all, path);
    return [...all.values()];
  }
}
